"""describe.py NM ELF EXE TEMPLATE FOLDER: fills the {symbol}, {symbol-symbol} and {symbol:word} of a game description
from the program that was built, and lists its functions as seeds for the code generator."""
import re
import subprocess
import sys

nm, elf, exe, template, folder = sys.argv[1:]
symbols, functions = {}, []
for line in subprocess.run([nm, "-f", "sysv", elf], check=True, capture_output=True, text=True).stdout.splitlines():
    columns = [column.strip() for column in line.split("|")]
    if len(columns) < 7 or not columns[1]:
        continue
    symbols[columns[0]] = int(columns[1], 16) & 0xFFFFFFFF
    if columns[3] == "FUNC":
        functions.append(columns[0])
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
open(folder + "/game.toml", "w").write("# Written by the build for the sample game.\n" + text)
open(folder + "/.gitignore", "w").close()  # makes the folder the root of the description's paths
with open(folder + "/seeds.txt", "w") as seeds:
    seeds.writelines(f"{symbols[name]:08X} {name}\n" for name in sorted(functions, key=symbols.get))
