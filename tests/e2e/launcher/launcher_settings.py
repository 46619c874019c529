"""launcher_settings.py LAUNCHER LAUNCHER_RIG GAME_RIG INSTALL_SAMPLE BUILD OUT: all by gamepad. The game is played, then
window, screen filter and volume are changed, and it is played again; saves are backed up, lost, restored and deleted; the
launcher's own settings are switched. Pictures, the game's sound and its settings stay in OUT."""
import array
import collections
import pathlib
import shutil
import subprocess
import sys
import time

from desktop import BUTTONS, Desktop, Pad
from game_window import wait_until

program, rig, game_rig, install, build, out = map(pathlib.Path, sys.argv[1:])
data = out / "home/pindle_dashmire"
saves, backups = (data / name / "pindle_dashmire" for name in ("saves", "save-backups"))
card, game_settings, own_settings = saves / "card1.mcd", saves / "pindle_dashmire.toml", data / "pindle_dashmire.txt"
SCREEN = 1440, 800


def fail(text):
    sys.exit(f"launcher_settings: {text}")


def lines(path):
    """The settings in a file."""
    return [line for line in path.read_text().splitlines() if line and line[0] != "#"] if path.exists() else []


class Launcher:
    def __init__(self, desktop):
        self.desktop, self.pad, self.game_hands = desktop, Pad(out / "pad.script"), out / "game.script"
        environment = desktop.environment | self.pad.environment(rig) | {
            "XDG_DATA_HOME": str(out / "home"), "LAUNCHER_RIG_FOR_GAMES": str(game_rig), "HOST_RIG_REFRESH": "60",
            "HOST_RIG_SCRIPT": str(self.game_hands), "SDL_AUDIODRIVER": "disk", "SDL_DISKAUDIOFILE": str(out / "launcher.raw"),
            "SDL_AUDIO_DRIVER": "disk", "SDL_AUDIO_DISK_OUTPUT_FILE": str(out / "game.raw")}
        desktop.start([program, "--offline", "--view", "hub:0"], env=environment)
        self.window = desktop.find_window("Dudivaredu")
        self.wait_for_focus()

    def active_window(self):
        return (self.desktop.xdotool("getactivewindow") or [None])[0]

    def wait_for_focus(self):
        wait_until(lambda: self.active_window() == self.window, "the launcher's focus")
        self.desktop.wake(self.pad)

    def size(self, window):
        words = self.desktop.xdotool("getwindowgeometry", "--shell", window)
        values = dict(word.split("=") for word in words)
        return int(values["WIDTH"]), int(values["HEIGHT"])

    def picture(self, name):
        self.desktop.wait_for_rest(self.pad)
        return self.desktop.server.grab(out / f"{name}.png")

    def change(self, path, *presses):
        """The one line that the presses have changed in a file of settings."""
        before = collections.Counter(lines(path))
        self.pad.press(*presses)
        wait_until(lambda: collections.Counter(lines(path)) != before, f"{presses} in {path}")
        new = collections.Counter(lines(path)) - before
        if new.total() != 1:
            fail(f"{presses} changes {list(new)}")
        return next(iter(new))


