"""presentation.py PRESENT_PACKETS GAME_FOLDER DISC HOST_RIG OUT: the test card in windows of several shapes, with every filter
and upscaler, as the display shows it; then the race on a display of 144 Hz with pictures between the game's own, at normal
speed and in fast forward. Pictures, sheets and logs stay in OUT."""
import json
import os
import re
import subprocess
import sys
import time

import picture
from game_window import Display, Game, wait_until

present_packets, source, disc, rig, out = sys.argv[1:]
WIDTH, HEIGHT = 1280, 960
LOOKS = {
    "plain": [],
    "smooth": ["smooth 1"],
    "fxaa": ["smooth 1", "fxaa 1"],
    "sharpen": ["smooth 1", "sharpen 1"],
    "scanlines": ["scanlines 0.6"],
    "gamma": ["gamma 1.6"],
    "composite": ["colours 2"],
    "edge_upscaler": ["upscaler 1 0.5"],
    "directional_upscaler": ["upscaler 2 0.5"],
}
NEUTRAL = ["smooth 0", "fxaa 0", "sharpen 0", "scanlines 0", "gamma 1", "colours 0", "upscaler 0 0"]
SHAPES = {"television": (640, 480), "wide": (1120, 480), "tall": (600, 960)}


def looks(display):
    """One picture for each look and shape; answers them by name."""
    packets, _ = picture.test_card(0, 0).files()
    with open(f"{out}/card.packets", "wb") as file:
        file.write(packets)
    environment = {**os.environ, "DISPLAY": display.name, "SDL_VIDEO_DRIVER": "x11"}
    pictures = {}
    with subprocess.Popen([present_packets, f"{out}/card.packets", "1"], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                          text=True, env=environment) as program:
        def say(line):
            program.stdin.write(line + "\n")
            program.stdin.flush()
            for answer in program.stdout:
                if answer == "shown\n":
                    return
            sys.exit(f"present_packets ended at {line!r}")
        say("bezel 1")
        for shape, (width, height) in SHAPES.items():
            say(f"size {width} {height}")
            for look, lines in LOOKS.items():
                for line in NEUTRAL + lines + ["smooth " + str(int("smooth 1" in lines))]:
                    say(line)
                pictures[shape, look] = display.grab(f"{out}/{shape}_{look}.png")
    return pictures


def check_looks(pictures):
    for shape in SHAPES:
        different = {pictures[shape, look] for look in LOOKS}
        assert len(different) == len(LOOKS), f"some settings change nothing in the {shape} window: {out}"


def race(display, name, seconds, keys=(), **variables):
    """Game frames and pictures in the window, a second."""
    game = Game(source, f"{out}/{name}", '[video]\nrenderer = "opengl"\nwindow_width = 640\n')
    game.start(display, disc, LD_PRELOAD=rig, HOST_RIG_REFRESH="144", PSX_RUNTIME_PERF_DIAG="1", **variables)
    wait_until(lambda: "GL GPU pipeline ready" in game.log.read_text(), "the window")
    for key in keys:
        game.hold(key)
    time.sleep(seconds)
    display.grab(f"{out}/{name}.png")
    for key in keys:
        game.release(key)
    log = game.stop()
    blends = "frame blending enabled: 144.0 presents/s" in log
    assert blends == (variables["PSX_FRAME_INTERPOLATION"] == "1"), game.log
    pictures = int(re.search(r"vantrel: GL showed (\d+) pictures", log)[1])
    report = json.loads((game.program.parent / "psx_last_run_report.json").read_text())
    return report["frame"] / seconds, pictures / seconds


os.makedirs(out, exist_ok=True)
with Display(WIDTH, HEIGHT) as screen:
    check_looks(looks(screen))
    print(f"{len(LOOKS)} looks in {len(SHAPES)} shapes, all different")
    runs = {}
    for speed, keys in ("normal", []), ("fast", ["Tab"]):
        for blending in "0", "1":
            frames, pictures = race(screen, f"race_{speed}_{blending}", 4, keys, PSX_FRAME_INTERPOLATION=blending)
            print(f"{speed} speed, blending {blending}: {frames:.0f} game frames and {pictures:.0f} pictures a second")
            runs[speed, blending] = frames, pictures
# How many pictures a second there are is the machine's business; that blending costs no speed is not.
assert runs["fast", "1"][0] > 0.4 * runs["fast", "0"][0], "blending holds up the fast forward"
