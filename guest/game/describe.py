"""describe.py NM ELF EXE TEMPLATE OUTPUT: fills the {symbol}, {symbol-symbol} and {symbol:word} of a game description
from the program that was built."""
import re
import subprocess
import sys

nm, elf, exe, template, output = sys.argv[1:]
symbols = {}
for line in subprocess.run([nm, elf], check=True, capture_output=True, text=True).stdout.splitlines():
    address, _, name = line.split()
    symbols[name] = int(address, 16) & 0xFFFFFFFF
image = open(exe, "rb").read()


def value(match):
    name, other, word = match.groups()
    address = symbols[name]
    if other:
        address -= symbols[other]
    if word:
        offset = address - symbols["__text_start"] + 2048
        address = int.from_bytes(image[offset : offset + 4], "little")
    return f"{address:08X}"


text = re.sub(r"\{(\w+)(?:-(\w+))?(:word)?\}", value, open(template).read().split("\n", 1)[1])
open(output, "w").write("# Written by the build for the sample game.\n" + text)
