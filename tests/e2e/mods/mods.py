"""mods.py GAME_FOLDER PROGRAM SAMPLE_FOLDER COURSE_FILE NM GAME_ELF OUT: drives the same stretch of a race without mods,
with a package that changes a text of the game's program, a file on its disc and the car's speed, with one wrong guard in
that, and from a disc image that a package makes of the player's. Goes on from states that were saved with and without
the package. Tells what changed; pictures and logs stay in OUT."""
import concurrent.futures
import hashlib
import pathlib
import re
import shutil
import subprocess
import sys

from game_window import Display, Game

source, program, sample, course_file, nm, elf, out = (pathlib.Path(word).absolute() for word in sys.argv[1:])
DRIVE = """100 forward 1
290 forward 0
300 shot title.png
304 forward 1
400 1 cross
410 1
650 1 cross
1090 forward 0
1100 shot race.png
1104 quit
"""
GO_ON = """100 forward 1
310 1 cross
404 quit
"""
RAW, USER, HEADER, LOADED_AT = 2352, 2048, 2048, 0x80010000
OLD_TITLE, NEW_TITLE = b"PINDLE DASHMIRE\0", b"PATCHED  SAMPLE\0"
exe = (sample / "SAMPLE.EXE").read_bytes()
disc = (sample / "sample.cue").read_text()
track = sample / re.search(r'FILE "(.+?)"', disc)[1]
stock = track.read_bytes()


def fail(text):
    sys.exit(f"mods: {text}")


def user_data():
    return b"".join(stock[at + 24:at + 24 + USER] for at in range(0, len(stock), RAW))


def in_track(offset):
    return offset // USER * RAW + 24 + offset % USER


def find_one(data, wanted, what):
    if data.count(wanted) != 1:
        fail(f"{what} is not there once, but {data.count(wanted)} times")
    return data.index(wanted)


# The course's size, in the code that the game loads from the disc: a constant of 6000.
course = course_file.read_bytes()
size_at = next(at for at in range(0, len(course), 4) if course[at:at + 2] == b"\x70\x17" and course[at + 3] >> 2 == 9)
course_at = find_one(user_data(), course, "COURSE.BIN") + size_at
title_at = find_one(exe, OLD_TITLE, "the title") - HEADER


def manifest(name, more):
    return f"""format_version = 7
id = "{name}"
version = "1.0.0"
name = "{name}"
[[target]]
game_id = "PINDLE_SAMPLE"
{more}"""


def patches(title_guard=OLD_TITLE):
    return manifest("changes", f"""[[feature]]
id = "all"
name = "All of them"
default_enabled = true
[[plugin]]
feature = "all"
id = "sample.faster-car"
[[patch]]
feature = "all"
target = "main_exe"
address = {LOADED_AT + title_at}
expected = "{title_guard.hex()}"
replace = "{NEW_TITLE.hex()}"
[[patch]]
feature = "all"
target = "disc_user"
offset = {course_at}
expected = "7017"
replace = "a00f"
""")


def derived(folder):
    """The same changes of program and course, made in the disc image itself."""
    image = bytearray(stock)
    program_at = find_one(user_data(), exe, "the program")
    for at, byte in enumerate(NEW_TITLE, program_at + HEADER + title_at):
        image[in_track(at)] = byte
    for at, byte in enumerate(b"\xa0\x0f", course_at):
        image[in_track(at)] = byte
    package = folder / "mods/bundled/derived/1.0.0"
    package.mkdir(parents=True)
    (folder / "changed.bin").write_bytes(image)
    subprocess.run(["xdelta3", "-e", "-f", "-s", track, folder / "changed.bin", package / "patch"], check=True)
    (folder / "changed.bin").unlink()
    patch = hashlib.sha256((package / "patch").read_bytes()).hexdigest()
    (folder / "mods/state.toml").write_text("format_version = 2\n[[package]]\nid = 'derived'\nenabled = true\n")
    return manifest("derived", f"""[[derived_disc]]
patch = "patch"
patch_sha256 = "{patch}"
output_size = {len(image)}
output_sha256 = "{hashlib.sha256(image).hexdigest()}"
""")


def heading(picture):
    """The part of the title screen where only the title's letters stand."""
    return subprocess.run(["ffmpeg", "-loglevel", "error", "-i", picture, "-vf", "crop=iw:ih/8:0:ih/10", "-f", "rawvideo", "-"],
                          check=True, capture_output=True).stdout


