"""steam.py LAUNCHER LAUNCHER_RIG OUT: the launcher is added to a made-up Steam with two accounts and other games while
"Steam" runs. First the launcher is closed half way: Steam comes back, and its files are as they were."""
import functools
import http.server
import os
import pathlib
import shutil
import subprocess
import sys
import threading
import zlib

from desktop import Desktop, Pad
from game_window import wait_until

sys.path.append("/usr/lib/python3/dist-packages")  # where Debian's python3-vdf lies
import vdf

if subprocess.run(["pgrep", "-x", "-u", str(os.getuid()), "steam"], stdout=subprocess.DEVNULL).returncode == 0:
    print("Steam itself runs here, and the launcher would wait for its end")
    sys.exit(77)
program, rig, out = map(pathlib.Path, sys.argv[1:])
home, tools, log = out / "home", out / "tools", out / "addresses.txt"
may_close = out / "may close"  # until it is there, "Steam" goes on
steam = home / ".steam/steam"
NAME = "Pindle Dashmire Dudivaredu"
PICTURES = {"cover": "p", "wide": "", "hero": "_hero", "logo": "_logo", "icon": "_icon"}
XDG_OPEN = f"""#!/bin/sh
echo "$1" >> '{log}'
[ "$1" != steam://exit ] || {{ while [ ! -e '{may_close}' ]; do sleep 0.1; done; kill "$(cat '{out}/steam.pid')"; }}
"""


def config(account):
    return steam / "userdata" / account / "config"


def files():
    return {path: path.read_bytes() for path in steam.rglob("*") if path.is_file()}


def make_steam():
    people = {}
    for account, latest in (("111", "0"), ("222", "1")):
        config(account).mkdir(parents=True)
        games = {str(i): {"appid": -1000 - i, "AppName": f"Game {i} of {account}", "Exe": f'"/games/{i}"', "tags": {"0": "a"}}
                 for i in range(3)}
        (config(account) / "shortcuts.vdf").write_bytes(vdf.binary_dumps({"shortcuts": games}))
        settings = {"UserLocalConfigStore": {"friends": {"name": 'the "best"'}, "apps": {"10": {"played": "5"}}}}
        (config(account) / "localconfig.vdf").write_text(vdf.dumps(settings, pretty=True))
        people[str(76561197960265728 + int(account))] = {"AccountName": account, "MostRecent": latest}
    (steam / "config").mkdir()
    (steam / "config/loginusers.vdf").write_text(vdf.dumps({"users": people}, pretty=True))
    tools.mkdir()
    shutil.copy(shutil.which("sleep"), tools / "steam")
    (tools / "xdg-open").write_text(XDG_OPEN)
    (tools / "xdg-open").chmod(0o755)


def serve_artwork():
    (out / "artwork").mkdir()
    for name in PICTURES:
        (out / f"artwork/{name}.png").write_bytes(b"\x89PNG\r\n\x1a\n" + name.encode())
    handler = functools.partial(http.server.SimpleHTTPRequestHandler, directory=out / "artwork")
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), handler)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return f"http://127.0.0.1:{server.server_port}/"


def addresses():
    return log.read_text().split() if log.exists() else []


def start_adding(desktop, artwork):
    """As a player does it by gamepad, until Steam has been asked to close."""
    for file in log, may_close:
        file.unlink(missing_ok=True)
    running = desktop.start([tools / "steam", "3000"])
    (out / "steam.pid").write_text(str(running.pid))
    pad = Pad(out / "pad.script")
    environment = desktop.environment | pad.environment(rig) | {
        "HOME": str(home), "XDG_DATA_HOME": str(home / "data"), "PATH": f"{tools}:{os.environ['PATH']}",
        "SDL_AUDIODRIVER": "dummy", "STEAM_ART": artwork}
    for name in ("APPIMAGE", "SteamGameId", "SteamAppId"):
        environment.pop(name, None)
    launcher = desktop.start([program, "--offline"], env=environment)
    desktop.find_window("Dudivaredu")
    desktop.wake(pad)
    pad.press("right", "a")
    desktop.wait_for_rest(pad)
    desktop.picture("1_question.png")
    pad.press("left", "a")
    wait_until(addresses, "Steam's being asked to close")
    return launcher, pad


def close_half_way(desktop, artwork):
    before = files()
    launcher, pad = start_adding(desktop, artwork)
    desktop.wait_for_rest(pad)
    desktop.picture("2_waiting.png")
    pad.press("right", "right", "right")
    pad.set("a", True, False)  # Exit
    wait_until(lambda: not desktop.xdotool("search", "--onlyvisible", "--name", "Dudivaredu"), "the launcher's leaving the screen")
    may_close.touch()
    assert launcher.wait(240) == 0, launcher.returncode
    wait_until(lambda: addresses() == ["steam://exit", "steam://open/games"], "Steam's return")
    assert files() == before, "closing the launcher has left something in Steam's files"


def add(desktop, artwork):
    before = files()
    launcher, pad = start_adding(desktop, artwork)
    desktop.wait_for_rest(pad)
    waiting = desktop.server.grab()
    may_close.touch()
    wait_until(lambda: len(addresses()) == 2, "Steam's return")
    desktop.wait_for_rest(pad, waiting)
    desktop.picture("3_added.png")
    pad.press("a")  # the tile now opens the library
    wait_until(lambda: addresses() == ["steam://exit", "steam://open/games", "steam://open/games"], "the library")
    pad.press("right", "right", "right", "a")
    assert launcher.wait(240) == 0, launcher.returncode
    judge(before, files())


def judge(before, after):
    folder = config("222")
    shortcuts, settings = folder / "shortcuts.vdf", folder / "localconfig.vdf"
    games = vdf.binary_loads(after[shortcuts])["shortcuts"]
    entry = games.pop("3")
    assert {"shortcuts": games} == vdf.binary_loads(before[shortcuts]), "other games have changed"
    exe = f'"{program.resolve()}"'
    number = zlib.crc32((exe + NAME).encode()) | 1 << 31
    assert entry["appid"] & 0xFFFFFFFF == number, entry
    assert (entry["appname"], entry["exe"], entry["StartDir"]) == (NAME, exe, f'"{program.resolve().parent}"'), entry
    assert entry["icon"] == str(folder / f"grid/{number}_icon.png"), entry
    for name, suffix in PICTURES.items():
        assert after[folder / f"grid/{number}{suffix}.png"].endswith(name.encode()), name
    expected = vdf.loads(before[settings].decode())
    expected["UserLocalConfigStore"]["apps"][str(number)] = {"UseSteamControllerConfig": "0"}
    assert vdf.loads(after[settings].decode()) == expected, after[settings].decode()
    changed = {path for path, content in before.items() if after[path] != content}
    assert changed == {shortcuts, settings}, changed
    print(vdf.dumps({"shortcuts": {"3": entry}}, pretty=True))


shutil.rmtree(out, ignore_errors=True)
out.mkdir(parents=True)
make_steam()
with Desktop(out, 1280, 720) as desktop:
    address = serve_artwork()
    close_half_way(desktop, address)
    add(desktop, address)
