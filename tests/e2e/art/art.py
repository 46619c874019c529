"""art.py LAUNCHER OUT: what the launcher asks a server for at its first start, at the next ones and a day later, and
that its pages look the same once the server is gone."""
import http.server
import json
import os
import pathlib
import shutil
import subprocess
import sys
import threading
import time

from desktop import Desktop
from game_window import wait_until

program, out = map(pathlib.Path, sys.argv[1:])
cache = out / "data/pindle_dashmire/cache"
PICTURES = {"/grid.png": "color=0xE08030:s=600x900", "/hero.jpeg": "testsrc2=s=1920x620", "/logo.png": "color=0x4060C0:s=640x200",
            "/card.png": "color=0x30A050:s=460x215", "/wide.jpg?size=full": "mandelbrot=s=1280x720"}
KEPT = {"/grid.png": "art/1/grid.png", "/hero.jpeg": "art/1/hero.jpg", "/logo.png": "art/1/logo.png",
        "/card.png": "projects/lantern_card.png", "/wide.jpg?size=full": "projects/lantern_hero.jpg",
        "/repos/somebody/lantern": "projects/lantern.json", "/repos/somebody/orchard": "projects/orchard.json"}
# Of each page, what is looked at, and the colours of its first parts: logo and tile, or the card.
CROPS = {"home": ["300:80:70:145", "100:100:80:550", "500:250:700:150"], "projects": ["190:80:640:180", "350:100:54:110", "100:60:1000:90"]}
COLORS = {"home": [(0x40, 0x60, 0xC0), (0xE0, 0x80, 0x30)], "projects": [(0x30, 0xA0, 0x50)]}
LOGIN_PAGE = b"<html>Please sign in to this network</html>"
answers, requests = {}, []


class Handler(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        requests.append(self.path)
        body = answers.get(self.path)
        self.send_response(200 if body else 404)
        self.end_headers()
        self.wfile.write(body or b"")

    def log_message(self, *_):
        pass


def project(name, **facts):
    return json.dumps({"full_name": f"somebody/{name}", "owner": {"description": "not this one"}, **facts}).encode()


def make_answers():
    for path, source in PICTURES.items():
        kind = "png" if path.endswith("png") else "mjpeg"
        answers[path] = subprocess.run(["ffmpeg", "-loglevel", "error", "-f", "lavfi", "-i", source, "-frames:v", "1", "-c:v", kind,
                                        "-f", "image2pipe", "-"], stdout=subprocess.PIPE, check=True).stdout
    answers["/repos/somebody/lantern"] = project("lantern", description="A quiet harbour,\nnow on PC: caf\u00e9 included.",
                                                 stargazers_count=1, pushed_at="2024-03-05T12:34:56Z")
    answers["/repos/somebody/orchard"] = project("orchard", description=None, stargazers_count=None, pushed_at="2021-13-01")


def start(expected):
    """As a player does it, until the server has been asked for all that is expected, and it is kept."""
    requests.clear()
    files = [cache / KEPT[path] for path in expected if answers[path] != LOGIN_PAGE]
    before = {file: file.stat().st_mtime_ns for file in files if file.exists()}
    launcher = desktop.start([program], env=environment)
    wait_until(lambda: set(expected) <= set(requests), f"requests for {expected}")
    wait_until(lambda: all(file.exists() and file.stat().st_mtime_ns != before.get(file) for file in files), "the files")
    time.sleep(1.5)  # in which nothing else is asked for
    launcher.terminate()
    assert launcher.wait(240) == 0, launcher.returncode
    assert sorted(requests) == sorted(expected), requests


def photograph(view, name, frames):
    """The page's picture after so many frames, without clock and focus ring."""
    picture = out / f"{name}_{view}.bmp"
    subprocess.run([program, "--view", view, "--frames", str(frames), "--screenshot", picture], env=environment, check=True, timeout=600)
    subprocess.run(["ffmpeg", "-loglevel", "error", "-y", "-i", picture, picture.with_suffix(".png")], check=True)
    picture.unlink()
    return [subprocess.run(["ffmpeg", "-loglevel", "error", "-i", picture.with_suffix(".png"), "-vf", f"crop={crop}", "-f", "rawvideo",
                            "-pix_fmt", "rgb24", "-"], stdout=subprocess.PIPE, check=True).stdout for crop in CROPS[view]]


def look(view, name, is_whole):
    """On a busy machine some of the page's own pictures are still being read after the first frames."""
    for frames in 200, 800, 3200:
        if is_whole(parts := photograph(view, name, frames)):
            return parts
    raise AssertionError(f"{name}_{view}.png isn't what it should be")


def has_its_pictures(view, parts):
    """The wide one behind everything is far brighter than the bare page."""
    return max(parts[-1][:3]) > 80 and all(abs(a - b) <= 4 for part, color in zip(parts, COLORS[view]) for a, b in zip(part, color))


def looks_like(now, before):
    """To the eye: the clock's digits move the letters in the font's texture, and their edges with them."""
    return all(sum(abs(a - b) > 40 for a, b in zip(*pair)) < 200 for pair in zip(now, before))


shutil.rmtree(out, ignore_errors=True)
out.mkdir(parents=True)
make_answers()
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
threading.Thread(target=server.serve_forever, daemon=True).start()
address = f"http://127.0.0.1:{server.server_port}"
with Desktop(out, 1280, 720) as desktop:
    environment = desktop.environment | {"HOME": str(out), "XDG_DATA_HOME": str(out / "data"), "SDL_AUDIODRIVER": "dummy",
                                         "ART_SERVER": address + "/", "PDM_RELEASE_SERVER": address}
    logo, answers["/logo.png"] = answers["/logo.png"], LOGIN_PAGE
    start(answers)
    answers["/logo.png"] = logo
    start(["/logo.png"])  # a login page is no picture
    requests.clear()
    before = {view: look(view, "1_first", lambda parts: has_its_pictures(view, parts)) for view in CROPS}
    assert not requests, requests
    yesterday = time.time() - 25 * 3600
    os.utime(cache / "projects/lantern.json", (yesterday, yesterday))
    start(["/repos/somebody/lantern"])
    os.utime(cache / "projects/lantern.json", (yesterday, yesterday))
    server.shutdown()
    server.server_close()
    for view, parts in before.items():
        look(view, "2_server_gone", lambda now: looks_like(now, parts))
print(*sorted(path.relative_to(cache) for path in cache.rglob("*.*")), sep="\n")
