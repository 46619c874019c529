"""race.py SAMPLE_RUN SAMPLE GUEST_RUN LOADED_DISC TOOLCHAIN FOLDER: plays the sample's races, on both courses by turns, first
with an empty cache of compiled overlays, then with one that was filled from what the first run captured. The same races must
come out, and hardly anything that the game has loaded may be interpreted any more. The same with a program that loads a loop
only an interrupt ends."""
import pathlib
import re
import shutil
import subprocess
import sys

runner, sample, guest_runner, loaded, toolchain, out = map(pathlib.Path, sys.argv[1:])


def play(folder, name, runner, program, frames):
    """What the game printed, and how many instructions of code that it had loaded were interpreted."""
    end = subprocess.run([runner, "--frames", str(frames), "--overlays", folder, "--game", sample / "game.toml", "--out",
                          folder / name, program], text=True, capture_output=True)
    print(f"{name}: {end.stderr}", end="")
    assert end.returncode == 0, end.stdout
    return end.stdout, int(re.search(r"\((\d+) of loaded code", end.stderr)[1])


def compile_captures(folder):
    end = subprocess.run([toolchain / "python/bin/python3", toolchain / "compile_overlays.py", "--captures", folder / "captures.json",
                          "--game-toml", sample / "game.toml", "--recompiler", toolchain / "vantrel-game", "--runtime-include",
                          toolchain / "include", "--project-root", toolchain, "--out-dir", folder / "cache", "--cps",
                          "--compiler", "gcc"], text=True, stdout=subprocess.PIPE)
    print(end.stdout, end="")
    assert end.returncode == 0
    return [int(number) for number in re.findall(r"=(\d+)", end.stdout.splitlines()[-1])]


def play_twice(name, *game):
    """What was printed, the same both times."""
    folder = out / name
    folder.mkdir(parents=True)
    text, interpreted = play(folder, "interpreted", *game)
    ok, failed, skipped = compile_captures(folder)
    assert ok and not failed and not skipped
    again, left = play(folder, "native", *game)
    assert again == text, f"{name} goes another way:\n{again}"
    assert left < interpreted / 20, f"{left} of {interpreted} instructions are still interpreted"
    assert compile_captures(folder)[0] == 0, "the same code was compiled twice"
    return text


shutil.rmtree(out, ignore_errors=True)
races = play_twice("race", runner, sample / "sample.cue", 3600)
assert len(re.findall(r"^step \d+ race ", races, re.M)) >= 20
text = play_twice("loaded", guest_runner, loaded, 600)
assert re.search(r"^200 frames, 400 steps$", text, re.M), text
