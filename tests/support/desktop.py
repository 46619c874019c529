"""A desktop of its own for one test, with a window manager, a keyboard, a mouse and a gamepad."""
import os
import pathlib
import subprocess
import sys
import time

BUTTONS = {"a": 0, "b": 1, "x": 2, "y": 3, "back": 4, "start": 6, "lb": 9, "rb": 10, "up": 11, "down": 12, "left": 13,
           "right": 14}


def wait_until(what, condition, seconds=60):
    end = time.monotonic() + seconds
    while not condition():
        if time.monotonic() > end:
            sys.exit(f"{pathlib.Path(sys.argv[0]).stem}: waited in vain for {what}")
        time.sleep(0.05)


def processor_seconds(process):
    """What a process has used until now."""
    fields = pathlib.Path(f"/proc/{process.pid}/stat").read_text().rsplit(") ", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


class Desktop:
    def __init__(self, out, width, height):
        self.out, self.size, self.programs = pathlib.Path(out), f"{width}x{height}", []
        reading, writing = os.pipe()
        self.start(["Xvfb", "-displayfd", str(writing), "-screen", "0", f"{self.size}x24", "-nolisten", "tcp"],
                   pass_fds=[writing], stderr=subprocess.DEVNULL)
        self.display = ":" + os.read(reading, 16).decode().strip()
        self.environment = {name: value for name, value in os.environ.items()
                            if not name.startswith(("PSX_", "LD_", "SDL_"))}
        self.environment |= {"DISPLAY": self.display, "ASAN_OPTIONS": "detect_leaks=0:verify_asan_link_order=0"}
        self.start(["openbox"], env=self.environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        wait_until("the window manager", self.is_managed)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        for program in reversed(self.programs):
            program.terminate()
            try:
                program.wait(10)
            except subprocess.TimeoutExpired:
                program.kill()

    def is_managed(self):
        return subprocess.run(["xdotool", "get_num_desktops"], env=self.environment, capture_output=True).returncode == 0

    def start(self, words, **more):
        self.programs.append(subprocess.Popen(words, **more))
        return self.programs[-1]

    def picture(self, name):
        subprocess.run(["ffmpeg", "-loglevel", "error", "-y", "-f", "x11grab", "-draw_mouse", "0", "-video_size", self.size,
                        "-i", self.display, "-frames:v", "1", "-update", "1", self.out / name], check=True)

    def xdotool(self, *words):
        return subprocess.run(["xdotool", *map(str, words)], env=self.environment, capture_output=True, text=True,
                              timeout=60).stdout.split()


class Pad:
    """The gamepad of one launcher; its moves are lines that are added to the rig's script."""

    def __init__(self, script):
        self.script = pathlib.Path(script)
        self.script.write_text("0 pads 1\n")

    def environment(self, rig):
        return {"LD_PRELOAD": str(rig), "LAUNCHER_RIG_SCRIPT": str(self.script)}

    def set(self, name, *states):
        with open(self.script, "a") as script:
            script.writelines(f"0 button 0 {BUTTONS[name]} {int(down)}\n" for down in states)

    def press(self, *names):
        """Each down and up at once, so that no pause of a busy machine makes a button held."""
        for name in names:
            self.set(name, True, False)
            time.sleep(0.15)
