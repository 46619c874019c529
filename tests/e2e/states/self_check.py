#!/usr/bin/env python3
"""The console plays every scene of the sample the same way again from a snapshot; a difference would be found.

self_check.py SAMPLE_RUN GAME_FOLDER DISC FOLDER WINDOWS SPAN
"""
import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys

from game_window import Game

runner, game_folder, disc, folder = sys.argv[1], sys.argv[2], sys.argv[3], pathlib.Path(sys.argv[4])
windows, span = map(int, sys.argv[5:])
folder.mkdir(parents=True, exist_ok=True)
SETTINGS = {"PSX_RB_SELFCHECK": "1", "PSX_RB_SELFCHECK_INTERVAL": "120", "PSX_RB_SELFCHECK_SPAN": str(span), "PSX_RB_SELFCHECK_PRIME": "0"}
SCENES = {"compute": "up", "picture": "right", "disc": "down", "cards": "left", "sound": "triangle", "movie": "circle",
          "texts": "cross", "textures": "square", "input": "l1", "tone": "r1"}


frames = 900 + windows * (span + 4) + (windows - 1) * 120  # the first window begins in frame 900; replays don't count


def judge(name, verdicts, cold):
    for verdict in verdicts:
        wanted = f"PASS warm-resim(#2vs#3) {span}/{span}; cold(#1vs#2) mismatched={cold}/{span}; restore-drift 0/{span}"
        assert wanted in verdict, f"{name}: {verdict}"


def check(name, pads, **more):
    script = folder / f"{name}.txt"
    script.write_text(pads)
    done = subprocess.run([runner, "--pads", script, "--states", folder / name, "--out", folder / name, "--frames", str(frames), disc],
                          capture_output=True, text=True, timeout=900, env=os.environ | SETTINGS | more)
    verdicts = re.findall(r"win#\d+ (?:PASS|FAIL|aborted).*", done.stderr)
    assert re.search(r"replay#3 begin .* post_load MATCH .* freeze=1\n", done.stderr), "no load was compared"
    cold = 1 if more else 0
    assert len(verdicts) >= windows, done.stderr[-2000:]
    judge(name, verdicts, cold)
    assert not cold or f"COLD idx={span // 2} parts=ram" in done.stderr, done.stderr[-2000:]


def check_program():
    """The program itself, with its own sound, while it presses buttons at random: the player's cards stay as they are."""
    game = Game(game_folder, folder / "program", "")
    card = game.program.parent / "card1.mcd"
    card.write_bytes(bytes(131072))
    environment = os.environ | SETTINGS | {"PSX_RB_SELFCHECK_MASH": "1"}
    with subprocess.Popen([game.program, "--headless", "--disc", disc], cwd=game.program.parent, env=environment, text=True,
                          stdout=subprocess.DEVNULL, stderr=subprocess.PIPE) as process:
        verdicts = []
        for line in process.stderr:
            verdicts += re.findall(r"win#\d+ (?:PASS|FAIL|aborted).*", line)
            if len(verdicts) == windows:
                process.terminate()
    assert len(verdicts) >= windows and all("mash_edges" in verdict for verdict in verdicts), verdicts
    judge("program", verdicts, 0)
    assert card.read_bytes() == bytes(131072), "a card was written"


with concurrent.futures.ThreadPoolExecutor(4) as pool:
    runs = [pool.submit(check, name, f"840 1 select\n850 1 select {button}\n860 1\n") for name, button in SCENES.items()]
    race = "400 1 cross\n410 1\n500 1 cross\n"
    runs += [pool.submit(check, "race", race), pool.submit(check, "fault", race, PSX_RB_SELFCHECK_FAULT="1")]
    runs.append(pool.submit(check_program))
    for run in runs:
        run.result()
