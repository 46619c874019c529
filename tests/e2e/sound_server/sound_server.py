"""sound_server.py GAME_FOLDER SCRIPTED_GAME DISC OUT LAUNCHER_WIDGETS: SDL writes its sound into a pipe, which stands for a
sound server. As long as nobody reads, opening it or writing to it waits, as at a server that doesn't answer; when the reader
goes, the device is lost. Logs stay in OUT."""
import array
import os
import pathlib
import subprocess
import sys
import time

from desktop import Desktop
from game_window import wait_until
from scripted_game import Run, prepare

out = prepare(sys.argv[1:5])


class Server:
    def __init__(self, name):
        self.path = out / name
        os.mkfifo(self.path)

    def start(self):
        self.pipe = os.open(self.path, os.O_RDONLY | os.O_NONBLOCK)

    def stop(self):
        os.close(self.pipe)

    def hears(self, kind, level):
        try:
            sound = os.read(self.pipe, 1 << 16)
        except BlockingIOError:
            return False
        samples = array.array(kind, sound[:len(sound) // 4 * 4])
        return max(map(abs, samples), default=0) > level


def listen(what, server, kind, level):
    """While sound is made all the time, it comes to a server that starts late, and to one that starts again."""
    for when in "late", "again":
        begin = time.monotonic()
        server.start()
        wait_until(lambda: server.hears(kind, level), f"{what} at a server that starts {when}", pause=0.01)
        print(f"{what}: heard {time.monotonic() - begin:.1f} s after the server's start")
        if when == "late":
            server.stop()
            time.sleep(1)


def end(what, process, ask):
    """Nobody reads any more: the pipe is full soon."""
    time.sleep(3)
    begin = time.monotonic()

    def ends():
        ask()  # again, when a busy display has lost the keys
        try:
            return process.wait(5) is not None
        except subprocess.TimeoutExpired:
            return False
    wait_until(ends, f"the {what}'s end")
    print(f"{what}: ended with status {process.returncode} after {time.monotonic() - begin:.1f} s")
    if process.returncode:
        sys.exit(f"sound_server: the {what} doesn't end by itself while the sound server hangs")


def play_game():
    server = Server("game.pipe")
    run = Run("game", script=["100 1 select r1", "104 1", "120 shot tone.png"], SDL_AUDIO_DRIVER="disk",
              SDL_AUDIO_DISK_OUTPUT_FILE=str(server.path), settings="[video]\nrenderer = 'software'\n")
    with Desktop(out, 1280, 960) as desktop:
        process = run.launch(desktop.server.name, restore_signals=False)  # else a write without a reader would end it
        desktop.programs.append(process)
        wait_until((run.folder / "tone.png").exists, "the game's picture without a sound server")
        listen("game", server, "h", 5000)
        end("game", process, lambda: desktop.xdotool("key", "alt+F4"))


def start_launcher(server):
    return subprocess.Popen([sys.argv[5], "clicks"], stdin=subprocess.PIPE, restore_signals=False,
                            env=os.environ | {"SDL_AUDIODRIVER": "disk", "SDL_DISKAUDIOFILE": str(server.path)})


def kill_launcher():
    """Nobody goes on waiting for the server."""
    process = start_launcher(Server("killed.pipe"))
    children = pathlib.Path(f"/proc/{process.pid}/task")

    def find():
        return "".join(task.read_text() for task in children.glob("*/children")).split()
    [child] = wait_until(find, "the launcher's question whether sound can be played")
    process.kill()
    process.communicate()
    wait_until(lambda: not is_running(child), "the end of what a killed launcher had started")


def is_running(process):
    try:
        return pathlib.Path(f"/proc/{process}/stat").read_text().rsplit(")", 1)[1].split()[0] != "Z"
    except OSError:
        return False


def use_launcher():
    server = Server("launcher.pipe")
    process = start_launcher(server)
    listen("launcher", server, "f", 0.05)
    end("launcher", process, process.stdin.close)


play_game()
use_launcher()
kill_launcher()
