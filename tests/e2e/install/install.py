"""install.py LAUNCHER GAME_RIG SAMPLE INSTALL_SAMPLE BUILD APPIMAGE_RUNTIME OUT: on an empty home folder, the launcher finds the
sample's disc image, copies it and plays the copy after the original was deleted. Pictures of the install page stay in OUT."""
import contextlib
import fcntl
import os
import pathlib
import shutil
import signal
import subprocess
import sys
import time

from desktop import Desktop, Pad, differ, start_the_race
from game_window import wait_until

launcher, game_rig, sample, install_sample, build, runtime, out = map(pathlib.Path, sys.argv[1:])
home = out / "home"
data = home / ".local/share/pindle_dashmire"
downloads = home / "Downloads"
sources = pathlib.Path(__file__).parents[3]


def fail(text):
    sys.exit(f"install: {text}")


def run(desktop, *words, **variables):
    environment = {name: value for name, value in desktop.environment.items() if name not in ("XDG_DATA_HOME", "USER")}
    environment |= {"HOME": str(home), "SDL_AUDIODRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy"} | variables
    return desktop.start([launcher, "--offline", *words], env=environment, stdout=open(out / "log.txt", "a"),
                         stderr=subprocess.STDOUT)


def picture(desktop, name, *presses, view="install:0"):
    words = ["--press", ",".join(presses)] if presses else []
    process = run(desktop, "--view", view, "--screenshot", out / name, "--frames", str(9 + 6 * len(presses)), *words)
    if process.wait(240):
        fail(f"no picture {name}: {out / 'log.txt'}")


def put_image(**tracks):
    """The sample's disc in the folder of downloads, with further tracks: their type and size."""
    shutil.rmtree(downloads, ignore_errors=True)
    shutil.copytree(sample, downloads, ignore=lambda _, names: [name for name in names if not name.startswith("sample.")])
    with open(downloads / "sample.cue", "a") as sheet:
        for number, (name, (kind, size)) in enumerate(tracks.items(), 3):
            sheet.write(f'FILE "{name}" {kind}\n  TRACK {number} AUDIO\n    INDEX 01 00:00:00\n')
            with open(downloads / name, "wb") as track:
                track.truncate(size)


def show_the_page(desktop):
    wait = ["up"] * 8  # until the search is over
    put_image()
    picture(desktop, "1_found.bmp", *wait)
    put_image(long=("BINARY", 2352 * 200000))
    picture(desktop, "2_progress.bmp", *wait, "a")
    put_image(sound=("WAVE", 2352))
    picture(desktop, "3_failure.bmp", *wait, "a", "up", "up", "up")


def install(desktop, disc, region):
    status = run(desktop, "--test-install", "0", disc).wait(240)
    told = (data / "install-test.txt").read_text()
    if status or "is ready to play.\nstate 2\n" not in told:
        fail(f"not installed: {told}")
    if not (data / "games/pindle_dashmire" / region / "Pindle_Dashmire_Recompiled").exists():
        fail(f"no game program in {region}")


def question(desktop):
    """What an open question shows: its title and text."""
    width, left, top = 1280, 372, 290
    screen = desktop.server.grab()
    rows = [screen[3 * (y * width + left):3 * (y * width + left + 500)] for y in range(top, top + 60)]
    return b"".join(rows) if len({row[:12] for row in rows}) == 1 else b""


def close_while_it_is_copied(desktop):
    """Whatever question is open, the player is asked first. A lease on a track keeps whoever opens it waiting, as a slow drive would."""
    put_image(song=("BINARY", 2352 * 200))
    signal.signal(signal.SIGIO, signal.SIG_IGN)
    with open(downloads / "song", "r+b") as song:
        fcntl.fcntl(song, fcntl.F_SETLEASE, fcntl.F_WRLCK)
        launcher = run(desktop, "--test-install", "0", downloads / "sample.cue", "--view", "game:0:Saves and install")

        def delete_saves():
            """Also from where keys have led that the launcher has taken in part, as it does while it starts."""
            desktop.xdotool("key", "--delay", "50", *["Up"] * 6, *["Down"] * 3, "Return")
            time.sleep(1)  # the question fades in
            return question(desktop)
        first = wait_until(delete_saves, "the question about the saves")
        desktop.xdotool("key", "alt+F4")
        wait_until(lambda: question(desktop) not in (b"", first), "the question about the installation")
        desktop.picture("0_question.png")
    if launcher.wait(240) or "\nstate 2\n" not in (data / "install-test.txt").read_text():
        fail("the copy was thrown away")


