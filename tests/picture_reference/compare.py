#!/usr/bin/env python3
"""Random GP0 packets through the GPU and through the reference; every pixel of VRAM must agree.

compare.py GPU_PACKETS FOLDER SEED COUNT [opengl]: GPU_PACKETS is the program that feeds a packet file to the GPU.
With opengl it draws with OpenGL, and the tolerant reference judges.
"""
import os
import random
import struct
import subprocess
import sys

import reference
import tolerant

AREA = 96  # primitives stay around this many pixels wide, so that the slow reference keeps up


class Packets:
    """Packets over a VRAM that begins as noise: textures, palettes and mask bits come from there."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.words = [(1, 0), (0, 0xA0000000), (0, 0), (0, 0)]
        self.words += [(0, self.random.getrandbits(32) & self.random.choice((-1, 0x7FFF7FFF, 0xFF)) & 0xFFFFFFFF)
                       for _ in range(1024 * 512 // 2)]
        self.corner(0xE3, 0, 0)
        self.corner(0xE4, 1023, 511)

    def gp0(self, command, *words):
        self.words += [(0, command)] + [(0, word & 0xFFFFFFFF) for word in words]

    def corner(self, command, x, y):
        self.gp0(command << 24 | y << 10 | x)

    def bits(self, count):
        return self.random.getrandbits(count)

    def place(self, near=(0, 0)):
        spread = self.random.choice((3, 16, AREA))
        x, y = (at + self.random.randint(-spread, spread) for at in near)
        return (y & 0x7FF) << 16 | x & 0x7FF

    def centre(self):
        # Now and then a primitive that the size limits or the area's edges decide.
        return self.random.randint(-20, 1040), self.random.randint(-20, 530)

    def polygon(self):
        command, centre = 0x20 | self.bits(5), self.centre()
        corners = 4 if command & 8 else 3
        words = []
        upright = self.random.random() < 0.3 and corners == 4
        if upright:
            a, b = self.place(centre), self.place(centre)
            places = [a, a & ~0xFFFF | b & 0xFFFF, b & ~0xFFFF | a & 0xFFFF, b]
            u, v, w, h = (self.bits(8) for _ in range(4))
            texels = [u | v << 8, w | v << 8, u | h << 8, w | h << 8]
        else:
            places = [self.place(centre) for _ in range(corners)]
            texels = [self.bits(16) for _ in range(corners)]
        for index in range(corners):
            if command & 0x10 or index == 0:
                words.append(self.bits(24) | (command << 24 if index == 0 else 0))
            words.append(places[index])
            if command & 4:
                words.append(texels[index] | (self.bits(15) if index == 0 else self.bits(9)) << 16)
        self.gp0(*words)

    def line(self):
        command, centre = 0x40 | self.bits(5), self.centre()
        words = [command << 24 | self.bits(24), self.place(centre)]
        for _ in range(self.random.randint(1, 5) if command & 8 else 1):
            if command & 0x10:
                words.append(self.bits(24))
            words.append(self.place(centre))
        if command & 8:
            words.append(0x55555555)
        self.gp0(*words)

    def rectangle(self):
        command = 0x60 | self.bits(5)
        words = [command << 24 | self.bits(24), self.place(self.centre())]
        if command & 4:
            words.append(self.bits(31))
        if command & 0x18 == 0:
            words.append(self.bits(6) << 16 | self.bits(7))
        self.gp0(*words)

    def transfer(self):
        size = self.random.randint(1, 40) << 16 | self.random.randint(1, 70)
        kind = self.random.randrange(3)
        if kind == 0:
            self.gp0(0x02000000 | self.bits(24), self.bits(32), size)
        elif kind == 1:
            self.gp0(0x80000000, self.bits(32), self.bits(32), size)
        else:
            pixels = (size >> 16) * (size & 0xFFFF)
            self.gp0(0xA0000000, self.bits(32), size, *(self.bits(32) for _ in range((pixels + 1) // 2)))

    def environment(self):
        kind = self.random.randrange(6)
        if kind == 0:
            self.gp0(0xE1000000 | self.bits(14))
        elif kind == 1:
            self.gp0(0xE2000000 | self.bits(20) * self.random.randrange(2))
        elif kind == 2:
            x, y = self.random.randint(0, 900), self.random.randint(0, 400)
            self.corner(0xE3, x, y)
            self.corner(0xE4, x + self.random.randint(0, 123), y + self.random.randint(0, 111))
        elif kind == 3:
            self.corner(0xE3, 0, 0)
            self.corner(0xE4, 1023, 511)
        elif kind == 4:
            x, y = self.random.randint(-50, 50), self.random.randint(-50, 50)
            self.gp0(0xE5000000 | (y & 0x7FF) << 11 | x & 0x7FF)
        else:
            self.gp0(0xE6000000 | self.bits(2) * (self.bits(2) == 0))

    def add(self):
        kinds = (self.polygon, self.polygon, self.polygon, self.line, self.rectangle, self.transfer, self.environment)
        self.random.choice(kinds)()


def compare_opengl(gpu_packets, source, drawn, words, seed):
    subprocess.run([gpu_packets, "--opengl", source, drawn], check=True)
    with open(drawn, "rb") as vram:
        counts, wrong = tolerant.judge(words, struct.unpack("<524288H", vram.read()))
    for x, y, got, wanted in wrong[:10]:
        print(f"({x}, {y}): drawn {got:04X}, reference {wanted:04X}")
    print(f"seed {seed}: {counts[0]} exact pixels, {counts[1]} within one step, {counts[2]} not judged; {len(wrong)} wrong")
    return 1 if wrong or counts[0] + counts[1] < 3 * counts[2] else 0


def main(gpu_packets, folder, seed, count, renderer=""):
    packets = Packets(int(seed))
    for _ in range(int(count)):
        packets.add()
    os.makedirs(folder, exist_ok=True)
    names = (f"packets{renderer}", f"vram{renderer}", "reference")
    source, drawn, expected = (os.path.join(folder, f"{name}_{seed}.bin") for name in names)
    with open(source, "wb") as out:
        out.write(b"".join(struct.pack("<II", *word) for word in packets.words))
    if renderer:
        return compare_opengl(gpu_packets, source, drawn, packets.words, seed)
    subprocess.run([gpu_packets, source, drawn], check=True)
    reference.main(source, expected)
    with open(drawn, "rb") as a, open(expected, "rb") as b:
        pixels = zip(struct.iter_unpack("<H", a.read()), struct.iter_unpack("<H", b.read()))
        wrong = [(at % 1024, at // 1024, x[0], y[0]) for at, (x, y) in enumerate(pixels) if x != y]
    for x, y, got, wanted in wrong[:10]:
        print(f"({x}, {y}): drawn {got:04X}, reference {wanted:04X}")
    print(f"seed {seed}: {count} packets, {len(wrong)} wrong pixels")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:6]))
