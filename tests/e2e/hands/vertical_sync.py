"""vertical_sync.py GAME_FOLDER DISC HOST_RIG OUT: on the sample's input screen, with OpenGL and a display that makes each swap
wait for its next refresh. The third picture after a press shows it, as without vertical sync. The log stays in OUT."""
import pathlib
import sys

from desktop import BUTTONS, Desktop
from game_window import Game, wait_until

source, disc, rig, out = (pathlib.Path(word).absolute() for word in sys.argv[1:])
script, notes = out / "vertical_sync.script", out / "vertical_sync.notes"


def lines():
    return notes.read_text().splitlines()


def wait_for_pictures(count):
    end = len(lines()) + count
    wait_until(lambda: len(lines()) >= end, "the next pictures", pause=0.01)


def press(*buttons):
    for down in 1, 0:
        with open(script, "a") as file:
            file.write("".join(f"0 button 0 {BUTTONS[name]} {down}\n" for name in buttons))
        wait_for_pictures(10)


def at_input_screen():
    """Nothing moves there, unlike in menus and races."""
    press("back", "lb")
    wait_for_pictures(60)
    return len(set(lines()[-30:])) == 1


def pictures_until_shown(told):
    """For each move of the hands."""
    counts, picture, count = [], "", 0
    for line in told:
        if line == "hands":
            count = 1
        elif line.startswith("picture"):
            if count and line != picture:
                counts.append(count)
                count = 0
            count += count > 0
            picture = line
    return counts


out.mkdir(parents=True, exist_ok=True)
script.write_text("0 pads 1\n")
notes.write_text("")
with Desktop(out, 800, 600) as desktop:
    game = Game(source, out / "vertical_sync", '[video]\nrenderer = "opengl"\nvsync = 1\n[controller]\np1_device = "auto"\n')
    game.start(desktop.server, disc, LD_PRELOAD=str(rig), HOST_RIG_REFRESH="60", HOST_RIG_SWAPS="1", HOST_RIG_SCRIPT=str(script),
               HOST_RIG_NOTES=str(notes))
    wait_until(at_input_screen, "the input screen")
    begun = len(lines())
    for name in ["up", "a", "b", "left"] * 3:
        press(name)
    counts = pictures_until_shown(lines()[begun:])
    game.stop()
print("pictures from the move to its sight:", counts)
assert len(counts) > 12 and max(counts) <= 3, "vertical sync makes the game answer later"
