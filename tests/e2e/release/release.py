"""release.py RUNTIME PACKAGE OUT LAUNCHERS TAG_PREFIX: an older AppImage, on a desktop without curl and started by a Steam with
libraries of its own, meets a server with releases. The first needs a newer system: the launcher stays, and doesn't fetch it
again. Of the next one the first download breaks off; at the next start it ends as that one, running, with saves and settings as
they were, but not before the file window for a disc image has failed and the player could read that. Pictures stay in OUT."""
import contextlib
import functools
import hashlib
import http.server
import json
import os
import pathlib
import shutil
import ssl
import subprocess
import sys
import threading
import time

from appimage import launchers, make_for_newer_systems, pack
from desktop import Desktop
from game_window import wait_until

runtime, package, out, programs = map(pathlib.Path, sys.argv[1:5])
tag_prefix = sys.argv[5]
published, home, mounts = out / "published", out / "home", out / "mounts"
certificate, steam = out / "host.pem", out / "steam"
name = "PindleDashmireRecompiled-{}-linux-x86_64.AppImage"
image = out / "apps/Pindle's Race.AppImage"
choosing = out / "choosing"  # is there while the file window is open
kept = {"saves/pindle_dashmire/card1.mcd": bytes(range(256)) * 512,
        "saves/pindle_dashmire/pindle_dashmire.toml": b'[game]\nvibration = "off"\n'}
launcher_settings = home / "pindle_dashmire/pindle_dashmire.txt"
settings = ["ui_sounds = off", "fullscreen = off", "return_note_seen = on"]


def fail(text):
    sys.exit(f"release: {text}")


class Server(http.server.ThreadingHTTPServer):
    """The release repository of one maker."""

    def __init__(self):
        super().__init__(("127.0.0.1", 0), functools.partial(Pages, directory=published))
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate, out / "key.pem")
        self.socket = context.wrap_socket(self.socket, server_side=True, do_handshake_on_connect=False)
        self.address = f"https://127.0.0.1:{self.server_address[1]}"
        self.lists, self.fetched = 0, []
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def releases(self):
        self.lists += 1
        files = [{"name": file.name, "size": file.stat().st_size, "browser_download_url": f"{self.address}/{file.name}"}
                 for file in published.iterdir()]
        version = next(file["name"] for file in files if file["name"].endswith(".AppImage")).split("-")[1]
        return json.dumps([{"tag_name": tag_prefix + version, "assets": files}]).encode()


