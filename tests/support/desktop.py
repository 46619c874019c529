"""A desktop of its own for one test, with a window manager if wanted, a keyboard, a mouse and a gamepad."""
import os
import pathlib
import subprocess
import time

from game_window import Display, wait_until

BUTTONS = {"a": 0, "b": 1, "x": 2, "y": 3, "back": 4, "start": 6, "lb": 9, "rb": 10, "up": 11, "down": 12, "left": 13,
           "right": 14}


def processor_seconds(process):
    """What a process has used until now."""
    fields = pathlib.Path(f"/proc/{process.pid}/stat").read_text().rsplit(") ", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def differ(one, other):
    """Whether two pictures differ in more than the glow around what has the focus."""
    return sum(abs(a - b) > 40 for a, b in zip(one[::31], other[::31])) > 100


class Desktop:
    def __init__(self, out, width, height, managed=True, manager=("openbox", "--startup", "xdotool set_num_desktops 1")):
        self.out, self.programs = pathlib.Path(out), []
        self.server = Display(width, height).__enter__()
        self.environment = {name: value for name, value in os.environ.items()
                            if not name.startswith(("PSX_", "LD_", "SDL_"))}
        self.environment |= {"DISPLAY": self.server.name, "ASAN_OPTIONS": "detect_leaks=0:verify_asan_link_order=0"}
        if managed:
            self.start(manager, env=self.environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
            wait_until(self.is_managed, "the window manager")
            # At the first key openbox lets go of all its keys and takes them anew; Alt+F4 would fall in between.
            self.xdotool("key", "shift")

    def __enter__(self):
        return self

    def __exit__(self, failure=None, *_):
        if failure and self.server.server.poll() is None:
            self.picture("failure.png")
        for program in reversed(self.programs):
            program.terminate()
            try:
                program.wait(10)
            except subprocess.TimeoutExpired:
                program.kill()
        self.server.__exit__()

    def is_managed(self):
        """Openbox tells of four desktops while it starts, and loses windows that come then. Afterwards it has one, as i3."""
        return self.xdotool("get_num_desktops") == ["1"]

    def start(self, words, **more):
        self.programs.append(subprocess.Popen(words, **more))
        return self.programs[-1]

    def picture(self, name):
        self.server.grab(self.out / name)

    def wait_for_rest(self, pad, before=None):
        """Until the launcher shows something else than before, and the same again some frames later."""
        def rests():
            now = self.server.grab()
            if before and not differ(now, before):
                return False
            pad.pass_frames()
            pad.pass_frames()
            return not differ(now, self.server.grab())
        wait_until(rests, "another page" if before else "a page at rest")

    def wake(self, pad):
        """What is pressed in the launcher's first moment counts as held from before. It ends where it was."""
        self.wait_for_rest(pad)
        first = self.server.grab()

        def wakes():
            pad.press("right")
            return differ(self.server.grab(), first)

        def is_back():
            """Or as far left as it goes: the first picture may have lacked what was still being loaded."""
            self.wait_for_rest(pad)
            now = self.server.grab()
            if not differ(now, first):
                return True
            pad.press("left")
            self.wait_for_rest(pad)
            return not differ(self.server.grab(), now)
        wait_until(wakes, "an answer")
        wait_until(is_back, "the first picture")

    def find_window(self, name):
        """Waits for it. One search may fail on a window that closes just then."""
        return wait_until(lambda: self.xdotool("search", "--onlyvisible", "--name", name), f"the window {name}")[0]

    def covers_the_screen(self, window):
        """Whether the window manager has it so, above panels and all."""
        return "_NET_WM_STATE_FULLSCREEN" in subprocess.run(["xprop", "-id", window, "_NET_WM_STATE"], env=self.environment,
                                                            check=True, capture_output=True, text=True).stdout

    def xdotool(self, *words):
        return subprocess.run(["xdotool", *map(str, words)], env=self.environment, capture_output=True, text=True,
                              timeout=240).stdout.split()


class Pad:
    """The gamepad of one launcher or game; its moves are lines that are added to the rig's script. Only the launcher's rig
    answers them."""

    def __init__(self, script):
        self.script, self.taken = pathlib.Path(script), pathlib.Path(f"{script}.taken")
        self.taken.unlink(missing_ok=True)
        self.script.write_text("")
        self.lines = 0
        self.write("pads 1")

    def environment(self, rig):
        return {"LD_PRELOAD": str(rig), "LAUNCHER_RIG_SCRIPT": str(self.script)}

    def write(self, *steps):
        with open(self.script, "a") as script:
            script.writelines(f"0 {step}\n" for step in steps)
        self.lines += len(steps)

    def set(self, name, *states):
        self.write(*(f"button 0 {BUTTONS[name]} {int(down)}" for down in states))

    def pass_frames(self):
        """Waits until the launcher has built a few frames with all that was written."""
        self.write("look")
        wait_until(lambda: self.taken.exists() and int(self.taken.read_text() or 0) >= self.lines,
                   f"the launcher's answer to line {self.lines} of {self.script}", pause=0.02)

    def press(self, *names):
        """Each down and up at once, so that no pause of a busy machine makes a button held."""
        for name in names:
            self.set(name, True, False)
            self.pass_frames()


def start_the_race(desktop, hands, picture):
    """In the sample game, whose pad is `hands`: cross until the blue sky of its course shows."""
    def races():
        hands.set("a", True)
        time.sleep(0.3)
        hands.set("a", False)
        pixels = desktop.server.grab(desktop.out / picture)
        return sum(pixels[i] < 130 and pixels[i + 1] < 180 and pixels[i + 2] > 185 for i in range(0, len(pixels), 30)) > 2000
    wait_until(races, "the race")
