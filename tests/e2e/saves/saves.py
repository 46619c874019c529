#!/usr/bin/env python3
"""Kills the machine again and again while the guest saves; every start must find the old or the new frames.

saves.py GUEST_RUN PROGRAM FOLDER KILLS
"""
import concurrent.futures
import os
import random
import re
import shutil
import signal
import subprocess
import sys

WORKERS = 8
TORN = 0x7FFFFFFF  # what the guest answers for a file of mixed frames


class Lost(Exception):
    pass


def start(run, program, folder, chance):
    """Lets the game save and pulls the plug at any moment. Returns what it found and what it knew to be saved."""
    with open(os.path.join(folder, "errors.txt"), "w+") as errors:
        game = subprocess.Popen([run, "--out", folder, "--cards", folder, "--frames", "100000", program],
                                stdout=subprocess.PIPE, stderr=errors, text=True)
        text = ""
        for line in game.stdout:
            text += line
            if line.startswith("saving"):
                break
        try:
            game.wait(chance.random() ** 2 * 1.2)
        except subprocess.TimeoutExpired:
            pass
        game.kill()
        text += game.communicate()[0]
        found = re.search(r"^found (\d+)\n", text, re.M)
        if not found or "failed" in text or game.returncode != -signal.SIGKILL:
            errors.seek(0)
            raise Lost(f"a start ended with {game.returncode}, said {text!r} and {errors.read()!r}")
    return int(found[1]), max([0] + [int(number) + 1 for number in re.findall(r"^saved (\d+)\n", text, re.M)])


def play_and_kill(run, program, folder, kills, seed):
    """One player with one card. Returns the generations found at the starts, and what went wrong."""
    shutil.rmtree(folder, ignore_errors=True)
    os.makedirs(folder)
    history, chance, told = [], random.Random(seed), 0
    try:
        for _ in range(kills + 1):
            found, saved = start(run, program, folder, chance)
            history.append(found)
            if len(history) == 1 and found:
                raise Lost("a new card was not empty")
            if found < told or found >= TORN:
                raise Lost(f"a save was lost: {told} was due")
            told = max(told, found, saved)
            if os.path.getsize(os.path.join(folder, "card1.mcd")) != 131072:
                raise Lost("the card has another size")
    except Lost as reason:
        return history, str(reason)
    return history, ""


def main(run, program, folder, kills):
    each = int(kills) // WORKERS
    with concurrent.futures.ThreadPoolExecutor(WORKERS) as pool:
        players = [pool.submit(play_and_kill, run, program, os.path.join(folder, f"player{n}"), each, n)
                   for n in range(WORKERS)]
        histories = [player.result() for player in players]
    for number, (history, lost) in enumerate(histories):
        print(f"player {number} found {' '.join(map(str, history))}")
    if any(lost for _, lost in histories):
        return "\n".join(f"player {number}: {lost}" for number, (_, lost) in enumerate(histories) if lost)
    starts = sum(len(history) for history, _ in histories)
    print(f"{starts} starts, {starts - WORKERS} of them after a kill; no save was lost")
    return 0 if max(max(history) for history, _ in histories) > 0 else "nothing was ever saved"


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:5]))
