"""launcher_settings.py LAUNCHER LAUNCHER_RIG OUT: by gamepad, the volume is changed, then saves are backed up, deleted and
restored. Pictures of the pages stay in OUT."""
import pathlib
import shutil
import sys
import time

from desktop import Desktop, Pad
from game_window import wait_until

program, rig, out = map(pathlib.Path, sys.argv[1:])
data = out / "home/pindle_dashmire"
saves, backups = (data / name / "pindle_dashmire" for name in ("saves", "save-backups"))
card, settings = saves / "card1.mcd", saves / "pindle_dashmire.toml"

shutil.rmtree(out, ignore_errors=True)
saves.mkdir(parents=True)
card.write_bytes(b"my best lap" * 1000)
with Desktop(out, 1280, 720) as desktop:
    pad = Pad(out / "pad.script")
    environment = desktop.environment | pad.environment(rig) | {"XDG_DATA_HOME": str(out / "home"), "SDL_AUDIODRIVER": "dummy"}
    launcher = desktop.start([program, "--offline", "--view", "game:0:Audio"], env=environment)
    window = desktop.xdotool("search", "--sync", "--onlyvisible", "--name", "Dudivaredu")[0]
    wait_until(lambda: desktop.xdotool("getactivewindow") == [window], "the launcher's focus")
    time.sleep(1)

    def stored(line):
        return settings.exists() and line in settings.read_text().splitlines()

    pad.press("left", "left")
    wait_until(lambda: stored("volume = 90"), "the volume in the game's settings")
    desktop.picture("1_audio.png")

    def count_backups(count):
        wait_until(lambda: len(list(backups.glob("*.zip"))) == count, f"{count} backups")
        time.sleep(3)  # the page lists them, on a busy machine too

    pad.press("rb", "a")
    count_backups(1)
    pad.press("down", "down", "down", "down", "a")  # past the backup and two folders
    time.sleep(0.5)
    desktop.picture("2_delete.png")
    pad.press("left", "a")
    wait_until(lambda: not card.exists(), "the saves deleted")
    count_backups(2)
    pad.press("up", "up", "up", "a", "left", "a")
    wait_until(card.exists, "the saves restored")
    time.sleep(1)
    desktop.picture("3_restored.png")
    if card.read_bytes() != b"my best lap" * 1000 or not stored("volume = 90"):
        sys.exit("launcher_settings: the saves or the settings are others than before")
