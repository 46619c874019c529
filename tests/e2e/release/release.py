"""release.py RUNTIME PACKAGE OUT LAUNCHERS TAG_PREFIX: an older AppImage meets a server that has a newer one. The first
download breaks off; at the next start it ends as the newer one, running, with saves and settings as they were, but not before
the file window for a disc image has failed and the player could read that. Its picture stays in OUT."""
import functools
import hashlib
import http.server
import json
import os
import pathlib
import shutil
import subprocess
import sys
import threading
import time

from appimage import launchers, pack
from desktop import Desktop
from game_window import wait_until

runtime, package, out, programs = map(pathlib.Path, sys.argv[1:5])
tag_prefix = sys.argv[5]
published, home, mounts = out / "published", out / "home", out / "mounts"
name = "PindleDashmireRecompiled-1.1.0-linux-x86_64.AppImage"
image = out / "apps/Pindle's Race.AppImage"
choosing = out / "choosing"  # is there while the file window is open
kept = {"saves/pindle_dashmire/card1.mcd": bytes(range(256)) * 512,
        "saves/pindle_dashmire/pindle_dashmire.toml": b'[game]\nvibration = "off"\n'}
settings = ["ui_sounds = off", "fullscreen = off", "return_note_seen = on"]


def fail(text):
    sys.exit(f"release: {text}")


class Server(http.server.ThreadingHTTPServer):
    """The release repository of one maker."""

    def __init__(self):
        super().__init__(("127.0.0.1", 0), functools.partial(Pages, directory=published))
        self.address = f"http://127.0.0.1:{self.server_address[1]}"
        self.lists, self.broken = 0, 0
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def releases(self):
        self.lists += 1
        files = [{"name": file.name, "size": file.stat().st_size, "browser_download_url": f"{self.address}/{file.name}"}
                 for file in published.iterdir()]
        return json.dumps([{"tag_name": tag_prefix + "1.1.0", "assets": files}]).encode()


class Pages(http.server.SimpleHTTPRequestHandler):
    def break_off(self):
        content = (published / name).read_bytes()
        self.send_response(200)
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        self.wfile.write(content[:len(content) // 2])
        self.server.broken += 1

    def do_GET(self):
        if self.path.endswith(".AppImage") and not self.server.broken:
            return self.break_off()
        if self.path.endswith(".AppImage"):
            wait_until(choosing.exists, "the file window")
        if not self.path.startswith("/repos/maker/game/releases?"):
            return super().do_GET()
        answer = self.server.releases()
        self.send_response(200)
        self.send_header("Content-Length", str(len(answer)))
        self.end_headers()
        self.wfile.write(answer)

    def log_message(self, *_):
        pass


def publish():
    pack(runtime, published / name, programs / "1.1.0/bin", package)
    (published / "SHA256SUMS.txt").write_bytes(subprocess.run(["sha256sum", name], cwd=published, check=True,
                                                              capture_output=True).stdout)


@functools.cache  # a process keeps its program
def digest(path):
    return hashlib.sha256(path.read_bytes()).digest()


def running(version):
    program = digest(programs / version / "bin/PindleDashmireRecompiled")
    return any(digest(file) == program for file in launchers(mounts))


def start(desktop, server):
    environment = desktop.environment | {
        "XDG_DATA_HOME": str(home), "TMPDIR": str(mounts), "SDL_AUDIODRIVER": "dummy", "no_proxy": "*",
        "APPIMAGE": "/of/another/program", "APPDIR": "/of/another", "PATH": f"{out}/tools:{os.environ['PATH']}"}
    return desktop.start([image, "--release-server", server.address, "--view", "install:0"], env=environment,
                         stdout=open(out / "log.txt", "w"), stderr=subprocess.STDOUT)


def press(desktop, key):
    window = desktop.find_window("Dudivaredu")
    desktop.xdotool("windowactivate", "--sync", window, "key", key)


def choose_a_disc(desktop):
    """The update is installed meanwhile, and waits."""
    def opens():
        press(desktop, "Return")
        return choosing.exists()
    wait_until(opens, "the file window")
    wait_until(lambda: image.read_bytes() == (published / name).read_bytes(), "the installed update")
    time.sleep(3)  # in which one that nothing keeps is long gone
    if running("1.1.0"):
        fail("the launcher restarts while a disc image is chosen")
    choosing.unlink()


shutil.rmtree(out, ignore_errors=True)
for path, content in kept.items():
    (home / "pindle_dashmire" / path).parent.mkdir(parents=True, exist_ok=True)
    (home / "pindle_dashmire" / path).write_bytes(content)
(home / "pindle_dashmire/pindle_dashmire.txt").write_text("\n".join(settings) + "\n")
mounts.mkdir()
(out / "tools").mkdir()
(out / "tools/zenity").write_text(f"#!/bin/sh\n: > '{choosing}'\nwhile [ -e '{choosing}' ]; do sleep 0.1; done\nexit 2\n")
(out / "tools/kdialog").write_text("#!/bin/sh\nexit 2\n")
for tool in (out / "tools").iterdir():
    tool.chmod(0o755)
pack(runtime, image, programs / "1.0.0/bin", package)
publish()
with Desktop(out, 1280, 720) as desktop:
    server = Server()
    older = start(desktop, server)
    wait_until(lambda: server.broken, "a download that breaks off")
    press(desktop, "alt+F4")
    if older.wait(240) or image.read_bytes() == (published / name).read_bytes():
        fail("half of a download counts")
    older = start(desktop, server)
    wait_until(lambda: running("1.0.0"), "the older launcher")
    choose_a_disc(desktop)
    told = time.monotonic()
    if older.wait(240):
        fail(f"the older launcher ended with {older.returncode}: {out / 'log.txt'}")
    if time.monotonic() < told + 4:
        fail("the restart takes away what the launcher says about the file window")
    wait_until(lambda: running("1.1.0"), "the newer launcher")
    wait_until(lambda: server.lists == 3, "the newer launcher's own look for releases")
    desktop.picture("newer.png")
    if digest(image) != digest(published / name) or image.stat().st_mode & 0o777 != 0o755:
        fail(f"{image} is not the published file")
    press(desktop, "alt+F4")
    wait_until(lambda: not launchers(mounts), "the newer launcher's end")
    wait_until(lambda: not os.listdir(mounts), "the end of what held its files")
for path, content in kept.items():
    if (home / "pindle_dashmire" / path).read_bytes() != content:
        fail(f"{path} has changed")
if not set(settings) <= set((home / "pindle_dashmire/pindle_dashmire.txt").read_text().splitlines()):
    fail("the launcher's settings have changed")
if os.listdir(image.parent) != [image.name]:
    fail(f"something is left beside {image}")
