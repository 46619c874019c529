"""no_card.py GAME_FOLDER DISC OUT: the race on a full-HD screen where the processor draws for OpenGL, as on this machine's
display, and the player has chosen no renderer. With a processor to itself it keeps 60 frames a second, at four times the
console's resolution. Picture and log stay in OUT."""
import re
import sys

from desktop import Desktop, processor_seconds
from game_window import Game, wait_until

source, disc, out = sys.argv[1:]
FRAMES = 300


def grey_road(pixels):
    return sum(pixels[i] == pixels[i + 1] == pixels[i + 2] and 50 < pixels[i] < 130 for i in range(0, len(pixels), 300)) > \
        len(pixels) / 300 / 8


def frames():
    return int((re.findall(r"vantrel: frames=(\d+)", game.log.read_text()) or [0])[-1])


def cost_of_frames():
    """Seconds of processor time for each of the next ones."""
    first, before = frames(), processor_seconds(game.process)
    wait_until(lambda: frames() >= first + FRAMES, "the next frames", pause=0.05)
    return (processor_seconds(game.process) - before) / (frames() - first)


with Desktop(out, 1920, 1080) as desktop:
    game = Game(source, f"{out}/no_card", "[video]\ninternal_resolution = 1080\nfullscreen = 1\n")
    game.start(desktop.server, disc, PSX_FRAME_REPORT_MS="50")
    wait_until(lambda: grey_road(desktop.server.grab(f"{out}/no_card.png")), "the race")  # left alone, the game plays by itself
    cost = cost_of_frames()
    log = game.stop()
print(f"a frame takes {1000 * cost:.1f} ms of a processor's time; {re.findall(r' fps=([0-9.]+)', log)[-1]} frames a second")
assert "the software renderer draws at 4x" in log, game.log
assert cost < 1 / 60, "the race is too slow without a graphics card"