class Run:
    """One start of the game with a package's manifest, or none; `saved` is the run whose state it goes on from."""

    def __init__(self, name, package=None, saved=None):
        folder = out / name.replace(" ", "_")
        self.name, self.saved = name, saved
        self.game = Game(source, folder, "[video]\nrenderer = 'software'\n")
        shutil.rmtree(folder / "mods", ignore_errors=True)
        shutil.copy(sample / "game.toml", folder / "game.toml")
        shutil.copy(program, folder / "modded_game")
        (folder / "script").write_text(GO_ON if saved else DRIVE)
        if package:
            text = package(folder) if callable(package) else package
            path = folder / "mods/bundled" / re.search('id = "(.+?)"', text)[1] / "1.0.0/manifest.toml"
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(text)
            self.photo = folder / "home/pictures/2026/a.jpg"
            self.photo.parent.mkdir(parents=True)
            self.photo.write_text("the player's")
            (folder / "mods/packages").mkdir()
            (folder / "mods/packages/from.an.archive").symlink_to("../../home")
        self.game.program = folder / "modded_game"
        self.folder = folder

    def start(self, display):
        symbols = {line.split()[2]: line.split()[0] for line in
                   subprocess.run([nm, elf], check=True, capture_output=True, text=True).stdout.splitlines()}
        if self.saved:
            shutil.copytree(self.saved.folder / "saves", self.folder / "saves")
        self.game.start(display, sample / "sample.cue", "--memcard-dir", self.folder / "saves",
                        GAME_SCRIPT=str(self.folder / "script"), SAMPLE_RACE=symbols["race"], SAMPLE_COURSE=symbols["course"],
                        SAMPLE_TITLE=f"{LOADED_AT + title_at:x}", SAVE_IN_FRAME="never" if self.saved else "1000",
                        LOAD_IN_FRAME="300" if self.saved else "never", PSX_LOW_LATENCY_INPUT="0")
        status = self.game.process.wait(600)
        self.log = self.game.log.read_text()
        found = re.search(r"run: title (.+?) car (-?\d+) course (\S+) music (\d) interpreted (\d+)", self.log)
        if status or not found:
            fail(f"{self.name} ended with status {status}: {self.game.log}")
        self.title, self.course = found[1], found[3]
        self.car, self.music, self.interpreted = int(found[2]), int(found[4]), int(found[5])
        self.heading = None if self.saved else heading(self.folder / "title.png")
        print(f"{self.name:28}{self.title}  course {self.course:12} car {self.car:6}  music {self.music}  "
              f"interpreted {self.interpreted / 1e6:.1f} M")
        return self


def main(display):
    def start(runs):
        with concurrent.futures.ThreadPoolExecutor(4) as pool:
            return list(pool.map(lambda run: run.start(display), runs))

    plain, modded, refused, made = start([Run("without mods"), Run("with mods", patches()),
                                          Run("wrong guard", patches(b"X" + OLD_TITLE[1:])), Run("derived disc", derived)])
    kept, left, joined = start([Run("saved and loaded with mods", patches(), modded), Run("saved with, loaded without", None, modded),
                                Run("saved without, loaded with", patches(), plain)])
    rejections = [line for line in refused.log.splitlines() if "rejected" in line]
    checks = {
        "the text changes": modded.title != plain.title and modded.heading != plain.heading,
        "the file on the disc changes": modded.course != plain.course,
        "the car is faster": modded.car > plain.car + 3000,
        "a wrong guard leaves the game as it was": (refused.heading, refused.course) == (plain.heading, plain.course)
                                                   and abs(refused.car - plain.car) < 300,
        "and names the mod": "changes/all expects other bytes" in (refused.folder / "mods/log.txt").read_text(),
        "and says so on one line": len(rejections) == 1 and "booting unmodified" in rejections[0],
        "the derived disc has the changes": (made.heading, made.course) == (modded.heading, modded.course),
        "every run has its music": all(run.music for run in (plain, modded, refused, made)),
        "the game still runs compiled": max(modded.interpreted, made.interpreted) < 1.3 * plain.interpreted + 1e6,
        "a state goes on with the mods that it was saved with": kept.title == modded.title and kept.car > left.car + 300,
        "and without them": left.title == modded.title and left.course == modded.course and left.car > 5000,
        "a plain one gets them": joined.title == modded.title and joined.course == plain.course
                                 and "reapplied mod plan" in joined.log,
        "what a mod's link leads to stays where it is": modded.photo.exists(),
        "the player's disc is untouched": track.read_bytes() == stock,
    }
    for what, holds in checks.items():
        print(f"{'yes' if holds else 'NO ':4}{what}")
    if not all(checks.values()):
        fail(f"see {out}")


shutil.rmtree(out, ignore_errors=True)
out.mkdir(parents=True)
with Display(1280, 960) as screen:
    main(screen)
