#!/usr/bin/env python3
"""The console plays every scene of the sample the same way again from a snapshot; a difference would be found.

self_check.py SAMPLE_RUN DISC FOLDER WINDOWS SPAN
"""
import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys

runner, disc, folder, windows, span = sys.argv[1], sys.argv[2], pathlib.Path(sys.argv[3]), int(sys.argv[4]), int(sys.argv[5])
folder.mkdir(parents=True, exist_ok=True)
SETTINGS = {"PSX_RB_SELFCHECK": "1", "PSX_RB_SELFCHECK_INTERVAL": "120", "PSX_RB_SELFCHECK_SPAN": str(span), "PSX_RB_SELFCHECK_PRIME": "0"}
SCENES = {"compute": "up", "picture": "right", "disc": "down", "cards": "left", "sound": "triangle", "movie": "circle",
          "texts": "cross", "textures": "square", "input": "l1", "tone": "r1"}


frames = 900 + windows * (span + 4) + (windows - 1) * 120  # the first window begins in frame 900; replays don't count


def check(name, pads, **more):
    script = folder / f"{name}.txt"
    script.write_text(pads)
    done = subprocess.run([runner, "--pads", script, "--states", folder / name, "--out", folder / name, "--frames", str(frames), disc],
                          capture_output=True, text=True, timeout=900, env=os.environ | SETTINGS | more)
    verdicts = re.findall(r"win#\d+ (?:PASS|FAIL|aborted).*", done.stderr)
    cold = 1 if more else 0
    assert len(verdicts) >= windows, done.stderr[-2000:]
    for verdict in verdicts:
        assert f"PASS warm-resim(#2vs#3) {span}/{span}; cold(#1vs#2) mismatched={cold}/{span}; restore-drift 0/{span}" in verdict, f"{name}: {verdict}"
    assert not cold or f"COLD idx={span // 2} parts=ram" in done.stderr, done.stderr[-2000:]


with concurrent.futures.ThreadPoolExecutor(4) as pool:
    runs = [pool.submit(check, name, f"840 1 select\n850 1 select {button}\n860 1\n") for name, button in SCENES.items()]
    race = "400 1 cross\n410 1\n650 1 cross\n"
    runs += [pool.submit(check, "race", race), pool.submit(check, "fault", race, PSX_RB_SELFCHECK_FAULT="1")]
    for run in runs:
        run.result()