class Pages(http.server.SimpleHTTPRequestHandler):
    def break_off(self):
        content = (published / self.path[1:]).read_bytes()
        self.send_response(200)
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        self.wfile.write(content[:len(content) // 2])

    def do_GET(self):
        if self.path.endswith(".AppImage"):
            self.server.fetched.append(self.path[1:])
            if self.server.fetched.count(name.format("1.1.0")) == 1:
                return self.break_off()
        if self.path.endswith(name.format("1.1.0")):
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


def publish(version, program_folder):
    shutil.rmtree(published, ignore_errors=True)
    file = name.format(version)
    pack(runtime, published / file, program_folder, package)
    (published / "SHA256SUMS.txt").write_bytes(subprocess.run(["sha256sum", file], cwd=published, check=True,
                                                              capture_output=True).stdout)
    return published / file


@functools.cache  # a process keeps its program
def digest(path):
    return hashlib.sha256(path.read_bytes()).digest()


def running(version):
    program = digest(programs / version / "bin/PindleDashmireRecompiled")
    for file in launchers(mounts):
        with contextlib.suppress(OSError):  # it has just ended, as its curl soon does
            if digest(file) == program:
                return True
    return False


def start(desktop, server, view="install:0"):
    environment = desktop.environment | {
        "XDG_DATA_HOME": str(home), "TMPDIR": str(mounts), "SDL_AUDIODRIVER": "dummy", "no_proxy": "*",
        "APPIMAGE": "/of/another/program", "APPDIR": "/of/another", "PATH": str(out / "tools"),
        "CURL_CA_BUNDLE": str(certificate), "LD_LIBRARY_PATH": str(steam)}
    return desktop.start([image, "--release-server", server.address, "--view", view], env=environment,
                         stdout=open(out / "log.txt", "w"), stderr=subprocess.STDOUT)


def press(desktop, key):
    window = desktop.find_window("Dudivaredu")
    desktop.xdotool("windowactivate", "--sync", window, "key", key)


def close(desktop, launcher):
    press(desktop, "alt+F4")
    if launcher.wait(240):
        fail(f"the launcher ended with {launcher.returncode}: {out / 'log.txt'}")


def stay(desktop, server):
    """With the version that is there, whose page tells why. At the next start nothing is fetched for that."""
    older = image.read_bytes()
    for lists in 1, 2:
        launcher = start(desktop, server, "settings")
        wait_until(lambda: server.lists == lists, "a look for releases")
        wait_until(lambda: "needs_newer_system = 1.0.5 on " in launcher_settings.read_text(), "the note of what can't start here")
        wait_until(lambda: running("1.0.0"), "the older launcher")
        time.sleep(3 * (lists - 1))  # in which a second download would begin
        press(desktop, "e")  # the section about updates
        time.sleep(1)
        desktop.picture("stays.png")
        close(desktop, launcher)
    if server.fetched != [name.format("1.0.5")] or image.read_bytes() != older or os.listdir(image.parent) != [image.name]:
        fail(f"a release for newer systems doesn't leave the launcher as it was: {server.fetched}")


def choose_a_disc(desktop):
    """The update is installed meanwhile, and waits."""
    def opens():
        press(desktop, "Return")
        return choosing.exists()
    wait_until(opens, "the file window")
    wait_until(lambda: image.read_bytes() == newer.read_bytes(), "the installed update")
    time.sleep(3)  # in which one that nothing keeps is long gone
    if running("1.1.0"):
        fail("the launcher restarts while a disc image is chosen")
    choosing.unlink()


shutil.rmtree(out, ignore_errors=True)
for path, content in kept.items():
    (home / "pindle_dashmire" / path).parent.mkdir(parents=True, exist_ok=True)
    (home / "pindle_dashmire" / path).write_bytes(content)
launcher_settings.write_text("\n".join(settings) + "\n")
mounts.mkdir()
(out / "tools").mkdir()
for tool in "sh", "sleep", "fusermount3":
    if found := shutil.which(tool):
        (out / "tools" / tool).symlink_to(found)
for tool, script in ("zenity", f": > '{choosing}'\nwhile [ -e '{choosing}' ]; do sleep 0.1; done\nexit 2"), ("kdialog", "exit 2"):
    (out / "tools" / tool).write_text(f"#!/bin/sh\n{script}\n")
    (out / "tools" / tool).chmod(0o755)
steam.mkdir()
for library in "SDL2-2.0.so.0", "chdr.so.0", "fmt.so.9", "fmt.so.10", "curl.so.4":
    (steam / f"lib{library}").write_text("of another system")
subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=127.0.0.1", "-addext",
                "subjectAltName=IP:127.0.0.1", "-keyout", out / "key.pem", "-out", certificate], check=True, capture_output=True)
pack(runtime, image, programs / "1.0.0/bin", package)
publish("1.0.5", make_for_newer_systems(programs / "1.1.0/bin", out / "newer"))
with Desktop(out, 1280, 720) as desktop:
    server = Server()
    stay(desktop, server)
    newer = publish("1.1.0", programs / "1.1.0/bin")
    older = start(desktop, server)
    wait_until(lambda: name.format("1.1.0") in server.fetched, "a download that breaks off")
    close(desktop, older)
    if image.read_bytes() == newer.read_bytes():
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
    wait_until(lambda: server.lists == 5, "the newer launcher's own look for releases")
    desktop.picture("newer.png")
    if digest(image) != digest(newer) or image.stat().st_mode & 0o777 != 0o755:
        fail(f"{image} is not the published file")
    press(desktop, "alt+F4")
    wait_until(lambda: not launchers(mounts), "the newer launcher's end")
    wait_until(lambda: not os.listdir(mounts), "the end of what held its files")
for path, content in kept.items():
    if (home / "pindle_dashmire" / path).read_bytes() != content:
        fail(f"{path} has changed")
if not set(settings) <= set(launcher_settings.read_text().splitlines()):
    fail("the launcher's settings have changed")
if os.listdir(image.parent) != [image.name]:
    fail(f"something is left beside {image}")
