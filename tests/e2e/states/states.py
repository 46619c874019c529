#!/usr/bin/env python3
"""Save states of the sample's race: a fresh process goes on exactly where the state was taken, and whatever happens to
a file, no save is lost and no game is harmed.

states.py SAMPLE_RUN DISC OTHER_BIOS FOLDER KILLS
"""
import concurrent.futures
import os
import pathlib
import random
import re
import shutil
import subprocess
import sys
import time

import state_file

runner, disc, other_bios, folder, kills = *sys.argv[1:4], pathlib.Path(sys.argv[4]), int(sys.argv[5])
SAVED, END = 1100, 2000
ENTRY = 0x80010000  # of the sample
shutil.rmtree(folder, ignore_errors=True)
folder.mkdir(parents=True)
script = folder / "pads.txt"
script.write_text("400 1 cross\n410 1\n500 1 cross\n")  # held before the race starts, whatever frame that is
held = folder / "held.txt"  # the loaded race is under way already
held.write_text("0 1 cross\n")


def command(name, *options, pads=script):
    return [runner, "--pads", pads, "--states", folder / "saves", "--out", folder / name, *map(str, options), disc]


def run(name, *options, pads=script):
    done = subprocess.run(command(name, *options, pads=pads), capture_output=True, text=True, timeout=600)
    assert done.returncode == 0, done.stdout[-2000:] + done.stderr[-2000:]
    return done.stdout


def race(text):
    return re.findall(r"step \d+ race \w+", text)


played = run("played", "--frames", END, "--save", f"{SAVED}:3")
assert "savestate: SAVED slot 3" in played, played
expected = race(played)
assert len(race(played[played.index("SAVED slot 3"):])) >= 5, played
slot = next((folder / "saves").glob("*/state_*_slot03.pst"))
*_, pixels = state_file.picture(slot.with_suffix(".thumb").read_bytes())
assert len(set(pixels)) > 50, "the slot's picture shows nothing"


def check_loaded(name, number, *options):
    """The guest's text comes out of its memory, so the lines from before the save are there again, too."""
    text = run(name, "--frames", END - SAVED, "--load", number, *options, pads=held)
    lines = race(text)
    assert "LOADED slot" in text and len(lines) >= len(expected) - 1 and lines == expected[:len(lines)], text


check_loaded("loaded", 3)
print(f"the {len(expected)} lines of the race are the same in a fresh process")

# The race goes back five seconds and comes the same way again. While its music plays there is a snapshot every four frames.
os.environ["PSX_REWIND_DEPTH"] = "100"
text = run("rewound", "--frames", END + 300, "--rewind", "1800:75")
lines = race(text)
assert (folder / "rewound/rewind_strip.png").exists() and "load_timing" in text, text
assert len(lines) > len(set(lines)) and set(expected) <= set(lines), f"{text}\nexpected {expected}"

# What older versions wrote, made from the file by a reader and writer of their own.
identity, sections = state_file.read(slot.read_bytes())
for version in 7, 8:
    older = slot.with_name(slot.name.replace("slot03", f"slot0{version}"))
    older.write_bytes(state_file.write(identity, sections, version))
    check_loaded(f"version{version}", version)

# An update has brought another BIOS: the race goes on with the one that it was saved with, and so it does when it is saved again.
check_loaded("updated", 3, "--bios", other_bios, "--save", "1:4")
check_loaded("updated_and_saved", 4, "--bios", other_bios)
text = run("updated_without_image", "--frames", 30, "--load", 7, "--bios", other_bios)
assert "reject — bios=" in text and "LOAD FAILED slot 7" in text, text

# The machine as it is when the game's first instruction is due: the whole race comes out of it.
started = folder / "started.pst"
run("started", "--frames", 300, "--boot-state", started)
nowhere, sections = state_file.read(started.read_bytes())
assert nowhere == (0, 0) and state_file.resume_pc(sections) == ENTRY, (nowhere, hex(state_file.resume_pc(sections)))
slot.with_name(slot.name.replace("slot03", "slot09")).write_bytes(state_file.write(identity, sections))
text = run("from_the_start", "--frames", END, "--load", 9)
assert "LOADED slot 9" in text and len(set(expected) & set(race(text))) >= 5, text

# The plug is pulled while the program saves over and over.
WORKERS = 8
saves = [option for frame in range(2, 4000) for option in ("--save", f"{frame}:5")]


def play_and_kill(player):
    own, chance, torn = folder / f"player{player}", random.Random(player), 0
    shutil.copytree(folder / "saves", own)
    target = next(own.glob("*/state_*_slot03.pst")).with_name(slot.name.replace("slot03", "slot05"))
    for _ in range(kills // WORKERS):
        game = subprocess.Popen(command(f"killed{player}", "--states", own, "--frames", 5000, "--load", 3, *saves, pads=held),
                                stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        for line in game.stdout:
            if "SAVED slot 5" in line:
                break
        time.sleep(chance.random() * 0.15)
        game.kill()
        game.communicate()
        left = list(target.parent.glob("*.tmp"))
        torn += len(left) > 0
        for file in left:
            file.unlink()
        state_file.read(target.read_bytes())
    text = run(f"after_kills{player}", "--states", own, "--frames", 200, "--load", 5, pads=held)
    assert "LOADED slot 5" in text, text
    return torn


with concurrent.futures.ThreadPoolExecutor(WORKERS) as pool:
    torn = sum(pool.map(play_and_kill, range(WORKERS)))
print(f"killed {kills // WORKERS * WORKERS} times, {torn} times in the middle of a file; every slot loads")
assert torn or kills < 100, "no kill came while a file was being written"
