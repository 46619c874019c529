"""captures.py GAME_FOLDER SAMPLE_RUN SAMPLE OUT: the game program starts without compiled overlays, captures, compiles and
runs them in one go; the next start has them from the first load, and leaves the compiler alone. Damaged files cost one
compilation and no crash. Then every call is compared with the interpreter, also with a library in which one instruction is
wrong: it is found, named, and the race goes on as it should."""
import json
import os
import pathlib
import re
import shutil
import signal
import subprocess
import sys
import time

from game_folder import copy_game_folder
from game_window import wait_until

source, runner, sample, out = map(pathlib.Path, sys.argv[1:])
game = out / "Anna's $5 games ü"
toolchain = game / "overlay_toolchain"
clean = {name: value for name, value in os.environ.items() if not name.startswith("PSX_")}
clean["ASAN_OPTIONS"] = "detect_leaks=0"
compilations = out / "compilations.txt"


def play(name, calls):
    """Plays until so many calls went to compiled overlays, which the log tells twice a second; answers the report."""
    text = out / f"{name}.txt"
    with open(text, "w") as log:
        run = subprocess.Popen([game / "Pindle_Dashmire_Recompiled", "--headless", "--disc", sample / "sample.cue"], cwd=out,
                               env=clean | {"PSX_RUNTIME_PERF_DIAG": "1", "PSX_RUNTIME_PERF_DIAG_MS": "500"}, stdout=log,
                               stderr=subprocess.STDOUT)
    start = time.monotonic()
    wait_until(lambda: sum(map(int, re.findall(r"overlay native=\+(\d+)", text.read_text()))) > calls or run.poll() is not None,
               f"{name}: {calls} calls of compiled overlays", 400)
    seconds = time.monotonic() - start
    run.send_signal(signal.SIGTERM)
    assert run.wait(240) == 0, f"{name}: status {run.returncode}"
    report = json.loads((out / "psx_last_run_report.json").read_text())
    loader = report["overlay_loader"]
    print(f"{name}: {seconds:.0f} s, {report['frame']} frames, {loader['loads']} libraries, {loader['disp_native']} native calls")
    assert loader["loads"] > 0 and loader["disp_native"] > calls, loader
    return report


def compile_runs():
    """Since the last question."""
    text = compilations.read_text() if compilations.exists() else ""
    compilations.unlink(missing_ok=True)
    return len(text.splitlines())


def compile_into(folder, *options):
    """How many libraries were made, and how many stood there."""
    end = subprocess.run([toolchain / "python/bin/python3", toolchain / "compile_overlays.py", "--captures",
                          game / "overlay_captures.json", "--game-toml", sample / "game.toml", "--recompiler",
                          toolchain / "vantrel-game", "--runtime-include", toolchain / "include", "--out-dir", folder / "cache",
                          "--compiler", "gcc", *options], stdout=subprocess.PIPE, text=True, check=True)
    made, failed, there = map(int, re.findall(r"=(\d+)", end.stdout.splitlines()[-1]))
    assert not failed
    return made, there


def races(name, cache, description=sample / "game.toml", **variables):
    end = subprocess.run([runner, "--frames", "2400", "--overlays", cache, "--game", description, "--out", out / name,
                          sample / "sample.cue"], env=clean | variables, text=True, capture_output=True)
    print(f"{name}: {end.stderr}", end="")
    assert end.returncode == 0
    return end.stdout, end.stderr


def interpreted(said):
    return int(re.search(r"(\d+) of loaded code", said)[1])


