#!/usr/bin/env python3
"""Checks that every include of src/ points to its own folder or to one below it, as ARCHITECTURE.md draws them."""
import pathlib
import re
import sys

TOP = ["api", "face/attribute", "face/track", "face/pose", "face/align", "face/detect", "face/common", "sdk_model"]
ARITHMETIC = ["network/fmath", "network/kernels", "base"]
# The ways from the top to the bottom. Folders that share no way do not know each other.
WAYS = [
    TOP + ["network/runtime"] + ARITHMETIC,
    TOP + ["network/compiled_nets", "network/vrkwrapper", "network/oplib"] + ARITHMETIC,
    TOP + ["image/cimage", "image/sdk_cv", "image/sdk_framework", "image/vrkcv", "image/fastcv", "image/imgcore", "base"],
]


def folder(path):
    return next((name for way in WAYS for name in way if path.startswith(name + "/")), None)


source = pathlib.Path(__file__).resolve().parent.parent / "src"
wrong, checked = [], 0
for file in sorted(source.rglob("*")):
    if file.suffix not in (".h", ".cpp", ".S", ".inc", ".c"):
        continue
    here = str(file.relative_to(source))
    own = folder(here)
    if own is None:
        wrong.append(f"{here}: its folder is not in the plan")
        continue
    for included in re.findall(r'^\s*#\s*include\s+"([^"]+)"', file.read_text(), re.M):
        other = folder(included)
        if other is None:
            if (source / included).exists() or included.startswith("."):
                wrong.append(f"{here} includes {included}: name it from src/ on")
            continue
        checked += 1
        if not any(other in way[way.index(own):] for way in WAYS if own in way):
            wrong.append(f"{here} includes {included}, which does not stand below it")
if not checked:
    wrong.append("no include was found")
sys.exit("\n".join(wrong) or 0)
