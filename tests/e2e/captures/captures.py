"""captures.py GAME_FOLDER SAMPLE_RUN SAMPLE OUT: the game program starts without compiled overlays, captures, compiles and
runs them in one go; the next start has them from the first load. Then every call is compared with the interpreter, also
with a library in which one instruction is wrong: it is found, named, and the race goes on as it should."""
import json
import os
import pathlib
import shutil
import signal
import subprocess
import sys
import time

source, runner, sample, out = map(pathlib.Path, sys.argv[1:])
game, toolchain = out / "game", out / "game" / "overlay_toolchain"
clean = {name: value for name, value in os.environ.items() if not name.startswith("PSX_")}
clean["ASAN_OPTIONS"] = "detect_leaks=0"


def play(name, enough):
    """Plays until `enough` of the loader's report, asking for a report by a signal; answers the report."""
    for seconds in (8, 16, 32, 64, 128):
        with open(out / f"{name}.txt", "w") as log:
            run = subprocess.Popen([game / "Pindle_Dashmire_Recompiled", "--headless", "--disc", sample / "sample.cue"], cwd=out,
                                   env=clean, stdout=log, stderr=subprocess.STDOUT)
            time.sleep(seconds)
            run.send_signal(signal.SIGTERM)
            assert run.wait(60) == 0, f"{name}: status {run.returncode}"
        report = json.loads((out / "psx_last_run_report.json").read_text())
        loader = report["overlay_loader"]
        print(f"{name}: {seconds} s, {report['frame']} frames, {loader['loads']} libraries, {loader['disp_native']} native calls")
        if enough(loader):
            return report
        if name == "first":  # it must do all in one run
            for path in (*game.glob("overlay_captures*"), game / "cache"):
                shutil.rmtree(path) if path.is_dir() else path.unlink(missing_ok=True)
    sys.exit(f"{name}: {report}")


def races(name, cache, **variables):
    end = subprocess.run([runner, "--frames", "2400", "--overlays", cache, "--game", sample / "game.toml", "--out", out / name,
                          sample / "sample.cue"], env=clean | variables, text=True, capture_output=True)
    print(f"{name}: {end.stderr}", end="")
    assert end.returncode == 0
    return end.stdout, end.stderr


shutil.rmtree(out, ignore_errors=True)
shutil.copytree(source, game, symlinks=True, ignore=shutil.ignore_patterns("cache", "overlay_captures*", "*.mcd", "*.ini"))
report = play("first", lambda loader: loader["loads"] > 0 and loader["disp_native"] > 100)
assert not report["autocompile_degraded"], report["autocompile_degraded_reason"]
json.loads((game / "overlay_captures.json").read_text())
play("second", lambda loader: loader["loads"] > 0 and loader["disp_native"] > 1000)

# The same libraries once more, where the stack grows by other steps.
filled, wrong = out / "filled", out / "wrong"
for place in (filled, wrong):
    place.mkdir()
shutil.copytree(game / "cache", filled / "cache")
compiler = out / "wrong_gcc"
compiler.write_text("#!/bin/sh\nfor word; do case $word in *.c) sed -i 's/R(29) = R(29) + 0xFFFF/R(29) = R(29) - 8 + 0xFFFF/' $word;; esac; done\n"
                    "exec gcc \"$@\"\n")
compiler.chmod(0o755)
subprocess.run([toolchain / "python/bin/python3", toolchain / "compile_overlays.py", "--captures", game / "overlay_captures.json",
                "--game-toml", sample / "game.toml", "--recompiler", toolchain / "vantrel-game", "--runtime-include",
                toolchain / "include", "--out-dir", wrong / "cache", "--compiler", "gcc", "--gcc", compiler], check=True)

expected, _ = races("native", filled)
text, said = races("compared", filled, PSX_OVERLAY_DIFF="1")
assert text == expected and "differs" not in said
text, said = races("wrong", wrong, PSX_OVERLAY_DIFF="1")
assert text == expected, "a wrong library has changed the race"
assert "compiled overlay code at 0x800C8" in said and "differs" in said
