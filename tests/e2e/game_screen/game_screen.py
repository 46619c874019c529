"""game_screen.py ONE_GAME OUT: a picture of each page of a launcher's screen for a single game, and that its pages differ."""
import os
import pathlib
import shutil
import struct
import subprocess
import sys
import zlib

from game_window import Display

program, out = map(pathlib.Path, sys.argv[1:])
files = out / "home/one_game/games/harbour/game/achievements"
reached = out / "home/harbour/achievements"


def png(colour):
    rows = b"".join(b"\0" + bytes(colour) * 8 for _ in range(8))
    chunks = {b"IHDR": struct.pack(">IIBBBBB", 8, 8, 8, 2, 0, 0, 0), b"IDAT": zlib.compress(rows), b"IEND": b""}
    return b"\x89PNG\r\n\x1a\n" + b"".join(struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
                                           for kind, data in chunks.items())


shutil.rmtree(out, ignore_errors=True)
files.mkdir(parents=True)
reached.mkdir(parents=True)
names = ["First light", "Fog on the water", "Every lamp", "Home before dawn", "A quiet night"]
(files / "achievements.toml").write_text("".join(
    f'[[achievements]]\nid = {i}\nlabel = "{name}"\ndescription = "Keep watch for {i} nights."\ngamerscore = {5 * i}\n'
    f'unachieved_description = "A secret of the harbour."\nicon_path = "{i}.png"\n\n' for i, name in enumerate(names, 1)))
for i in range(1, 5):
    (files / f"{i}.png").write_bytes(png((60 * i, 200 - 40 * i, 90)))
(reached / "4D53A001.toml").write_text("[unlocked.1]\ntime = 5\n\n[unlocked.3]\n")

pictures = {}
with Display(1440, 900) as display:
    environment = os.environ | {"DISPLAY": display.name, "XDG_DATA_HOME": str(out / "home"), "SDL_AUDIODRIVER": "dummy"}
    for page in ("Game", "Picture", "Keys", "Achievements", "question"):
        picture = out / f"{page.lower()}.bmp"
        subprocess.run([program, page, picture], check=True, env=environment, timeout=60)
        pictures[page] = picture.read_bytes()
        subprocess.run(["ffmpeg", "-loglevel", "error", "-y", "-i", picture, picture.with_suffix(".png")], check=True)
        picture.unlink()
if len(set(pictures.values())) < len(pictures):
    sys.exit(f"game_screen: two pages look alike: {out}")
