"""described.py GAME_FOLDER SCRIPTED_GAME DISC OUT DESCRIPTION MODS HOST_RIG: the sample game with no other description than
the one that the recompiler writes from its disc. A wide display is filled by the race alone, a second gamepad plays, a longer
view draws more, and the disc of a mod is made once, while a window says so. Pictures stay in OUT."""
import concurrent.futures
import pathlib
import re
import shutil
import subprocess
import sys

from game_folder import copy_game_folder
from game_window import Display, wait_until
from scripted_game import Run, picture, prepare

out = prepare(sys.argv[1:5])
description, sample_mods, rig = map(pathlib.Path, sys.argv[5:])
bundled_mods = Run.source / "mods/bundled"
described = out / "described"  # the game folder, as the build makes it from a disc
copy_game_folder(Run.source, described, ("mods", "translations"))
shutil.copy(description, described)
Run.source = described

TITLE_SCREEN, RACE = 100, 730
DRIVE = [f"{TITLE_SCREEN} shot title.png", "104 forward 1", "250 1 cross", "260 1", "500 1 cross", "660 forward 0",
         f"{RACE} shot race.png"]
LEAVE = ["740 1 start", "744 1", "750 1 up", "754 1", "760 1 cross", "764 1"]  # by the menu of the pause
LEFT = range(762, 800)
SETTINGS = "[video]\nrenderer = 'software'\nwindow_width = 960\nantialiasing = false\n[controller]\np2_device = 'auto'\n"


def choose(name, *features, package=None):
    """A mods folder with what the player has chosen there."""
    folder = out / "choices" / name
    shutil.copytree(bundled_mods, folder / "bundled")
    shutil.copytree(sample_mods / "installed", folder / "installed")
    for manifest in folder.glob("installed/*/*/manifest.toml"):  # they are for the sample by its name
        manifest.write_text(manifest.read_text().replace('"PINDLE_SAMPLE"', '"*"'))
    text = "format_version = 2\n"
    for feature, values in features:
        text += f"[[feature]]\npackage_id = 'pindle.pc'\nid = '{feature}'\nenabled = true\nvalues = {{{values}}}\n"
    if package:
        text += f"[[package]]\nid = '{package}'\nenabled = true\n"
    (folder / "state.toml").write_text(text)
    return {"mods": folder}


WIDE = ("widescreen", "")


def play(name, script, folders, display, **variables):
    return Run(name, settings=SETTINGS, script=script, folders=folders, PSX_FAST_FORWARD_SPEED="max", **variables).play(display)


def bars(path):
    """How much of the picture's width is black at its sides."""
    width, height, rows = picture(path)
    rows = rows[height // 8:height * 7 // 8:4]
    lit = [x for x in range(width) if any(any(row[3 * x:3 * x + 3]) for row in rows)]
    return 1 - (lit[-1] - lit[0] + 1) / width if lit else 1


def middle(path):
    """Where the title screen has its heading."""
    width, height, rows = picture(path)
    return [row[width:2 * width] for row in rows[height // 9:height // 7]]


def check_wide(display):
    run = play("wide", [*DRIVE, *LEAVE, *(f"{frame} shot left{frame}.png" for frame in LEFT), "804 quit"],
               choose("wide", WIDE), display)
    assert bars(run.folder / "race.png") < 0.01, "the race doesn't fill the display"
    assert bars(run.folder / "title.png") > 0.2, "the title screen is stretched"
    heading = middle(run.folder / "title.png")
    after = [path for path in (run.folder / f"left{frame}.png" for frame in LEFT) if middle(path) == heading]
    print(f"{len(after)} pictures of the title after the race")
    assert len(after) > 5 and all(bars(path) > 0.2 for path in after), "the title stands between the race's margins"


def check_distance(display):
    script = [*DRIVE, *(f"{frame} seen seen{frame}.png" for frame in range(680, 840, 20)), "844 quit"]
    near = play("near", script, choose("near"), display)
    far = play("farther", script, choose("farther", ("draw-distance", "distance = 'farther'")), display)
    shown = [list(map(int, re.findall(r"(\d+) pieces shown", run.log))) for run in (near, far)]
    more = [b - a for a, b in zip(*shown)]
    print("more pieces with a longer view, until every 20th frame:", *more)
    assert more[-1] > more[0] >= 0, "a longer view draws no more"


def check_second_player(display):
    """The sample's screen for input shows what both ports send: Select and L1 lead there."""
    folder = out / "second_player.rig"
    folder.write_text("0 pads 2\n0 button 1 0 1\n")  # the second one's lowest button, for cross
    run = play("second player", ["150 1 select", "160 1 select l1", "170 1", "230 hands", "290 shot input.png", "294 quit"],
               choose("second player"), display, LD_PRELOAD=str(rig), HOST_RIG_SCRIPT=str(folder),
               ASAN_OPTIONS="detect_leaks=0:verify_asan_link_order=0")
    width, height, rows = picture(run.folder / "input.png")
    scale = height / 240

    def lit(port):
        x, y = 140 * scale, (50 + 34 + 94 * port) * scale
        area = [rows[int(y + down)][3 * int(x + across):][:3] for down in range(int(8 * scale)) for across in range(int(10 * scale))]
        return sum(max(pixel) - min(pixel) > 60 for pixel in area)
    assert lit(1) > 4 and not lit(0), f"the second gamepad presses nothing: {lit(0)}, {lit(1)}"


def check_disc_of_mod():
    """On a display of its own, so that one sees what a player sees."""
    slow, seen = out / "slow_decoder", out / "seen"
    slow.write_text(f'#!/bin/sh\nuntil [ -e "{seen}" ]; do sleep 0.1; done\nexec xdelta3 "$@"\n')
    slow.chmod(0o755)
    script = ["100 shot title.png", "104 quit"]
    with Display(1280, 960) as screen, concurrent.futures.ThreadPoolExecutor(1) as pool:
        made = pool.submit(play, "made disc", script, choose("made disc", package="sample.other-disc"), screen.name,
                           VANTREL_XDELTA3=str(slow))
        try:
            wait_until(lambda: sum(byte > 220 for byte in screen.grab(out / "making_the_disc.png")) > 5000,
                       "the window that says why the game doesn't start")
        finally:
            seen.touch()
        made = made.result()
        choice = choose("made before", WIDE, package="sample.other-disc")
        shutil.copytree(made.folder / "mods/cache", choice["mods"] / "cache")
        again = play("made before", script, choice, screen.name, VANTREL_XDELTA3="/bin/false")
    assert "building derived disc" in made.log and "mounting private mod cache" in again.log
    assert len(list((again.folder / "mods/cache").glob("*.bin"))) == 1


with Display(1280, 960) as display, concurrent.futures.ThreadPoolExecutor(4) as pool:
    checks = [pool.submit(check, display.name) for check in (check_wide, check_distance, check_second_player)]
    checks.append(pool.submit(check_disc_of_mod))
    for check in checks:
        check.result()
