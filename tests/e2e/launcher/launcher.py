"""launcher.py LAUNCHER LAUNCHER_RIG GAME_RIG INSTALL_SAMPLE BUILD OUT: home page, game page, Play, the race in its own
window, Back and Start held, game page again. A picture of each stays in OUT."""
import pathlib
import shutil
import subprocess
import sys
import time

from desktop import Desktop, Pad, processor_seconds
from game_window import wait_until

program, rig, game_rig, install, build, out = map(pathlib.Path, sys.argv[1:])
home = out / "home"
usa = home / "pindle_dashmire/games/pindle_dashmire/usa"
START, BACK = 6, 4
CROSS = [(at + held, int(held == 0)) for at in range(3000, 12000, 1000) for held in (0, 300)]


def fail(text):
    sys.exit(f"launcher: {text}")


class Launcher:
    def __init__(self, desktop, **variables):
        self.desktop, self.pad, self.files = desktop, Pad(out / "pad.script"), out / "files.txt"
        environment = desktop.environment | self.pad.environment(rig) | {
            "XDG_DATA_HOME": str(home), "SDL_AUDIODRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy",
            "LAUNCHER_RIG_FILES": str(self.files), "LAUNCHER_RIG_FOR_GAMES": str(game_rig)} | variables
        self.process = desktop.start([program, "--offline"], env=environment)
        self.window = desktop.find_window("Dudivaredu")
        wait_until(self.has_focus, "the launcher's focus")
        time.sleep(1)

    def has_focus(self):
        return self.desktop.xdotool("getactivewindow") == [self.window]

    def picture(self, name):
        time.sleep(0.8)
        self.desktop.picture(f"{name}.png")


def games():
    """The processes of the game program."""
    found = subprocess.run(["pgrep", "-f", f"^{usa}/"], capture_output=True, text=True).stdout.split()
    return [int(process) for process in found]


def to_the_race_and_back(desktop):
    # The player's hands in the game: cross until the race begins, then the way back.
    steps = ["0 pads 1"] + [f"{time} button 0 0 {down}" for time, down in CROSS] + [f"19000 button 0 {b} 1" for b in (BACK, START)]
    (out / "game.script").write_text("\n".join(steps) + "\n")
    launcher = Launcher(desktop, HOST_RIG_SCRIPT=str(out / "game.script"), HOST_RIG_REFRESH="60")
    launcher.picture("1_home")
    opened = launcher.files.read_text()
    time.sleep(1)
    if launcher.files.read_text() != opened:
        fail(f"a page at rest opens files: {launcher.files}")
    launcher.pad.press("a")
    launcher.picture("2_game_page")
    launcher.pad.press("a")
    launcher.picture("3_note")
    launcher.pad.press("a")
    wait_until(games, "the game")
    wait_until(lambda: not launcher.has_focus(), "the game's window")
    time.sleep(5)
    before = processor_seconds(launcher.process)
    time.sleep(10)
    behind = processor_seconds(launcher.process) - before
    print(f"the launcher behind the game uses {behind:.2f} s of 10")
    if behind > 0.5:
        fail("the launcher takes time from the game")
    launcher.picture("4_race")
    launcher.pad.set("start", True)  # still held when the launcher is back
    wait_until(lambda: not games(), "the end of the game")
    wait_until(launcher.has_focus, "the launcher's return")
    launcher.picture("5_game_page_again")
    launcher.pad.set("start", False)
    time.sleep(1)
    if games():
        fail("the button that ended the game has started it again")
    launcher.pad.press("b", "right", "a")  # home, Exit
    if launcher.process.wait(20):
        fail(f"the launcher ended with {launcher.process.returncode}")


shutil.rmtree(out, ignore_errors=True)
home.mkdir(parents=True)
subprocess.run(["bash", "-c", 'source "$1"; install_sample "$2" "$3"', "bash", install, build, home], check=True)
with Desktop(out, 1280, 720) as desktop:
    to_the_race_and_back(desktop)
