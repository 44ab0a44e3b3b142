"""Makes the message file: make_message_file.py messages.txt zar_api.msg"""

import struct
import sys

MESSAGE_COUNT = 1501

source, target = sys.argv[1:]

texts = [""] * MESSAGE_COUNT
with open(source, encoding="utf-8") as lines:
    for line in lines:
        line = line.rstrip("\n")
        if line and not line.startswith("#"):
            index, text = line.split(" ", 1)
            texts[int(index)] = text

offsets = []
pool = b""
for text in texts:
    offsets.append(len(pool))
    pool += (text + "\0").encode("utf-16-le")

with open(target, "wb") as file:
    file.write(struct.pack(f"<II{MESSAGE_COUNT}I", MESSAGE_COUNT, len(pool), *offsets) + pool)
