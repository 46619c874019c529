#!/usr/bin/env python3
"""Kills the machine again and again while the guest saves; every start must find the old or the new frames.

saves.py GUEST_RUN PROGRAM FOLDER KILLS
"""
import concurrent.futures
import os
import random
import re
import shutil
import subprocess
import sys

WORKERS = 8
TORN = 0x7FFFFFFF  # what the guest answers for a file of mixed frames


def play_and_kill(run, program, folder, kills, seed):
    """One player with one card, who pulls the plug at any moment. Returns the generations found at the starts."""
    shutil.rmtree(folder, ignore_errors=True)
    os.makedirs(folder)
    found, chance, told = [], random.Random(seed), 0
    for _ in range(kills + 1):
        game = subprocess.Popen([run, "--out", folder, "--cards", folder, "--frames", "100000", program],
                                stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        for line in game.stdout:
            if line.startswith("found"):
                found.append(int(line.split()[1]))
                if found[-1] < told:  # the game knew them to be saved
                    return found + [TORN]
            if line.startswith("saving"):
                break
        try:
            game.wait(chance.random() ** 2 * 1.2)
        except subprocess.TimeoutExpired:
            pass
        game.kill()
        rest = game.communicate()[0]
        if "failed" in rest:
            return found + [TORN]
        told = max([told] + [int(number) + 1 for number in re.findall(r"saved (\d+)\n", rest)])
        if os.path.getsize(os.path.join(folder, "card1.mcd")) != 131072:
            return found + [TORN]
    return found


def main(run, program, folder, kills):
    each = int(kills) // WORKERS
    with concurrent.futures.ThreadPoolExecutor(WORKERS) as pool:
        players = [pool.submit(play_and_kill, run, program, os.path.join(folder, f"player{n}"), each, n)
                   for n in range(WORKERS)]
        histories = [player.result() for player in players]
    starts = sum(len(history) for history in histories)
    for number, history in enumerate(histories):
        print(f"player {number} found {' '.join(map(str, history))}")
        if len(history) != each + 1 or history != sorted(history) or history[0] or history[-1] >= TORN:
            return "a save was lost"
    print(f"{starts} starts, {starts - WORKERS} of them after a kill; no save was lost")
    return 0 if max(max(history) for history in histories) > 0 else "nothing was ever saved"


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:5]))
