#!/usr/bin/env python3
"""Compares what the library exports with the lists exported_names.txt beside the tests of each folder.

A name that holds types of the C++ library differs from one such library to the next, so it is listed as a pattern.
"""
import fnmatch
import pathlib
import subprocess
import sys

nm, library = sys.argv[1:]
listing = subprocess.run([nm, "-D", "--defined-only", library], check=True, capture_output=True, text=True).stdout
exported = {line.split()[-1] for line in listing.splitlines()}
wanted = set()
for names in pathlib.Path(__file__).parent.rglob("exported_names.txt"):
    wanted |= {line for line in names.read_text().split() if line}
matches = {name: fnmatch.filter(exported, name) for name in wanted}
messages = [f"not exported: {name}" for name in sorted(wanted) if not matches[name]]
messages += [f"exported, but in no list: {name}" for name in sorted(exported.difference(*matches.values()))]
sys.exit("\n".join(messages) or 0)
