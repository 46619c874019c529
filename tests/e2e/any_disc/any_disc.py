"""any_disc.py RUN FOLDER: `run --game DISC` in a clean build folder compiles the program on the disc and plays it. What it
leaves on its memory card must be the same when it is interpreted, and what can't be played gets one sentence. A build of two
discs holds a program for each."""
import json
import os
import pathlib
import re
import shutil
import signal
import subprocess
import sys
import time

run, out = map(pathlib.Path, sys.argv[1:])
environment = {name: value for name, value in os.environ.items() if not name.startswith(("PSX_", "LD_", "BUILD_"))}
build = run.parent / "build-any_disc"  # beside the other build folder, so that ccache knows what both compile
environment["BUILD_FOLDER"] = str(build)


def play(name, command, **variables):
    """The text that the program saved, what was printed, and how many instructions a cycle were interpreted."""
    folder = out / name
    shutil.rmtree(folder, ignore_errors=True)
    folder.mkdir()
    card, start = folder / "card1.mcd", time.monotonic()
    with open(folder / "log.txt", "w") as log:
        game = subprocess.Popen([*command, "--headless", "--memcard-dir", folder], cwd=folder, stdout=log,
                                stderr=subprocess.STDOUT, env=environment | variables)
        saved = None
        while game.poll() is None and not saved:
            time.sleep(0.2)
            saved = re.search(rb"(?:[0-9a-f]{8} ){8}", card.read_bytes()) if card.exists() else None
            if time.monotonic() - start > 1400:
                break
        game.send_signal(signal.SIGABRT)  # the program says what it was doing
        game.wait(240)
    text = (folder / "log.txt").read_text()
    if not saved:
        sys.exit(f"{name}: nothing was saved\n{text[-3000:]}")
    dump = json.loads(next(folder.glob("psx_freeze_dump_*.json")).read_text())
    print(f"{name}: {saved[0].decode()} after {time.monotonic() - start:.1f} s")
    return saved[0].decode(), text, dump["dirty_ram_insns"] / dump["psx_cycle_count"]


shutil.rmtree(build, ignore_errors=True)
one_command = [run, "--game", out / "any.cue"]
compiled, text, interpreted = play("compiled", one_command)
assert "ANY-GAME.EXE" in text and "Compiling the game: " in text, text
assert interpreted < 0.03, "the program was not compiled"
same, text, interpreted = play("interpreted", one_command, PSX_FORCE_INTERP="1")
assert interpreted > 0.1
assert same == compiled, "the program computed something else"
assert compiled.split()[5:7] == ["00000005", "00000003"], "interrupts of its own, the drive's answer"

for name, game, sentence in (("missing", "missing.cue", "There is no disc image at "),
                             ("folder", ".", "holds no game.toml"),
                             ("no program", "nothing.cue", "There is no program to start on ")):
    end = subprocess.run([run, "--game", out / game], env=environment, capture_output=True, text=True)
    assert end.returncode == 1 and sentence in end.stderr and end.stderr.count("\n") == 1, f"{name}: {end}"

build_two = """source "$0/cmake/prepare.sh"
cmake "-DGAME:PATH=$1" "$build_dir"
cmake --build "$build_dir" --target launcher_games"""
with open(out / "two.txt", "w") as log:
    subprocess.run(["bash", "-c", build_two, run.parent, f"{out / 'any.cue'};{out / 'other.cue'}"], check=True, env=environment,
                   stdout=log, stderr=subprocess.STDOUT)
games = build / "launcher_package/share/games/pindle_dashmire"
assert sorted(game.name for game in games.iterdir()) == ["abcd-12345", "any-gameexe"]
other, _, interpreted = play("other disc", [games / "abcd-12345/Pindle_Dashmire_Recompiled", "--disc", out / "other.cue"])
assert interpreted < 0.03, "the second disc's program was not compiled"
assert other != compiled
assert str(out) not in (games / "abcd-12345/game.toml").read_text(), "the package tells where the disc was"
shutil.rmtree(build)
