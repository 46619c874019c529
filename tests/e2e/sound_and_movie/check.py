#!/usr/bin/env python3
"""The sample game's sound and movie scenes: plays them, then listens and looks.

check.py GUEST_RUN DISC MUSIC FOLDER: the recording must hold the scale's notes in their order and the disc's music
sample for sample; a picture taken in the middle of the movie must be one of the frames that ffmpeg decodes, and the
sound up to there its sound.
"""
import array
import math
import os
import subprocess
import sys
import wave
from operator import mul

RATE = 44100
PITCHES = [0x400, 0x47D, 0x50A, 0x556, 0x5FE, 0x6BA, 0x78D, 0x800]
NOTES = [RATE / 14 * pitch / 4096 for pitch in PITCHES]  # a wave is 14 samples long
WINDOW = 2048
WIDTH, HEIGHT = 320, 240


def play(guest_run, disc, folder, frames):
    pads = os.path.join(os.path.dirname(os.path.abspath(__file__)), "pads.txt")
    return subprocess.run([guest_run, "--out", folder, "--pads", pads, "--frames", str(frames), disc], check=True,
                          capture_output=True, text=True).stdout


def left_channel(path):
    with wave.open(path) as file:
        return array.array("h", file.readframes(file.getnframes()))[::2]


def bare_left_channel(path):
    with open(path, "rb") as file:
        return array.array("h", file.read())[::2]


def strength(samples, frequency):
    """How much of a frequency is in the samples (Goertzel)."""
    turn = 2 * math.cos(2 * math.pi * frequency / RATE)
    before = now = 0.0
    for sample in samples:
        before, now = now, sample + turn * now - before
    return now * now + before * before - turn * now * before


def notes_heard(samples):
    """The strongest note of each window in which one stands out, without repetitions."""
    heard = []
    for start in range(0, len(samples) - WINDOW, WINDOW):
        window = samples[start:start + WINDOW]
        strengths = [strength(window, note) for note in NOTES]
        best = max(range(len(NOTES)), key=strengths.__getitem__)
        if strengths[best] > 1e12 and strengths[best] > 4 * sorted(strengths)[-2] and heard[-1:] != [best]:
            heard.append(best)
    return heard


def longest_match(recording, music):
    """Samples in a row that are the music at the volume that the scene sets."""
    scaled = array.array("h", (sample * 3 // 4 for sample in music[:4 * RATE]))
    places = {}
    for at in range(RATE, 2 * RATE):
        places.setdefault(scaled[at] >> 4, []).append(at)
    best = 0
    for start in range(0, len(recording) - RATE, RATE // 2):
        for at in places.get(recording[start] >> 4, []):
            length = 0
            while at + length < len(scaled) and abs(recording[start + length] - scaled[at + length]) <= 8:
                length += 1
            best = max(best, length)
    return best


def raw_pixels(arguments):
    return subprocess.run(["ffmpeg", "-v", "error", *arguments, "-pix_fmt", "rgb24", "-f", "rawvideo", "-"],
                          capture_output=True, check=False).stdout


def movie_sectors(disc, path):
    """The disc's sectors that begin with a movie's mark, in a file that ffmpeg takes for a movie."""
    with open(disc.replace(".cue", ".1.bin"), "rb") as track, open(path, "wb") as movie:
        while sector := track.read(2352):
            if sector[24:28] == b"\x60\x01\x01\x80" or sector[18] & 4:  # picture or sound
                movie.write(sector)
    return path


def nearest_frame(folder, movie):
    """The movie frame most like the picture on the screen, and the mean difference of its pixels."""
    shown = raw_pixels(["-i", os.path.join(folder, "display.png")])[::7]
    frames = raw_pixels(["-f", "psxstr", "-i", movie])
    size = 3 * WIDTH * HEIGHT
    best = (255.0, -1)
    for number in range(len(frames) // size):
        frame = frames[number * size:(number + 1) * size:7]
        best = min(best, (sum(abs(a - b) for a, b in zip(frame, shown)) / len(frame), number))
    return best


def likeness(recording, movie):
    """How well the end of the recording agrees with the movie's sound: 1 is all of it, at any volume."""
    sound = array.array("h", subprocess.run(
        ["ffmpeg", "-v", "error", "-f", "psxstr", "-i", movie, "-map", "a", "-ar", str(RATE), "-ac", "2", "-f", "s16le", "-"],
        capture_output=True, check=True).stdout)[::2]
    piece = recording[-RATE // 2:-RATE // 4:8]  # every eighth sample is enough to find the place
    best = 0
    for start in range(0, 4 * RATE, 2):
        other = sound[start:start + 8 * len(piece):8]
        if len(other) < len(piece) or sum(map(mul, piece[:40], other[:40])) <= 0:
            continue
        best = max(best, sum(map(mul, piece, other)) / math.sqrt(sum(map(mul, piece, piece)) * sum(map(mul, other, other)) + 1))
    return best


def main(guest_run, disc, music, folder):
    os.makedirs(folder, exist_ok=True)
    printed = play(guest_run, disc, folder, 1380)
    movie = movie_sectors(disc, os.path.join(folder, "movie.bin"))
    off, frame = nearest_frame(folder, movie)
    recording = left_channel(os.path.join(folder, "sound.wav"))
    like = likeness(recording, movie)
    print(f"the screen shows movie frame {frame}, {off:.1f} levels off in the mean; its sound agrees by {like:.3f}")
    heard = notes_heard(recording)
    match = longest_match(recording, bare_left_channel(music))
    print(f"notes heard: {heard}; {match / RATE:.1f} seconds of the disc's music")
    in_order = any(heard[at:at + len(NOTES)] == list(range(len(NOTES))) for at in range(len(heard)))
    good = "scene sound 000050d0" in printed and in_order and match > RATE and frame > 0 and off < 8 and like > 0.95
    return 0 if good else 1


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:5]))