def leave_a_drive_that_does_not_answer(desktop):
    """Whoever closes the window twice gets rid of the launcher, though its copy can't be stopped. The system ends a lease after
    45 seconds."""
    put_image(song=("BINARY", 2352 * 200))
    asked = []
    signal.signal(signal.SIGIO, lambda *_: asked.append(time.monotonic()))
    with open(downloads / "song", "r+b") as song:
        fcntl.fcntl(song, fcntl.F_SETLEASE, fcntl.F_WRLCK)
        launcher = run(desktop, "--test-install", "0", downloads / "sample.cue")
        wait_until(lambda: asked, "the copy's start")
        while launcher.poll() is None:
            desktop.xdotool("key", "alt+F4")
            time.sleep(1)
        if time.monotonic() > asked[0] + 44:
            fail("the closed launcher waits for the drive with the disc image")
        if launcher.returncode == 0:
            fail("a copy that was broken off counts as installed")


@contextlib.contextmanager
def drive():
    """The folder of downloads on a drive that can be stopped: an AppImage, whose second process serves its files."""
    image, parts, ready = out / "drive.AppImage", out / "drive", out / "ready"
    for name in ("bin/PindleDashmireRecompiled", "share/applications/drive.desktop", "share/art/steam/icon.png"):
        (parts / name).parent.mkdir(parents=True)
        (parts / name).touch(0o755)
    (parts / "bin/PindleDashmireRecompiled").write_text(f"#!/bin/sh\necho $APPDIR > '{ready}'\nexec sleep 1000\n")
    subprocess.run([sources / "packaging/pack.sh", runtime, image, parts / "bin", downloads, parts / "share"], check=True)
    user = subprocess.Popen([image])
    wait_until(lambda: ready.exists() and ready.read_text(), "the drive")
    server = int(subprocess.run(["pgrep", "-f", f"^{image}"], check=True, capture_output=True, text=True).stdout)
    try:
        yield pathlib.Path(ready.read_text().strip()) / downloads.name, server
    finally:
        os.kill(server, signal.SIGCONT)
        user.kill()
        user.wait()


def log_out_while_a_drive_does_not_answer(desktop):
    put_image(song=("BINARY", 2352 * 200000))
    with drive() as (folder, server):
        launcher = run(desktop, "--test-install", "0", folder / "sample.cue")
        copy = data / "games/pindle_dashmire/game.part/song.part"
        wait_until(lambda: copy.exists() and copy.stat().st_size, "the copy's start", pause=0.002)
        os.kill(server, signal.SIGSTOP)
        time.sleep(1)  # until all that was read ahead is copied
        desktop.server.server.kill()
        try:
            launcher.wait(60)
        except subprocess.TimeoutExpired:
            fail("the launcher outlives its desktop, for a drive that doesn't answer")


def games():
    """The processes of the installed game program."""
    program = data / "games/pindle_dashmire/usa"
    return [int(game) for game in subprocess.run(["pgrep", "-f", f"^{program}/"], capture_output=True, text=True).stdout.split()]


