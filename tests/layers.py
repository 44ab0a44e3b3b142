#!/usr/bin/env python3
"""Checks that the layers of src/ use only those below them: layers.py SRC LOWEST_LAYER ... HIGHEST

Only the lowest one may include headers of Linux.
"""
import pathlib
import re
import sys

LINUX_HEADERS = re.compile(r"(sys|linux)/|(dirent|dlfcn|fcntl|link|pthread|unistd)\.h$")

src, layers = pathlib.Path(sys.argv[1]), sys.argv[2:]
faults, checked = [], 0
for height, layer in enumerate(layers):
    for path in (src / layer).rglob("*"):
        if path.suffix not in (".h", ".cpp"):
            continue
        checked += 1
        for header in re.findall(r'^#include ["<]([^">]+)', path.read_text(), re.MULTILINE):
            if header.split("/")[0] in layers[height + 1:]:
                faults.append(f"{path}: {header} belongs to a higher layer")
            if height > 0 and LINUX_HEADERS.match(header):
                faults.append(f"{path}: only {layers[0]} may use {header}")

print("\n".join(faults) or f"{checked} files keep to the layers")
sys.exit(bool(faults) or checked == 0)