def start_with_code_of_another_user():
    """In a folder that several share, the first one's code would run with the rights of all others."""
    os.chown(game / "cache", 1234, 1234)
    text = out / "another_user.txt"
    with open(text, "w") as log:
        run = subprocess.Popen([game / "Pindle_Dashmire_Recompiled", "--headless", "--disc", sample / "sample.cue"], cwd=out,
                               env=clean, stdout=log, stderr=subprocess.STDOUT)
    wait_until(lambda: "executing from PC=" in text.read_text() or run.poll() is not None, "the game")
    run.send_signal(signal.SIGTERM)
    assert run.wait(240) == 0, f"another user's code: status {run.returncode}"
    assert f"the code in {game}/cache is not run: it belongs to somebody else" in text.read_text()
    loader = json.loads((out / "psx_last_run_report.json").read_text())["overlay_loader"]
    assert not loader["active"] and not loader["loads"], loader
    os.chown(game / "cache", 0, 0)


shutil.rmtree(out, ignore_errors=True)
copy_game_folder(source, game, without=())
(out / "game.toml").write_text("As it may come with a downloaded disc. It is nobody's business where the game is started.")
interpreter = toolchain / "python" / "bin" / "python3"
interpreter.write_text(f"#!/bin/sh\necho started >> '{compilations}'\n" + interpreter.read_text())
report = play("first", 100)
assert not report["autocompile_degraded"], report["autocompile_degraded_reason"]
json.loads((game / "overlay_captures.json").read_text())
assert compile_runs() >= 1
play("second", 1000)
assert compile_runs() <= 2, "the compiler starts for nothing"
if os.geteuid() == 0:
    start_with_code_of_another_user()

# The same libraries once more, where the stack grows by other steps.
filled, wrong = out / "filled", out / "wrong"
for place in (filled, wrong):
    place.mkdir()
shutil.copytree(game / "cache", filled / "cache")
compiler = out / "wrong_gcc"
compiler.write_text("#!/bin/sh\nfor word; do case $word in *.c) sed -i 's/R(29) = R(29) + 0xFFFF/R(29) = R(29) - 8 + 0xFFFF/' $word;; esac; done\n"
                    "exec gcc \"$@\"\n")
compiler.chmod(0o755)
compile_into(wrong, "--gcc", compiler)

expected, said = races("native", filled)
once_interpreted = interpreted(said)  # what the two short runs hadn't come to

compile_into(filled)
library = max(filled.glob("cache/*/gcc/*/*/0*.so"), key=lambda path: path.stat().st_size)
for what, suffix, change in (("cut short", ".so", lambda old: old[:len(old) // 2]), ("zeroed", ".so", lambda old: bytes(len(old))),
                             ("flipped", ".so", lambda old: old[:6000] + bytes(255 - byte for byte in old[6000:9000]) + old[9000:]),
                             ("empty", ".so", lambda old: b""), ("garbled", ".ranges", lambda old: old.replace(b"R", b"Q"))):
    file = library.with_suffix(suffix)
    file.write_bytes(change(file.read_bytes()))
    assert races(what, filled)[0] == expected, "a damaged library has changed the race"
    assert compile_into(filled)[0] == 1, f"{what}: one library is made anew"
(library.parent / "captures.json").write_text('{"images": 5}')
(game / "overlay_captures.json.d" / "odd.json").write_text('["odd"]')
compile_into(filled)

nameless = out / "nameless"  # as discs are whose program is called PSX.EXE
nameless.mkdir()
(nameless / "game.toml").write_text((sample / "game.toml").read_text().replace('"PINDLE_SAMPLE"', '""'))
made, _ = compile_into(nameless, "--game-toml", nameless / "game.toml")
assert made and len(list(nameless.glob("cache/gcc/**/0*.so"))) == made, "its libraries aren't in the cache"
assert interpreted(races("without a serial", nameless, nameless / "game.toml")[1]) <= once_interpreted

text, said = races("compared", filled, PSX_OVERLAY_DIFF="1")
assert text == expected and "differs" not in said
text, said = races("wrong", wrong, PSX_OVERLAY_DIFF="1")
assert text == expected, "a wrong library has changed the race"
assert "compiled overlay code at 0x800C8" in said and "differs" in said
