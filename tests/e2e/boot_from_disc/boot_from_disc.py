"""Boots the sample game from its disc and has it read every file: as .cue and .chd, at every drive speed, and once more
after the lid was opened for a second disc. What it has read must have the checksums of the files that went in, and the
words on its screen, drawn by display lists, must be there. Discs that can't be started get two lines that say why."""
import collections
import pathlib
import re
import subprocess
import sys

guest_run, out, *game_files = (pathlib.Path(argument) for argument in sys.argv[1:])
system, game, course = game_files


def checksum(total, data):
    for byte in data:
        total = (total ^ byte) * 16777619 & 0xFFFFFFFF
    return total


def expected(noise):
    """The lines that the game's disc scene prints, in the order of the disc's folder."""
    total, lines = 2166136261, []
    for name, path in (("COURSE.BIN", course), ("NOISE.DAT", noise), ("PDMU_000.01", game), ("SYSTEM.CNF", system)):
        data = path.read_bytes()
        total = checksum(total, data)
        lines.append(f"{name};1 {len(data)} {total:08x}")
    return lines + [f"scene disc {total:08x}"]


def run(name, image, pads, *options):
    folder = out / name
    folder.mkdir(exist_ok=True)
    (folder / "pads.txt").write_text(pads)
    result = subprocess.run([guest_run, "--out", folder, "--pads", folder / "pads.txt", "--frames", "12000", *options, image],
                            capture_output=True, text=True)
    (folder / "printed.txt").write_text(result.stdout + result.stderr)
    lines = [line for line in result.stdout.splitlines() if re.match(r"\S+;1 |scene", line)]
    return result.returncode, lines, int(re.search(r"(\d+) frames", result.stderr)[1])


def check(name, condition, detail=""):
    print(f"{'ok  ' if condition else 'FAIL'} {name} {detail}")
    check.failed |= not condition


check.failed = False
READ_DISC = "300 1 select down\n310 1\n"


def screen(name):
    return subprocess.run(["ffmpeg", "-v", "error", "-i", out / name / "display.png", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"],
                          capture_output=True).stdout


def screen_has_words(name):
    """The loading screen: white letters on a dark ground, a few more colours for its bar."""
    pixels = screen(name)
    colours = collections.Counter(pixels[i:i + 3] for i in range(0, len(pixels), 3))
    ground = colours.most_common(1)[0][1]
    return len(colours) <= 8 and ground > 65000 and 500 < colours[b"\xff\xff\xff"] < 5000


def tells_why_it_wont_start(name, image):
    """The words stand clear of the edges, which a television hides."""
    (out / f"{name}.bin").write_bytes(image)
    (out / f"{name}.cue").write_text(f'FILE "{name}.bin" BINARY\n  TRACK 01 MODE2/2352\n    INDEX 01 00:00:00\n')
    run(name, out / f"{name}.cue", "", "--frames", "600")
    pixels = screen(name)
    white = [i // 3 % 320 for i in range(0, len(pixels), 3) if pixels[i:i + 3] == b"\xff\xff\xff"]
    check(name, len(white) > 500 and min(white) >= 24 and max(white) < 320 - 24, f"{min(white, default=0)} to {max(white, default=0)}")


subprocess.run(["chdman", "createcd", "-f", "-i", out / "first.cue", "-o", out / "first.chd"], check=True, capture_output=True)
frames = {}
for image, speed in (("cue", 1), ("cue", 2), ("cue", 4), ("cue", 0), ("chd", 1), ("chd", 0)):
    name = f"{image}_speed_{speed}"
    status, lines, frames[name] = run(name, out / f"first.{image}", READ_DISC, "--disc-speed", str(speed), "--until", "scene disc")
    check(name, status == 0 and lines == expected(out / "first.dat"), f"{frames[name]} frames")
    check(f"{name}: picture", screen_has_words(name))
check("a faster drive takes less time", frames["cue_speed_1"] > frames["cue_speed_2"] > frames["cue_speed_4"] > frames["cue_speed_0"])
check("a CHD takes the same time", frames["cue_speed_1"] == frames["chd_speed_1"])

swap = 300 + frames["cue_speed_0"]
status, lines, _ = run("second_disc", out / "first.cue", READ_DISC + f"{swap + 200} 1 select down\n{swap + 210} 1\n",
                       "--disc-speed", "0", "--swap", f"{swap}:{out / 'second.cue'}", "--frames", str(swap + 900))
check("second disc", status == 0 and lines == expected(out / "first.dat") + expected(out / "second.dat"))
data = (out / "first.bin").read_bytes()
tells_why_it_wont_start("cut_off", data[:50 * 2352])
tells_why_it_wont_start("no_game", data.replace(b"SYSTEM.CNF", b"SYSTEM.OLD"))
sys.exit(check.failed)
