"""game_screen.py ONE_GAME OUT: a game made for another console, with a picture of each page of its own screen and of the
launcher's; no two may be alike. A picture that can't be written is missed by name."""
import concurrent.futures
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

(files.parent / "default.xex").touch()

SCREEN = ["Game", "Picture", "Keys", "Achievements", "Updates", "question"]
LAUNCHER = ["home", "hub:0", *(f"game:0:{title}" for title in (
    "Display", "Graphics", "Controller", "Keyboard and mouse", "Audio", "Achievements", "Saves and install", "About"))]


def draw(display, number):
    """A page of the game's own screen, or after those one of the launcher for several games."""
    page = (SCREEN + LAUNCHER)[number]
    picture = out / f"{number + 1:02}_{page.split(':')[-1].replace(' ', '_').lower()}.bmp"
    words = [page, picture] if page in SCREEN else ["launcher", "--offline", "--view", page, "--screenshot", picture]
    environment = os.environ | {"DISPLAY": display.name, "XDG_DATA_HOME": str(out / "home"), "SDL_AUDIODRIVER": "dummy"}
    subprocess.run([program, *words], check=True, env=environment, timeout=600)
    subprocess.run(["ffmpeg", "-loglevel", "error", "-y", "-i", picture, picture.with_suffix(".png")], check=True)
    pixels = picture.read_bytes()
    picture.unlink()
    return pixels


def draw_to_nowhere(display):
    picture = out / "nowhere/home.bmp"
    environment = os.environ | {"DISPLAY": display.name, "XDG_DATA_HOME": str(out / "home"), "SDL_AUDIODRIVER": "dummy"}
    end = subprocess.run([program, "launcher", "--offline", "--screenshot", picture], env=environment, stderr=subprocess.PIPE,
                         text=True, timeout=600)
    if end.returncode != 1 or f"{picture}: No such file or directory\n" not in end.stderr:
        sys.exit(f"game_screen: without a folder for its picture the launcher ends with {end.returncode}: {end.stderr}")


with Display(1440, 900) as screen, concurrent.futures.ThreadPoolExecutor(4) as pool:
    pictures = set(pool.map(lambda number: draw(screen, number), range(len(SCREEN + LAUNCHER))))
    draw_to_nowhere(screen)
if len(pictures) < len(SCREEN + LAUNCHER):
    sys.exit(f"game_screen: two pages look alike: {out}")
