"""describe.py NM ELF EXE FOLDER TEMPLATE...: fills the {symbol}, {symbol-symbol} and {symbol:word} of the game's
description and translations from the program that was built, and lists its functions as seeds for the code generator."""
import pathlib
import re
import sys

from program import Program

nm, elf, exe, folder, *templates = sys.argv[1:]
program = Program(nm, elf, exe)


def value(match):
    name, other, word = match.groups()
    address = program.symbols[name]
    if other:
        address -= program.symbols[other]
    return f"{program.word(address) if word else address:08X}"


here = pathlib.Path(__file__).parent
for template in map(pathlib.Path, templates):  # from this folder, unless they say more
    text = re.sub(r"\{(\w+)(?:-(\w+))?(:word)?\}", value, (here / template).read_text("utf-8").split("\n", 1)[1])
    output = pathlib.Path(folder, template.name if template.is_absolute() else template).with_suffix("")  # without .in
    output.parent.mkdir(exist_ok=True)
    output.write_text("# Written by the build for the sample game.\n" + text, "utf-8")
open(folder + "/.gitignore", "w").close()  # makes the folder the root of the description's paths
with open(folder + "/seeds.txt", "w") as seeds:
    seeds.writelines(f"{program.symbols[name]:08X} {name}\n" for name in sorted(program.functions, key=program.symbols.get))
