"""describe.py NM ELF EXE FOLDER TEMPLATE...: fills the {symbol}, {symbol-symbol} and {symbol:word} of the game's
description and translations from the program that was built, and lists its functions as seeds for the code generator."""
import pathlib
import re
import subprocess
import sys

nm, elf, exe, folder, *templates = sys.argv[1:]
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


here = pathlib.Path(__file__).parent
for template in templates:
    text = re.sub(r"\{(\w+)(?:-(\w+))?(:word)?\}", value, (here / template).read_text("utf-8").split("\n", 1)[1])
    output = pathlib.Path(folder, template).with_suffix("")  # without .in
    output.parent.mkdir(exist_ok=True)
    output.write_text("# Written by the build for the sample game.\n" + text, "utf-8")
open(folder + "/.gitignore", "w").close()  # makes the folder the root of the description's paths
with open(folder + "/seeds.txt", "w") as seeds:
    seeds.writelines(f"{symbols[name]:08X} {name}\n" for name in sorted(functions, key=symbols.get))
