"""The game program in a window on a display of its own, for end-to-end tests that look at what a player sees."""
import atexit
import ctypes
import os
import pathlib
import shutil
import struct
import subprocess
import time
import zlib

from game_folder import PROGRAM, copy_game_folder

x11 = ctypes.CDLL("libX11.so.6")
for function in "XOpenDisplay", "XGetImage":
    getattr(x11, function).restype = ctypes.c_void_p
x11.XDefaultRootWindow.restype = ctypes.c_ulong


def save_picture(path, pixels, width):
    """RGB bytes as a PNG."""
    rows = b"".join(b"\0" + pixels[at:at + 3 * width] for at in range(0, len(pixels), 3 * width))
    size = struct.pack(">IIBBBBB", width, len(pixels) // width // 3, 8, 2, 0, 0, 0)
    chunks = (b"IHDR", size), (b"IDAT", zlib.compress(rows, 1)), (b"IEND", b"")
    pathlib.Path(path).write_bytes(b"\x89PNG\r\n\x1a\n" + b"".join(
        struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data)) for kind, data in chunks))


class Display:
    """An X server for one test: `with Display(1280, 960) as name`."""

    def __init__(self, width, height):
        self.size = f"{width}x{height}"

    def __enter__(self):
        for _ in range(5):
            self.start()
            if self.answers():
                return self
            self.__exit__()  # another test's server, ending just then, has taken the name away
        raise RuntimeError("no X server answers")

    def start(self):
        reading, writing = os.pipe()
        self.server = subprocess.Popen(["Xvfb", "-displayfd", str(writing), "-screen", "0", self.size + "x24", "-noreset",
                                        "-nolisten", "tcp"], pass_fds=[writing], stdout=subprocess.DEVNULL,
                                       stderr=subprocess.DEVNULL)
        atexit.register(self.server.kill)  # a test that fails leaves nothing behind that others would wait for
        os.close(writing)
        with os.fdopen(reading) as number:
            self.name = ":" + number.readline().strip()

    def answers(self):
        environment = {**os.environ, "DISPLAY": self.name}
        return subprocess.run(["xdotool", "getdisplaygeometry"], env=environment, capture_output=True,
                              check=False).stdout.decode().split() == self.size.split("x")

    def __exit__(self, *_):
        self.server.terminate()
        self.server.wait()

    def pixels(self):
        """The screen as RGB bytes."""
        width, height = map(int, self.size.split("x"))
        every_plane, as_pixels, data = ctypes.c_ulong(-1), 2, 16  # the last is a member's place in the image's record
        connection = ctypes.c_void_p(x11.XOpenDisplay(self.name.encode()))
        root = ctypes.c_ulong(x11.XDefaultRootWindow(connection))
        image = x11.XGetImage(connection, root, 0, 0, width, height, every_plane, as_pixels)
        words = ctypes.c_void_p.from_address(image + data)
        bgrx, pixels = ctypes.string_at(words.value, 4 * width * height), bytearray(3 * width * height)
        for colour in range(3):
            pixels[colour::3] = bgrx[2 - colour::4]
        x11.XFree(words)
        x11.XFree(ctypes.c_void_p(image))
        x11.XCloseDisplay(connection)
        return bytes(pixels)

    def grab(self, path=None, pointer=False):
        """The screen as RGB bytes, and as a picture in `path`."""
        if not pointer:
            pixels = self.pixels()
            if path:
                save_picture(path, pixels, int(self.size.split("x")[0]))
            return pixels
        grab = ["ffmpeg", "-loglevel", "error", "-y", "-f", "x11grab", "-draw_mouse", str(int(pointer)), "-video_size", self.size, "-i",
                self.name, "-frames:v", "1"]
        picture = [path, "-frames:v", "1"] if path else []
        return subprocess.run([*grab, *picture, "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], check=True,
                              capture_output=True).stdout


class Game:
    """A copy of the game folder with settings of its own."""

    def __init__(self, source, folder, settings):
        shutil.rmtree(folder, ignore_errors=True)
        copy_game_folder(source, folder)
        self.program = pathlib.Path(folder) / PROGRAM
        self.log = pathlib.Path(str(folder) + ".txt")
        self.set(settings)

    def set(self, settings):
        (self.program.parent / "settings.toml").write_text(settings)

    def start(self, display, disc, *words, **variables):
        environment = {name: value for name, value in os.environ.items() if not name.startswith(("PSX_", "LD_", "SDL_"))}
        environment |= {"DISPLAY": display.name, "SDL_AUDIO_DRIVER": "dummy",
                        "ASAN_OPTIONS": "detect_leaks=0:verify_asan_link_order=0"} | variables
        self.display = display
        with open(self.log, "w") as log:
            self.process = subprocess.Popen([self.program, "--disc", disc, *words], cwd=self.program.parent, env=environment,
                                            stdout=log, stderr=subprocess.STDOUT)

    def hold(self, key):
        """Presses a key of the display's keyboard in the game's window and keeps it down."""
        xdotool = ["env", "DISPLAY=" + self.display.name, "xdotool"]

        def window():
            return subprocess.run([*xdotool, "search", "--name", "Pindle"], check=False, capture_output=True,
                                  text=True).stdout.split()
        subprocess.run([*xdotool, "windowfocus", "--sync", wait_until(window, "the window")[0], "keydown", key], check=True)

    def release(self, key):
        subprocess.run(["env", "DISPLAY=" + self.display.name, "xdotool", "keyup", key], check=True)

    def stop(self):
        self.process.terminate()
        assert self.process.wait(240) == 0, self.log
        text = self.log.read_text()
        assert "OpenGL error" not in text, self.log
        return text


def wait_until(wanted, what, seconds=240, pause=0.2):
    """Calls `wanted` until it answers something true, which is the result. A busy machine takes its time."""
    end = time.monotonic() + seconds
    while not (answer := wanted()):
        assert time.monotonic() < end, f"{what} never came"
        time.sleep(pause)
    return answer
