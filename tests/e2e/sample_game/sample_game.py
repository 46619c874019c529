"""sample_game.py SAMPLE_RUN DISC FOLDER: plays the sample game from its disc compiled, interpreted and with exact
interrupts. The race and the test scenes must come out the same, and the compiled runs must really have been compiled."""
import os
import re
import subprocess
import sys

runner, disc, folder = sys.argv[1:]
modes = {"compiled": {}, "interpreted": {"PSX_FORCE_INTERP": "1"}, "precise": {"PSX_PRECISE_SLICE": "1"}}
select_scenes = ["20 1", "400 1 select up", "420 1", "800 1 select right", "820 1", "1100 1 select down", "1120 1"]


def play(name, frames, pads=(), until=()):
    runs = {}
    for mode, switches in modes.items():
        out = os.path.join(folder, name + "_" + mode)
        os.makedirs(out, exist_ok=True)
        with open(os.path.join(out, "pads.txt"), "w") as script:
            script.writelines(line + "\n" for line in pads)
        command = [runner, "--frames", str(frames), "--pads", script.name, "--out", out, *until, disc]
        runs[mode] = subprocess.Popen(command, env={**os.environ, **switches}, text=True, stdout=subprocess.PIPE,
                                      stderr=subprocess.PIPE)
    texts = {}
    for mode, run in runs.items():
        texts[mode], end = run.communicate()
        print(f"{name} {mode}: {end}")
        assert run.returncode == 0, texts[mode]
        interpreted = int(re.search(r"(\d+) instructions interpreted", end)[1])
        assert (interpreted > 50000000) == (mode == "interpreted"), "not the code that should run"
    for mode in modes:
        assert texts[mode] == texts["compiled"], f"{mode}:\n{texts[mode]}\ncompiled:\n{texts['compiled']}"
    print(texts["compiled"])
    return texts["compiled"]


assert len(re.findall(r"^step \d+ race ", play("race", 1400), re.M)) >= 4
scenes = re.findall(r"^scene (\w+) ", play("scenes", 5000, select_scenes, ["--until", "scene disc"]), re.M)
assert scenes == ["compute", "picture", "disc"], scenes
