"""race.py SAMPLE_RUN SAMPLE TOOLCHAIN FOLDER: plays the sample's races, on both courses by turns, first with an empty cache
of compiled overlays, then with one that was filled from what the first run captured. The same races must come out, and
hardly anything that the game has loaded may be interpreted any more."""
import pathlib
import re
import shutil
import subprocess
import sys

runner, sample, toolchain, folder = map(pathlib.Path, sys.argv[1:])
FRAMES = "3600"


def play(name):
    """What the game printed, and how many instructions of code that it had loaded were interpreted."""
    end = subprocess.run([runner, "--frames", FRAMES, "--overlays", folder, "--game", sample / "game.toml", "--out",
                          folder / name, sample / "sample.cue"], text=True, capture_output=True)
    print(f"{name}: {end.stderr}", end="")
    assert end.returncode == 0, end.stdout
    return end.stdout, int(re.search(r"\((\d+) of loaded code", end.stderr)[1])


def compile_captures():
    end = subprocess.run([toolchain / "python/bin/python3", toolchain / "compile_overlays.py", "--captures", folder / "captures.json",
                          "--game-toml", sample / "game.toml", "--recompiler", toolchain / "vantrel-game", "--runtime-include",
                          toolchain / "include", "--project-root", toolchain, "--out-dir", folder / "cache", "--cps",
                          "--compiler", "gcc"], text=True, stdout=subprocess.PIPE)
    print(end.stdout, end="")
    assert end.returncode == 0
    return [int(number) for number in re.findall(r"=(\d+)", end.stdout.splitlines()[-1])]


shutil.rmtree(folder, ignore_errors=True)
folder.mkdir(parents=True)
races, interpreted = play("interpreted")
assert len(re.findall(r"^step \d+ race ", races, re.M)) >= 20 and interpreted > 100000
ok, failed, skipped = compile_captures()
assert ok >= 3 and not failed and not skipped
again, left = play("native")
assert again == races, "another race"
assert left < interpreted / 20, f"{left} of {interpreted} instructions are still interpreted"
assert compile_captures()[0] == 0, "the same code was compiled twice"
