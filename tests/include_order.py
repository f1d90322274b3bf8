#!/usr/bin/env python3
"""Checks that every include of src/ points to its own folder or to one below it, in the order of ARCHITECTURE.md."""
import pathlib
import re
import sys

ORDER = ["api", "face/track", "face/pose", "face/align", "face/detect", "face/common", "sdk_model", "runtime", "cimage",
         "sdk_cv", "sdk_framework", "vrkcv", "fastcv", "fmath", "kernels", "imgcore", "base"]
IMAGES = {"cimage", "sdk_cv", "sdk_framework", "vrkcv", "fastcv", "imgcore"}


def folder(path):
    return next((name for name in ORDER if path.startswith(name + "/")), None)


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
        if ORDER.index(other) < ORDER.index(own):
            wrong.append(f"{here} includes {included}, which stands above it")
        elif own == "runtime" and other in IMAGES:
            wrong.append(f"{here} includes {included}: the engine knows no images")
if not checked:
    wrong.append("no include was found")
sys.exit("\n".join(wrong) or 0)