def play(desktop):
    """Also when the program is to be exchanged and that fails: the one that is there is played."""
    program = data / "games/pindle_dashmire/usa"
    (program / "files.txt").write_text("")
    (program / "game.toml.new/in the way").mkdir(parents=True)
    hands = Pad(out / "game.script")
    for name in (".gitignore", ".env"):  # that of somebody who keeps the home folder in a repository, too
        (home / name).write_text("PSX_OVERLAY_CAPTURES=elsewhere/captures.json")
    process = run(desktop, "--test-play", "0", LD_PRELOAD=str(game_rig), HOST_RIG_REFRESH="60", HOST_RIG_SCRIPT=str(hands.script))
    wait_until(games, "the game")
    start_the_race(desktop, hands, "4_race.png")
    if not run(desktop, "--test-install", "0", sample / "europe.cue").wait(240):
        fail("an installation that the running game forbids counts as one that was made")
    subprocess.run(["kill", *map(str, games())])  # one that compiles overlays may have ended
    if process.wait(240):
        fail(f"the launcher ended with {process.returncode}: {out / 'log.txt'}")
    told = (out / "log.txt").read_text()
    if "[xlate] loaded " not in told or f"capture store = {program}/" not in told or (home / "elsewhere").exists():
        fail(f"the game takes the home folder for its own: {out / 'log.txt'}")
    if data.stat().st_mode & 0o77:
        fail("other users can read the saves")
    if (program / "files.txt").read_text():
        fail("the game program was exchanged after all")


def follow_the_launcher(desktop):
    """An installed program of another version is exchanged at the start, or after a question if the player wants that; not a newer one."""
    files = data / "games/pindle_dashmire/eur/files.txt"
    current = files.read_text()
    files.write_text("")
    picture(desktop, "5_updating.bmp", view="hub:0")
    if files.read_text() != current:
        fail("the start leaves an old game program")
    newer = current.replace("version ", "version 9", 1)
    files.write_text(newer)
    picture(desktop, "5_newer.bmp", view="hub:0")
    if newer == current or files.read_text() != newer:
        fail("the start takes a newer game program away")
    (data / "pindle_dashmire.txt").write_text("auto_update = false\n")
    files.write_text("")
    picture(desktop, "6_question.bmp", "a", view="hub:0")
    if files.read_text():
        fail("the game program is exchanged without an answer")
    picture(desktop, "7_updated.bmp", "a", "a", view="hub:0")
    if files.read_text() != current:
        fail("Play leaves an old game program")


def stay_on_the_page(desktop):
    """Whoever has the installation page open while the game program is exchanged can go on there."""
    (data / "pindle_dashmire.txt").write_text("auto_update = true\n")
    files = data / "games/pindle_dashmire/eur/files.txt"
    for presses in 20, 100, 500:  # until search and exchange are over, on a busy machine, too
        pictures = []
        for name, content in ("8_page.bmp", files.read_text()), ("8_page_after_update.bmp", ""):
            files.write_text(content)
            picture(desktop, name, *["up"] * presses)
            pictures.append((out / name).read_bytes())
        if not differ(*pictures):
            return
    fail(f"the update of the game leads away from the installation page: {out / '8_page_after_update.bmp'}")


def remove(desktop):
    steps, view = ["down"] * 8 + ["a"], "game:0:Saves and install"
    picture(desktop, "9_remove.bmp", *steps, view=view)
    if not (data / "games/pindle_dashmire/game/disc.txt").exists():
        fail("the game is removed without an answer")
    picture(desktop, "9_removed.bmp", *steps, "left", "a", view=view)
    if (data / "games/pindle_dashmire/game").exists():
        fail("the game is still there")


def has_the_sample_ready(desktop):
    """What ./run does before it opens the launcher."""
    other = out / "other home"
    subprocess.run(["bash", "-c", 'source "$1"; install_sample "$2" "$3"', "bash", install_sample, build, other], check=True)
    run(desktop, "--test-download", "0", XDG_DATA_HOME=str(other)).wait(240)
    if "\nstate 2\n" not in (other / "pindle_dashmire/download-test.txt").read_text():
        fail("the sample is not ready to play")


shutil.rmtree(out, ignore_errors=True)
home.mkdir(parents=True)
with Desktop(out, 1280, 720) as desktop:
    show_the_page(desktop)
    close_while_it_is_copied(desktop)
    leave_a_drive_that_does_not_answer(desktop)
    put_image()
    install(desktop, downloads / "sample.cue", "usa")
    shutil.rmtree(downloads)
    play(desktop)
    install(desktop, sample / "europe.cue", "eur")
    follow_the_launcher(desktop)
    stay_on_the_page(desktop)
    remove(desktop)
    has_the_sample_ready(desktop)
with Desktop(out, 1280, 720) as desktop:
    log_out_while_a_drive_does_not_answer(desktop)
