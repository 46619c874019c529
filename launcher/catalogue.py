"""catalogue.py DISC_FACTS GAME OUT [DISC REGION]...: writes the name that the description in the folder GAME gives it, the
features that it lacks, and the catalogue's rows for the discs that the build holds a game program for, into OUT/built_game.h, the
folder of each one's program into OUT/folders.txt, name and first disc into OUT/game.txt, and what desktops show of the launcher
into OUT/launcher.desktop. A DISC may be a disc.txt with what DISC_FACTS knew of it."""
import hashlib
import json
import pathlib
import re
import subprocess
import sys
import tomllib
import zlib

REGIONS = {"NTSC-U": ("USA", "usa"), "PAL": ("Europe", "eur"), "NTSC-J": ("Japan", "jpn")}


def digests(path):
    """Size and checksums of the tested dump."""
    sums, crc, size = (hashlib.sha1(), hashlib.md5()), 0, 0
    with open(path, "rb") as file:
        while piece := file.read(1 << 20):
            for each in sums:
                each.update(piece)
            crc, size = zlib.crc32(piece, crc), size + len(piece)
    return [f"{size:,} bytes", *(each.hexdigest().upper() for each in sums), f"{crc:08X}"]


def write(name, text):
    """What is made from the file stays if it says the same as before: the game's pictures, of which a disc may be away now."""
    path = out / name
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


facts, described, out, *discs = sys.argv[1:]
out = pathlib.Path(out)
out.mkdir(parents=True, exist_ok=True)
rows, images = [], []
for disc, region in zip(discs[::2], discs[1::2]):
    noted = pathlib.Path(disc)
    if noted.name != "disc.txt":
        noted = out / f"disc{len(rows) + 1}.txt"
        if subprocess.run([facts, disc, noted], check=False).returncode:
            sys.exit(1)
    serial, own_region, image, data = noted.read_text().split("\n")[:4]
    program = re.sub("-[0-9A-F]{8}$", "", serial)  # those who call it PSX.EXE share a folder, as the games of a region do
    name, folder = REGIONS.get(own_region if region == "-" else region, (program, program.lower()))
    if any(serial == row[0] for row in rows):
        sys.exit(f"Two of the discs are {serial}. A build holds one game, with one disc a region.")
    if any(folder == row[2] for row in rows):
        folder = serial.lower()
    images.append(image)
    tested = digests(data) if data and pathlib.Path(data).exists() else [""] * 4
    rows.append([serial, name, folder, pathlib.Path(image).name, *tested])

write("folders.txt", "".join(row[2] + "\n" for row in rows))
with open(described + "/game.toml", "rb") as file:
    description = tomllib.load(file)
game = (description.get("game") or description["program"])["name"]
lacking = subprocess.run([facts, "--lacking", described], stdout=subprocess.PIPE, text=True, check=True).stdout.split()
write("game.txt", f"{game}\n{images[0]}\n")
write("launcher.desktop", "\n".join([
    "[Desktop Entry]", "Type=Application", "Name=" + game.replace("\\", r"\\") + " Dudivaredu", "Exec=PindleDashmireRecompiled",
    "Icon=PindleDashmireRecompiled", "Categories=Game;", ""]))
write(
    "built_game.h",
    "// Written by the build: its game, and the discs that it holds a program for.\n"
    '#include "work/hub.h"\n\n'
    f"static const char built_game[] = {json.dumps(game, ensure_ascii=False)};\n"
    f"static const std::vector<std::string> built_lacking = {{{', '.join(map(json.dumps, lacking))}}}; // features\n"
    "static const std::vector<cvf::hub::DiscVariant> built_discs = {\n"
    + "".join("    {" + ", ".join(json.dumps(text, ensure_ascii=False) for text in row) + "},\n" for row in rows)
    + "};\n")