class Game:
    """What a player sees and hears of the game, started from the game page: the title's sun, then a scale and music."""

    def __init__(self, launcher, name):
        self.hands, self.sound = launcher.game_hands, out / f"{name}.raw"
        self.hands.write_text("0 pads 1\n")
        (out / "game.raw").unlink(missing_ok=True)
        wait_until(lambda: self.has_a_window(launcher), "the game's window")
        wait_until(lambda: self.sun(launcher.desktop.server.grab()), "the game's title")
        self.window = launcher.size(launcher.active_window())
        self.colour = self.sun(launcher.picture(name))
        self.loudness = wait_until(self.plays_the_scale, "the game's sound")
        self.set("back", "start", down=True)
        launcher.wait_for_focus()
        (out / "game.raw").rename(self.sound)
        print(f"{name}: window {self.window}, sun {self.colour}, loudness {self.loudness:.0f}")

    @staticmethod
    def has_a_window(launcher):
        """Play, and once more for the note on the way back, which may come after an update of the game's program."""
        if launcher.active_window() not in (None, launcher.window):
            return True
        launcher.pad.press("a")
        return False

    def set(self, *names, down):
        with open(self.hands, "a") as script:
            script.writelines(f"0 button 0 {BUTTONS[name]} {int(down)}\n" for name in names)

    @staticmethod
    def sun(pixels):
        """Its colour, the most common yellow."""
        colours = collections.Counter(pixels[i:i + 3] for i in range(0, len(pixels), 33))
        yellows = [(count, *colour) for colour, count in colours.items() if min(colour[:2]) > 140 and colour[2] < 110]
        return max(yellows, default=())[1:]

    def plays_the_scale(self):
        """How loud it begins, without the gaps that a busy machine makes. Nothing is heard before the scene for it begins,
        when its buttons are pressed on the title."""
        recorded = (out / "game.raw").read_bytes()
        heard = [sample for sample in array.array("h", recorded[:len(recorded) // 4 * 4]) if sample]
        for down in (True, False) if not heard else ():
            self.set("back", down=down)
            time.sleep(0.2)
            self.set("y", down=down)
            time.sleep(0.2)
        return len(heard) > 44100 and sum(map(abs, heard[:44100])) / 44100  # a gap may have taken the loudest moment


def is_of_the_console(colour):
    """Whether each channel has one of its 32 steps."""
    return all(channel == channel >> 3 << 3 | channel >> 5 for channel in colour)


def play_and_change(launcher):
    before = Game(launcher, "1_before")
    launcher.pad.press("right", "a", "a")  # Settings, Display
    changes = [launcher.change(game_settings, *presses) for presses in (
        ["left"], ["down", "right"], ["rb", *["down"] * 6, "right"], ["rb", "rb", "left"])]
    launcher.pad.press(*["left"] * 14)
    wait_until(lambda: "volume = 25" in lines(game_settings), "the volume in the game's settings")
    launcher.picture("2_audio")
    if changes != ['window_mode = "windowed"', "resolution = 720", 'screen_filter = "crt"', "volume = 95"]:
        fail(f"other settings than those that were pressed: {changes}")
    launcher.pad.press("b", "b")
    after = Game(launcher, "3_after")
    if before.window != SCREEN or after.window[0] >= SCREEN[0]:
        fail("the window doesn't follow its setting")
    if not is_of_the_console(before.colour) or is_of_the_console(after.colour):
        fail("the picture doesn't follow the screen filter")
    if not 0.2 < after.loudness / before.loudness < 0.3:
        fail("the sound doesn't follow the volume")


def back_up_and_restore(launcher):
    card.write_bytes(b"my best lap" * 1000)

    def press_for_backups(count, *presses):
        """Until the page lists them: it takes no press while the work goes on, which lasts a little longer than the file."""
        before = launcher.desktop.server.grab()
        launcher.pad.press(*presses)
        wait_until(lambda: len(list(backups.glob("*.zip"))) == count, f"{count} backups")
        launcher.desktop.wait_for_rest(launcher.pad, before)

    launcher.pad.press("right", "right", "a")  # Saves and install
    press_for_backups(1, "a")
    for lost in saves.glob("card*"):
        lost.unlink()
    launcher.pad.press("down")
    press_for_backups(2, "a", "left", "a")
    wait_until(lambda: card.exists() and card.read_bytes() == b"my best lap" * 1000, "the saves restored")
    launcher.picture("4_restored")
    if "volume = 25" not in lines(game_settings):
        fail("the settings are others than before")
    launcher.pad.press("down", "down", "down", "down", "a")  # past a backup of what was left, and two folders
    launcher.picture("5_delete")
    press_for_backups(3, "left", "a")
    wait_until(lambda: not card.exists(), "the saves deleted")


def switch_own_settings(launcher):
    sounds = out / "launcher.raw"

    def record_a_second():
        end = sounds.stat().st_size + 48000 * 2 * 4
        wait_until(lambda: sounds.stat().st_size >= end, "a second of the launcher's sound")
    launcher.pad.press("b", "b", "b", "right", "right", "a", "a")  # home, past Steam, Settings, General
    changes = [launcher.change(own_settings, *presses) for presses in (["a"], ["down", "a"])]
    record_a_second()
    heard = sounds.stat().st_size
    launcher.pad.press("up", "down", "down")
    record_a_second()
    if any(sounds.read_bytes()[heard:]):
        fail("interface sounds are heard though they are off")
    changes.append(launcher.change(own_settings, "a"))
    if changes != ["auto_update = off", "ui_sounds = off", "fullscreen = off"]:
        fail(f"other settings than those that were pressed: {changes}")
    wait_until(lambda: launcher.size(launcher.window) < SCREEN, "the launcher in a window")
    launcher.picture("6_launcher_settings")


shutil.rmtree(out, ignore_errors=True)
saves.mkdir(parents=True)
subprocess.run(["bash", "-c", 'source "$1"; install_sample "$2" "$3"', "bash", install, build, out / "home"], check=True)
with Desktop(out, *SCREEN) as screen:
    player = Launcher(screen)
    play_and_change(player)
    back_up_and_restore(player)
    switch_own_settings(player)
