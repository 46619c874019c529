"""hands.py GAME_FOLDER DISC HOST_RIG OUT PLAY: two players at the sample's input screen, with gamepads that come and go,
keys, a light gun, messages and the way back to the launcher; or, as another PLAY, the menus. Pictures and logs stay in OUT."""
import os
import pathlib
import re
import subprocess
import sys
import time

from game_window import Display, Game, save_picture, wait_until

source, disc, rig, out = map(pathlib.Path, sys.argv[1:5])
play = sys.argv[5]
WIDTH, HEIGHT = 640, 480
SOUTH, EAST, BACK, START, LEFT_SHOULDER, UP = 0, 1, 4, 6, 9, 11
WEST, RIGHT_SHOULDER, RIGHT = 2, 10, 14
LEFT_X, LEFT_TRIGGER, RIGHT_TRIGGER = 0, 4, 5
# Where the input screen names each port's buttons, in its own pixels.
PANEL, GROUND = (24, 33, 49), (8, 8, 24)  # its colours
YELLOW = (0xFF, 0xD2, 0x4D)  # of both menus
PLACES = {"select": (60, 42), "start": (92, 42), "up": (32, 34), "cross": (140, 50), "circle": (148, 42), "l1": (44, 18)}


class Hands(Game):
    def __init__(self, name, controller, settings="", renderer="software"):
        super().__init__(source, out / name, f"[video]\nrenderer = \"{renderer}\"\nwindow_width = 640\n" + settings)
        self.name, self.script = name, out / f"{name}.script"
        description = self.program.parent / "game.toml"
        text = description.read_text()
        description.write_text(text.split("[controller]")[0] + "[controller]\n" + controller)

    def start(self, display):
        self.display = display
        self.script.write_text("")
        super().start(display, disc, "--from-launcher", LD_PRELOAD=str(rig), HOST_RIG_REFRESH="60",
                      HOST_RIG_SCRIPT=str(self.script), PSX_RUMBLE_TRACE="1", PSX_FRAME_REPORT_MS="100")

    def do(self, *steps):
        with open(self.script, "a") as script:
            script.writelines(f"0 {step}\n" for step in steps)

    def press(self, pad, *buttons):
        self.do(*(f"button {pad} {button} 1" for button in buttons))

    def let_go(self, pad, *buttons):
        self.do(*(f"button {pad} {button} 0" for button in buttons))

    def tap(self, pad, button):
        self.press(pad, button)
        time.sleep(0.3)
        self.let_go(pad, button)

    def hold_until(self, name, wanted, pad, *buttons):
        self.press(pad, *buttons)
        self.until(name, wanted)
        self.let_go(pad, *buttons)

    def keys(self, *words):
        subprocess.run(["xdotool", *words], env=os.environ | {"DISPLAY": self.display.name}, check=True,
                       stdout=subprocess.DEVNULL)

    def picture(self):
        return Picture(self.display.pixels())

    def frames(self):
        return int((re.findall(r"vantrel: frames=(\d+)", self.log.read_text()) or [0])[-1])

    def until(self, name, wanted, *keys, ask=None):
        """The first picture that is as wanted; it stays in OUT under that name. A short message may have been missed: it is
        asked for again, with keys or otherwise."""
        ask = ask or (lambda: keys and self.keys(*keys))
        start = time.monotonic()
        presses = 0
        while not wanted(picture := self.picture()) and time.monotonic() < start + 240:
            if time.monotonic() > start + 4 * presses:
                ask()
                presses += 1
            time.sleep(0.05)
        save_picture(out / f"{self.name}_{name}.png", picture.pixels, WIDTH)
        assert wanted(picture), f"{self.name}: {name} never came"

    def says(self, line):
        wait_until(lambda: line in self.log.read_text(), f"{self.name}: {line}")

    def go_to_input_screen(self):
        """By keyboard: Select held, and L1. Again if the game was not ready for it."""
        self.until("title", lambda picture: picture.coloured(0, 0, WIDTH, HEIGHT) > 2000)
        self.keys("search", "--name", "Pindle", "windowfocus", "--sync")
        self.until("input_screen", lambda picture: picture.shows_panels(), "keydown", "Shift_R", "sleep", "0.5", "keydown", "q",
                   "sleep", "0.5", "keyup", "q", "keyup", "Shift_R")

    def leave_input_screen(self):
        self.hold_until("left", lambda picture: not picture.shows_panels(), 0, START)


