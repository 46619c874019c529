"""presentation.py PRESENT_PACKETS GAME_FOLDER DISC HOST_RIG OUT: the test card in windows of several shapes, with every filter
and upscaler, as the display shows it; then races on a display of 144 Hz with and without pictures between the game's own, at normal
speed and in fast forward. Pictures, sheets and logs stay in OUT."""
import os
import re
import subprocess
import sys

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


def frames(game):
    return int((re.findall(r"vantrel: frames=(\d+)", game.log.read_text()) or [0])[-1])


def race(name, display, blending):
    game = Game(source, f"{out}/{name}", '[video]\nrenderer = "opengl"\nwindow_width = 640\n')
    game.start(display, disc, LD_PRELOAD=rig, HOST_RIG_REFRESH="144", PSX_FRAME_INTERPOLATION=blending, PSX_FRAME_REPORT_MS="100")
    return game


def race_with_and_without(speed, enough, *keys):
    """The frames of two races that go on at the same time, so that the machine has as much left for the one as for the other,
    until one has `enough` of them. The second blends."""
    with Display(640, 480) as one, Display(640, 480) as other:
        races = [race(f"race_{speed}_{blending}", display, blending) for display, blending in ((one, "0"), (other, "1"))]
        for game in races:
            wait_until(lambda: frames(game), f"the first frames of {game.log}")
            for key in keys:
                game.hold(key)
        before = [frames(game) for game in races]
        wait_until(lambda: max(frames(game) - start for game, start in zip(races, before)) >= enough, f"{enough} frames")
        played = [frames(game) - start for game, start in zip(races, before)]
        for game in races:
            game.display.grab(game.program.parent.with_suffix(".png"))
            for key in keys:
                game.release(key)
        logs = [game.stop() for game in races]
    assert ["frame blending enabled: 144.0 presents/s" in log for log in logs] == [False, True], out
    print(f"{speed} speed: {played[0]} game frames, with blending {played[1]}")
    return played


os.makedirs(out, exist_ok=True)
with Display(WIDTH, HEIGHT) as screen:
    check_looks(looks(screen))
    print(f"{len(LOOKS)} looks in {len(SHAPES)} shapes, all different")
race_with_and_without("normal", 120)
without, blended = race_with_and_without("fast", 400, "Tab")
# How many pictures a second there are is the machine's business; that blending costs no speed is not.
assert blended > 0.4 * without, "blending holds up the fast forward"
