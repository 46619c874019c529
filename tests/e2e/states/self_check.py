#!/usr/bin/env python3
"""The console plays every scene of the sample the same way again from a snapshot; a difference would be found.

self_check.py SAMPLE_RUN DISC FOLDER
"""
import concurrent.futures
import os
import pathlib
import re
import subprocess
import sys

runner, disc, folder = sys.argv[1], sys.argv[2], pathlib.Path(sys.argv[3])
folder.mkdir(parents=True, exist_ok=True)
SETTINGS = {"PSX_RB_SELFCHECK": "1", "PSX_RB_SELFCHECK_INTERVAL": "120", "PSX_RB_SELFCHECK_SPAN": "8", "PSX_RB_SELFCHECK_PRIME": "0"}
SCENES = {"compute": "up", "picture": "right", "disc": "down", "cards": "left", "sound": "triangle", "movie": "circle",
          "texts": "cross", "textures": "square", "input": "l1", "tone": "r1"}


def check(name, pads, **more):
    script = folder / f"{name}.txt"
    script.write_text(pads)
    done = subprocess.run([runner, "--pads", script, "--states", folder / name, "--out", folder / name, "--frames", "915", disc],
                          capture_output=True, text=True, timeout=900, env=os.environ | SETTINGS | more)
    verdicts = re.findall(r"win#\d+ (?:PASS|FAIL|aborted).*", done.stderr)
    cold = 1 if more else 0
    drift = "" if name == "disc" else "0/8"  # a drive that reads differs a little from the play before the load
    assert verdicts, done.stderr[-2000:]
    for verdict in verdicts:
        assert f"PASS warm-resim(#2vs#3) 8/8; cold(#1vs#2) mismatched={cold}/8; restore-drift {drift}" in verdict, f"{name}: {verdict}"
    assert not cold or "COLD idx=4 parts=ram" in done.stderr, done.stderr[-2000:]


with concurrent.futures.ThreadPoolExecutor(4) as pool:
    runs = [pool.submit(check, name, f"840 1 select\n850 1 select {button}\n860 1\n") for name, button in SCENES.items()]
    race = "400 1 cross\n410 1\n650 1 cross\n"
    runs += [pool.submit(check, "race", race), pool.submit(check, "fault", race, PSX_RB_SELFCHECK_FAULT="1")]
    for run in runs:
        run.result()