class Picture:
    def __init__(self, pixels):
        self.pixels = pixels

    def pixel(self, x, y):
        return tuple(self.pixels[3 * (y * WIDTH + x):][:3])

    def coloured(self, x, y, width, height):
        """Pixels that are neither black nor grey."""
        area = (self.pixel(x + column, y + row) for row in range(0, height, 2) for column in range(0, width, 2))
        return sum(max(colour) - min(colour) > 60 for colour in area)

    def shows_panels(self):
        """The input screen's two dark blue panels, on black."""
        return all(self.pixel(600, y) == colour for y, colour in ((80, PANEL), (236, GROUND), (270, PANEL)))

    def message(self, left=8):
        """How many letters the message has that begins there: in the corner, or further in if it is to stay."""
        width = 0
        while self.pixel(left + width, 9) == (0x20, 0x20, 0x20):
            width += 1
        return (width - 8) // 16 if width > 8 else 0

    def slot(self):
        """The number of the save slot that the menu has a yellow frame around, or 0."""
        return next((slot + 1 for slot in range(12) if self.pixel(26 + slot % 4 * 152, 100 + slot // 4 * 128) == YELLOW), 0)

    def shows_saved(self, slot):
        """Whether there is a picture in the slot's frame."""
        left, top = 28 + (slot - 1) % 4 * 152, 52 + (slot - 1) // 4 * 128
        return sum(any(self.pixel(left + x, top + y)) for x in range(0, 128, 4) for y in range(0, 96, 4)) > 400

    def shows_strip(self):
        """The rewind strip is all the way up, with the chosen snapshot in its yellow frame."""
        return self.pixel(258, 304 + 60) == YELLOW and self.pixel(320, 304 + 18) == YELLOW

    def strip_position(self):
        """The strip's "45 / 47", as pixels."""
        return b"".join(self.pixels[3 * (WIDTH * y + 116):3 * (WIDTH * y + 204)] for y in range(308, 322))

    def chosen_snapshot_shows_panels(self):
        return self.shows_strip() and self.pixel(372, 339) == self.pixel(372, 375) == PANEL

    def paused(self):
        """A race stands still: the first line of its menu is there, in yellow."""
        return sum(red > 220 and green > 220 and blue < 80 for red, green, blue in
                   (self.pixel(x, y) for x in range(224, 352) for y in range(200, 216, 2))) > 50

    def drives_fast(self):
        """The bar below the speed is long."""
        return self.pixel(548, 456)[0] > 240 and self.pixel(548, 456)[2] < 80 and not self.paused()

    def pressed(self):
        """(port, button) of what the input screen shows as pressed."""
        return {(port + 1, name) for port in (0, 1) for name, (x, y) in PLACES.items()
                if self.coloured(2 * x, 2 * (y + 34 + 94 * port), 20, 16) > 4}


def gamepads(display):
    game = Hands("pads", 'p1_device = "auto"\np2_device = "auto"\n')
    game.start(display)
    game.go_to_input_screen()
    game.do("pads 1")
    game.until("first_gamepad", lambda picture: picture.message() == len("Player 1: Test gamepad"))
    game.do("pads 1")
    game.press(0, SOUTH)
    game.press(1, EAST)
    game.until("both_play", lambda picture: picture.pressed() == {(1, "cross"), (2, "circle")})
    game.do("unplug 0")
    game.until("first_unplugged", lambda picture: picture.message() == len("Player 1: gamepad unplugged")
               and (2, "circle") in picture.pressed())
    game.do("pads 1")
    game.press(2, UP)
    game.until("another_gamepad", lambda picture: picture.pressed() == {(1, "up"), (2, "circle")})
    game.do(f"axis 2 {LEFT_X} 16384", f"axis 2 {RIGHT_TRIGGER} 32767")
    game.says("vantrel rumble: slot=1 small=0 large=255")
    game.until("stick_and_rumble", lambda picture: True)
    game.do(f"axis 2 {RIGHT_TRIGGER} 0")
    game.says("vantrel rumble: slot=1 small=0 large=0")
    game.press(2, BACK, START)  # for a second
    return game


def keys_and_messages(display):
    game = Hands("keys", 'p1_device = "keyboard"\n')
    game.start(display)
    game.go_to_input_screen()
    game.keys("keydown", "x")
    game.until("digital_pad", lambda picture: picture.pressed() == {(1, "cross")})
    game.keys("keyup", "x")
    game.until("fullscreen", lambda picture: picture.message() == len("Fullscreen"), "key", "--delay", "300", "alt+Return")
    assert not game.picture().pressed(), "Alt+Return has reached the game"
    for _ in range(5):
        game.keys("keydown", "Alt_L", "keydown", "Return", "keyup", "Alt_L", "sleep", "0.2")
        assert not game.picture().pressed(), "Return has reached the game when Alt was let go first"
        game.keys("keyup", "Return")
    game.until("no_scanlines", lambda picture: picture.message() == len("Scanlines need the OpenGL renderer"), "key", "F6")
    game.until("volume", lambda picture: picture.pixel(616, 126) == (0x20, 0x20, 0x20), "key", "KP_Subtract")
    game.keys("key", "F9")
    game.until("fast_forward", lambda picture: picture.message(188) == len("F9: normal speed"))
    game.keys("key", "F9", "key", "f")
    game.until("frame_rate", lambda picture: picture.message() in (len("9 FPS"), len("60 FPS")))
    game.do("quit")
    return game


def one_player(display):
    """The sample is a game for one. With a gamepad there, the keyboard belongs to player 2, as the launcher has it."""
    game = Hands("race", 'p1_device = "auto"\np2_device = "keyboard"\n')
    game.start(display)
    game.do("pads 1")
    game.until("race_title", lambda picture: picture.coloured(0, 0, WIDTH, HEIGHT) > 2000)
    game.keys("search", "--name", "Pindle", "windowfocus", "--sync")
    # Only a race of the player's own can be paused; the demonstration ends.
    game.until("paused_by_keyboard", lambda picture: picture.paused(), "key", "x", "sleep", "1.5", "key", "Return")
    game.keys("key", "Return", "keydown", "x")
    game.until("race_by_keyboard", lambda picture: picture.drives_fast())
    game.do("unplug 0")
    game.until("race_paused", lambda picture: picture.paused())
    later = game.frames() + 60  # by then the keyboard has taken the port, with its key still held
    wait_until(lambda: game.frames() >= later, "a second of the paused race")
    assert game.picture().paused(), "the race goes on by itself"
    game.until("race_goes_on", lambda picture: picture.drives_fast(), "key", "Return")
    game.do("quit")
    return game


def light_guns(display):
    game = Hands("guns", 'p1_device = "none"\np2_device = "keyboard"\nguncon_ports = [1]\n', "[gun]\ncrosshair_style = 2\n")
    game.start(display)
    game.go_to_input_screen()
    game.keys("mousemove", "480", "360", "mousedown", "1")
    game.until("mouse", lambda picture: picture.pressed() == {(1, "circle")} and picture.coloured(476, 340, 8, 40) > 8)
    game.keys("mouseup", "1")
    game.do("pads 1", f"axis 0 {LEFT_X} -32768")
    game.until("stick", lambda picture: picture.coloured(0, 340, 16, 40) > 8)
    game.do("quit")
    return game


def menus(display, renderer):
    """What is saved with a key is loaded with a gamepad and the other way round; then back out of the past few seconds."""
    game = Hands(f"menus_{renderer}", 'p1_device = "auto"\n', "rewind = true\n", renderer)
    game.start(display)
    game.do("pads 1")
    game.go_to_input_screen()
    game.until("slots", lambda picture: picture.slot() == 1, "key", "F7")
    game.keys("key", "s")
    game.says("savestate: SAVED slot 0")

    game.leave_input_screen()
    game.hold_until("slots_by_gamepad", lambda picture: picture.slot() == 1 and picture.shows_saved(1), 0, BACK, RIGHT_SHOULDER)
    game.hold_until("next_slot", lambda picture: picture.slot() > 1, 0, RIGHT)  # and on, while it is held

    def stays_on_the_second(picture):
        time.sleep(0.5 if picture.slot() == 2 else 0)  # a direction that is let go just now may still move it
        return picture.slot() == game.picture().slot() == 2
    game.until("second_slot", stays_on_the_second, "key", "2")
    game.until("empty_slot", lambda picture: picture.message() == len("Slot 2 is empty"), ask=lambda: game.tap(0, SOUTH))
    game.press(0, WEST)
    game.says("savestate: SAVED slot 1")
    game.let_go(0, WEST)
    game.until("both_saved", lambda picture: picture.slot() == 2 and picture.shows_saved(1) and picture.shows_saved(2), "key", "F7")
    game.keys("key", "1", "key", "Return")
    game.until("loaded", lambda picture: picture.shows_panels())

    game.leave_input_screen()
    game.until("strip", lambda picture: picture.shows_strip(), "key", "F8")
    while not game.picture().chosen_snapshot_shows_panels():
        game.keys("key", "Left", "sleep", "0.4")  # the picture follows the key
    # The game may have left that screen since the picture was drawn, but not since the one before. A short press can be missed.
    newest = game.picture().strip_position()
    while game.picture().strip_position() == newest:
        game.keys("keydown", "Left", "sleep", "0.1", "keyup", "Left", "sleep", "0.4")
    game.until("strip_walked", lambda picture: picture.chosen_snapshot_shows_panels())
    game.hold_until("rewound", lambda picture: picture.shows_panels(), 0, SOUTH)
    game.do("quit")
    return game


def finish(game, line=""):
    assert game.process.wait(240) == 0, game.log
    game.says(line)


PLAYS = {
    "devices": lambda display: (
        finish(gamepads(display), "[launcher] Back and Start held: back to the launcher"),
        finish(keys_and_messages(display)),
        finish(light_guns(display)),
    ),
    "race": lambda display: finish(one_player(display)),
    "menus": lambda display: finish(menus(display, "software")),
    "menus_opengl": lambda display: finish(menus(display, "opengl")),
}
out.mkdir(parents=True, exist_ok=True)
with Display(WIDTH, HEIGHT) as own_display:
    PLAYS[play](own_display)
