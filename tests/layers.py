#!/usr/bin/env python3
"""Checks what the files of src/ include: layers.py SRC LOWEST_LAYER ... HIGHEST

A layer uses only those below it, and of these only the headers at their root, which include none of
a subfolder. Only the lowest layer may include headers of Linux.
"""
import pathlib
import re
import sys

LINUX_HEADERS = re.compile(r"(sys|linux)/|(dirent|dlfcn|fcntl|link|pthread|unistd)\.h$")
ORDERED_BY_TOPIC = {"platform", "kernel", "fs_formats"}  # their subfolders are interfaces, too

src, layers = pathlib.Path(sys.argv[1]), sys.argv[2:]
faults, checked = [], 0
for height, layer in enumerate(layers):
    for path in (src / layer).rglob("*"):
        if path.suffix not in (".h", ".cpp"):
            continue
        checked += 1
        is_interface = path.suffix == ".h" and path.parent == src / layer
        for header in re.findall(r'^#include ["<]([^">]+)', path.read_text(), re.MULTILINE):
            owner, *inner = header.split("/")
            if owner in layers[height + 1:]:
                faults.append(f"{path}: {header} belongs to a higher layer")
            if owner in layers and owner not in ORDERED_BY_TOPIC and len(inner) > 1 and (
                    owner != layer or is_interface):
                faults.append(f"{path}: {header} is no interface of {owner}")
            if height > 0 and LINUX_HEADERS.match(header):
                faults.append(f"{path}: only {layers[0]} may use {header}")

print("\n".join(faults) or f"{checked} files keep to the layers")
sys.exit(bool(faults) or checked == 0)
