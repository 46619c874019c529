"""plain_debian.py RUNTIME PACKAGE OUT SAMPLE: the AppImage on a Debian that has X11 and nothing else, nor a
way to mount anything: it installs the sample game from its disc and plays it, until what the game has loaded is compiled and
runs natively. Steam's libraries stand in the way. Before that it can't start, and says why. Its picture stays in OUT."""
import os
import pathlib
import re
import shutil
import subprocess
import sys

from appimage import make_for_newer_systems, pack
from desktop import Desktop
from game_window import wait_until

runtime, package, out, sample = map(pathlib.Path, sys.argv[1:])
debian, home = out / "debian", out / "home"
player = f"/home/player{os.getpid()}"  # another run may play beside this one
dpkg = pathlib.Path("/var/lib/dpkg")

# A view of the files in which only the player's folder can be written.
ENTER = """
cd "$0" && mount --bind . . && mount -o remount,bind,ro . && cd "$0" &&
mount --rbind /proc proc && mount --bind /tmp/.X11-unix tmp/.X11-unix &&
for device in null zero urandom; do mount --bind /dev/$device dev/$device || exit 9; done &&
mount --bind "$1" ".$2" && mount -t tmpfs -o size=9m tmpfs ".$2/full" && shift 2 && exec chroot . "$@"
"""


OWN_FILES = ["unshare", "--mount"] + ["--map-root-user"] * (os.geteuid() != 0)


def fail(text):
    sys.exit(f"plain_debian: {text}")


def with_dependencies(wanted):
    """The installed packages that these need, and those that every Debian has."""
    needs, essential = {}, []
    for entry in (dpkg / "status").read_text().split("\n\n"):
        fields = dict(re.findall(r"^([\w-]+): (.*)$", entry, re.M))
        if not fields.get("Status", "").endswith(" installed"):
            continue
        needs[fields["Package"]] = re.findall(r"(?:^|[,|]) *([\w.+-]+)", ",".join([fields.get("Depends", ""),
                                                                                  fields.get("Pre-Depends", "")]))
        if fields.get("Essential") == "yes":
            essential.append(fields["Package"])
    found, waiting = set(), essential + list(wanted)
    while waiting:
        name = waiting.pop()
        if name in needs and name not in found:
            found.add(name)
            waiting += needs[name]
    return found


def link(file):
    """One of the system's own files, without a copy of it."""
    target = debian / file.relative_to("/")
    target.parent.mkdir(parents=True, exist_ok=True)
    if file.is_symlink():
        target.symlink_to(file.readlink())
    elif file.is_file():
        try:
            os.link(file, target)
        except OSError:
            shutil.copy2(file, target)


def lay_out_debian():
    for folder in ("bin", "sbin", "lib", "lib64"):
        if pathlib.Path("/", folder).is_symlink():
            link(pathlib.Path("/", folder))
            (debian / "usr" / folder).mkdir(parents=True)
    for name in with_dependencies(["xvfb", "libxi6"]):
        for listing in [*dpkg.glob(f"info/{name}.list"), *dpkg.glob(f"info/{name}:*.list")]:
            for path in map(pathlib.Path, listing.read_text().splitlines()):
                if not path.is_relative_to("/usr/share/doc") and not (debian / path.relative_to("/")).is_symlink():
                    link(path)
    for folder in ("proc", "dev", "tmp/.X11-unix", player[1:]):
        (debian / folder).mkdir(parents=True, exist_ok=True)
    for device in ("null", "zero", "urandom"):
        (debian / "dev" / device).touch()


def run(desktop, *words, image="Race", **more):
    environment = {"HOME": player, "TMPDIR": f"{player}/tmp", "PATH": "/usr/sbin:/usr/bin:/bin", "DISPLAY": desktop.server.name,
                   "SDL_AUDIODRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy", "PSX_RUNTIME_PERF_DIAG": "1", "LD_LIBRARY_PATH": f"{player}/steam"} | more
    return desktop.start([*OWN_FILES, "/bin/sh", "-c", ENTER, debian, home, player, f"{player}/{image}.AppImage", *words],
                         env=environment, stdout=open(out / "log.txt", "a"), stderr=subprocess.STDOUT)


def games():
    found = subprocess.run(["pgrep", "-f", f"^{player}/.local"], capture_output=True, text=True).stdout.split()
    return [int(game) for game in found]


def is_colourful(desktop):
    """As the game's title and races are; the launcher is mostly black."""
    pixels = desktop.server.grab(out / "game.png")
    samples = [pixels[i:i + 3] for i in range(0, len(pixels), 300)]
    return sum(max(sample) - min(sample) > 50 for sample in samples) > len(samples) / 3


def explain_failures(desktop):
    """In a window, for who starts it by a click. Here only the oldest of the programs that show one is to be had."""
    tool = home / "tools/xmessage"
    tool.parent.mkdir()
    tool.write_text('#!/bin/sh\nprintf "%s\\n" "$@" > "$HOME/said"\n')
    tool.chmod(0o755)
    pack(runtime, home / "Newer.AppImage", make_for_newer_systems(package / "bin", out / "newer"), package)
    for image, folder, words in ("Race", "full", "No space left on device"), ("Newer", "tmp", "needs a newer system"):
        run(desktop, image=image, TMPDIR=f"{player}/{folder}", PATH=f"{player}/tools:/usr/sbin:/usr/bin:/bin").wait(240)
        said = (home / "said").read_text()
        if words not in said:
            fail(f"a failed start says {said}")
        (home / "said").unlink()


if subprocess.run([*OWN_FILES, "mount", "--bind", "/tmp", "/tmp"]).returncode:
    print("this machine lets nobody have a view of the files of their own")
    sys.exit(77)
shutil.rmtree(out, ignore_errors=True)
for folder in "tmp", "full", "steam":
    (home / folder).mkdir(parents=True)
for library in "SDL2-2.0.so.0", "SDL3.so.0", "chdr.so.0":
    (home / f"steam/lib{library}").write_text("of another system")
pack(runtime, home / "Race.AppImage", package / "bin", package)
shutil.copytree(sample, home / "disc")
lay_out_debian()
with Desktop(out, 1280, 720) as desktop:
    explain_failures(desktop)
    if run(desktop, "--test-install", "0", f"{player}/disc/sample.cue").wait(240):
        fail(f"the game can't be installed: {out / 'log.txt'}")
    launcher = run(desktop, "--test-play", "0")
    wait_until(games, "the game")
    wait_until(lambda: is_colourful(desktop) or not games(), "the game's picture")
    wait_until(lambda: re.search(r"overlay native=\+[1-9]", (out / "log.txt").read_text()) or not games(), "compiled overlays", 600)
    if not games():
        fail(f"the game ended: {out / 'log.txt'}")
    subprocess.run(["kill", *map(str, games())])  # one that compiles overlays may have ended
    if launcher.wait(240):
        fail(f"the launcher ended with {launcher.returncode}: {out / 'log.txt'}")
    wait_until(lambda: not os.listdir(home / "tmp"), "the end of what was unpacked")
shutil.rmtree(debian)
