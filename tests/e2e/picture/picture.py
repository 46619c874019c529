#!/usr/bin/env python3
"""One test card with everything the GPU can draw, in four display modes.

picture.py GPU_PACKETS FOLDER: draws the card through the GPU at 1x, at four times the resolution and native-wide,
leaves the pictures in FOLDER, and compares VRAM with the reference pixel by pixel.
"""
import colorsys
import math
import os
import struct
import subprocess
import sys

import reference

SHADED, QUAD, TEXTURED, BLENDED, RAW = 0x10, 0x08, 0x04, 0x02, 0x01
GREY = 0x808080  # leaves texels as they are
RED, GREEN, BLUE, YELLOW, WHITE, BLACK = 0x2020E0, 0x20C040, 0xE06020, 0x20D0F0, 0xF0F0F0, 0x000000
MARGIN = 54


class Packets:
    def __init__(self):
        self.words = []

    def gp0(self, *words):
        self.words += [(0, word & 0xFFFFFFFF) for word in words]

    def gp1(self, *words):
        self.words += [(1, word) for word in words]

    @staticmethod
    def at(x, y):
        return (y & 0xFFFF) << 16 | x & 0xFFFF

    def polygon(self, flags, points, colours, texels=None, clut=0, page=0):
        """Colours: one, or one for each corner when SHADED. Texels: (u, v) for each corner."""
        words = []
        for index, (x, y) in enumerate(points):
            if index == 0 or flags & SHADED:
                words.append(colours[index])
            words.append(self.at(x, y))
            if texels:
                u, v = texels[index]
                words.append(u | v << 8 | (clut, page, 0, 0)[index] << 16)
        words[0] |= (0x20 | flags) << 24
        self.gp0(*words)

    def box(self, flags, x, y, w, h, colours, texels=None, clut=0, page=0):
        points = [(x, y), (x + w, y), (x, y + h), (x + w, y + h)]
        self.polygon(flags | QUAD, points, colours, texels, clut, page)

    def rectangle(self, x, y, w, h, colour, flags=0):
        self.gp0((0x60 | flags) << 24 | colour, self.at(x, y), self.at(w, h))

    def sprite(self, x, y, w, h, clut, page, u=0, v=0, flags=0, colour=GREY):
        self.gp0(0xE1000000 | page)
        self.gp0((0x64 | flags) << 24 | colour, self.at(x, y), u | v << 8 | clut << 16, self.at(w, h))

    def upload(self, x, y, w, h, pixels):
        pixels = list(pixels) + [0]
        self.gp0(0xA0000000, self.at(x, y), self.at(w, h))
        self.gp0(*(pixels[i] | pixels[i + 1] << 16 for i in range(0, w * h, 2)))

    def copy(self, x, y, to_x, to_y, w, h):
        self.gp0(0x80000000, self.at(x, y), self.at(to_x, to_y), self.at(w, h))

    def read_back(self, x, y, to_x, to_y, w, h):
        """Out through GPUREAD and in again; for the reference it is a copy."""
        self.words.append(("read back", (x, y, to_x, to_y, w, h)))

    def files(self):
        """The same packets for the GPU and for the reference."""
        gpu, judge = Packets(), Packets()
        for port, word in self.words:
            if port != "read back":
                gpu.words.append((port, word))
                judge.words.append((port, word))
                continue
            x, y, to_x, to_y, w, h = word
            gpu.gp0(0xC0000000, self.at(x, y), self.at(w, h))
            gpu.gp0(0xA0000000, self.at(to_x, to_y), self.at(w, h))
            gpu.words.append((2, (w * h + 1) // 2))
            judge.copy(*word)
        return (b"".join(struct.pack("<II", *pair) for pair in packets.words) for packets in (gpu, judge))


def rgb15(r, g, b, blended=False):
    return int(r * 31) | int(g * 31) << 5 | int(b * 31) << 10 | blended << 15


# Textures: a disc of rings in 4 bits, a swirl in 8 bits, and a colour wheel in 15 bits; all 64 x 64.
RINGS, SWIRL, WHEEL = 10, 11 | 1 << 7, 12 | 2 << 7
RINGS_CLUT, SWIRL_CLUT = 256 << 6 | 40, 257 << 6 | 40


def polar(x, y):
    dx, dy = x - 31.5, y - 31.5
    return math.hypot(dx, dy), math.atan2(dy, dx) / (2 * math.pi) % 1


def load_textures(card):
    def words(texel, bits):
        count = 16 // bits
        for y in range(64):
            for x in range(0, 64, count):
                yield sum(texel(x + i, y) << bits * i for i in range(count))

    def ring(x, y):
        radius, _ = polar(x, y)
        return 0 if radius > 31 else 1 + int(radius / 2) % 15

    def swirl(x, y):
        radius, angle = polar(x, y)
        return int((angle + radius / 40) % 1 * 256)

    def wheel(x, y):
        radius, angle = polar(x, y)
        if radius > 31:
            return 0
        return rgb15(*colorsys.hsv_to_rgb(angle, radius / 31, 1), blended=x > 31)

    card.upload(640, 0, 16, 64, words(ring, 4))
    card.upload(704, 0, 32, 64, words(swirl, 8))
    card.upload(768, 0, 64, 64, words(wheel, 16))
    # The even rings blend.
    card.upload(640, 256, 16, 1, [0] + [rgb15(i / 15, 0.6, 1 - i / 15, i % 2 == 0) for i in range(1, 16)])
    card.upload(640, 257, 256, 1, [rgb15(*colorsys.hsv_to_rgb(i / 256, 0.7, 1)) for i in range(256)])


def draw_polygons(card, y):
    triangle = [(2, y + 40), (20, y), (38, y + 34)]
    uv = [(0, 63), (32, 0), (63, 50)]
    corners, square = [RED, GREEN, BLUE, YELLOW], [(0, 0), (63, 0), (0, 63), (63, 63)]

    def moved(points, cell):
        return [(px + 40 * cell, py) for px, py in points]

    slanted = [(4, y + 4), (36, y), (2, y + 36), (38, y + 40)]
    card.polygon(0, moved(triangle, 0), [YELLOW])
    card.polygon(QUAD, moved(slanted, 1), [GREEN])
    card.polygon(SHADED, moved(triangle, 2), corners)
    card.polygon(SHADED | QUAD, moved(slanted, 3), corners)
    card.polygon(TEXTURED, moved(triangle, 4), [GREY], uv, SWIRL_CLUT, SWIRL)
    card.polygon(TEXTURED | QUAD, moved(slanted, 5), [GREY], square, RINGS_CLUT, RINGS)
    card.polygon(TEXTURED | SHADED, moved(triangle, 6), corners, uv, 0, WHEEL)
    card.polygon(TEXTURED | SHADED | QUAD, moved(slanted, 7), corners, square, SWIRL_CLUT, SWIRL)


def draw_lines_and_rectangles(card, y):
    for i in range(9):
        angle = i * math.pi / 8
        end = card.at(40 + round(34 * math.cos(angle)), y + 34 - round(32 * math.sin(angle)))
        if i % 2:
            card.gp0(0x40000000 | WHITE, card.at(40, y + 34), end)
        else:
            card.gp0(0x50000000 | RED, card.at(40, y + 34), YELLOW, end)
    star = [(100 + round(18 * math.sin(i * 0.8 * math.pi)), y + 18 - round(18 * math.cos(i * 0.8 * math.pi)))
            for i in range(6)]
    card.gp0(0x48000000 | YELLOW, *(card.at(*point) for point in star), 0x55555555)
    wave = [word for i in range(20) for word in
            ((RED, GREEN, BLUE)[i % 3], card.at(126 + 2 * i, y + 18 + round(16 * math.sin(i * 0.7))))]
    wave[0] |= 0x58000000
    card.gp0(*wave, 0x50005000)

    for i in range(12):
        card.gp0(0x68000000 | WHITE, card.at(174 + 3 * i, y + 1 + i % 2))
    card.gp0(0xE1000000 | RINGS)
    for i in range(4):
        card.gp0(0x70000000 | (RED, GREEN, BLUE, YELLOW)[i], card.at(174 + 9 * i, y + 6))
        card.gp0(0x74000000 | GREY, card.at(174 + 9 * i, y + 16), 28 + 4 * i | 28 << 8 | RINGS_CLUT << 16)
    card.gp0(0x78000000 | BLUE, card.at(214, y))
    card.gp0(0x7C000000 | GREY, card.at(214, y + 18), 24 | 24 << 8 | RINGS_CLUT << 16)
    card.rectangle(236, y, 37, 15, GREEN)
    card.sprite(236, y + 18, 37, 16, RINGS_CLUT, RINGS, 12, 24)
    card.gp0(0x6C000000 | GREY, card.at(233, y + 5), 31 | 31 << 8 | RINGS_CLUT << 16)
    card.rectangle(300, y + 4, 80, 26, YELLOW)  # into the margin


def draw_blending(card, y):
    """The four blend modes, one beside the other, over the same stripes."""
    for i in range(10):
        card.rectangle(0, y + 4 * i, 320, 2, (WHITE, RED, BLACK, GREEN, BLUE)[i % 5])
    for mode in range(4):
        x = 4 + 80 * mode
        card.gp0(0xE1000000 | mode << 5)
        card.rectangle(x, y, 16, 40, 0x808040, BLENDED)
        card.box(SHADED | BLENDED, x + 18, y, 16, 40, [RED, GREEN, BLUE, WHITE])
        card.sprite(x + 36, y + 4, 32, 32, 0, WHEEL | mode << 5, 16, 16, BLENDED)
        card.gp0(0x42000000 | WHITE, card.at(x, y + 38), card.at(x + 70, y))


def draw_textures(card, y):
    """Depths, mirrored and stretched sprites, and a texture window that repeats 16 x 16 texels."""
    card.sprite(2, y, 36, 36, RINGS_CLUT, RINGS, 14, 14)
    card.sprite(40, y, 36, 36, SWIRL_CLUT, SWIRL, 14, 14, RAW)
    card.sprite(78, y, 36, 36, 0, WHEEL, 14, 14, 0, 0x40FF80)
    card.box(TEXTURED, 116, y, 36, 36, [GREY], [(63, 0), (0, 0), (63, 63), (0, 63)], SWIRL_CLUT, SWIRL)
    card.box(TEXTURED, 154, y, 36, 36, [GREY], [(0, 63), (63, 63), (0, 0), (63, 0)], SWIRL_CLUT, SWIRL)
    card.box(TEXTURED, 192, y, 60, 18, [GREY], [(8, 8), (24, 8), (8, 24), (24, 24)], 0, WHEEL)
    card.gp0(0xE2000000 | 0x1E | 0x1E << 5 | 2 << 10 | 2 << 15)
    card.sprite(254, y, 64, 36, RINGS_CLUT, RINGS)
    card.gp0(0xE2000000)


def draw_masks_and_transfers(card, y):
    card.gp0(0xE6000001)  # a protected diamond, which the stripes then leave alone
    card.polygon(QUAD, [(30, y), (56, y + 16), (4, y + 16), (30, y + 32)], [YELLOW])
    card.gp0(0xE6000002)
    for i in range(8):
        card.rectangle(2 + 7 * i, y, 4, 34, BLUE)
    card.copy(2, y - 76, 62, y, 40, 34)
    card.gp0(0xE6000000)
    card.copy(2, y, 104, y, 58, 34)
    card.copy(104, y, 110, y + 6, 50, 24)  # over itself
    card.gp0(0x02000000 | GREEN, card.at(166, y), card.at(20, 15))  # whole steps of 16 columns
    card.upload(200, y + 2, 31, 31, [rgb15(i % 31 / 31, i // 31 / 31, 0.5) for i in range(31 * 31)])
    card.read_back(200, y + 2, 236, y + 2, 31, 31)
    card.read_back(0, 0, 272, y, 46, 34)


def draw_movie(card, height):
    """A 24-bit picture: 320 pixels are 480 VRAM columns."""
    rows = bytearray()
    for y in range(height):
        for x in range(320):
            light = 0.5 + 0.5 * math.sin(math.hypot(x - 160, y - height / 2) / 12)
            rows += bytes((x * 255 // 319, y * 255 // (height - 1), int(light * 255)))
    card.upload(0, 0, 480, height, struct.unpack(f"<{len(rows) // 2}H", rows))


def test_card(pal, movie):
    height = 288 if pal else 240
    card = Packets()
    card.gp1(0x00000000, 0x08000001 | pal << 3 | movie << 4, 0x05000000, 0x06C60260)
    card.gp1(0x07000000 | (20 | 308 << 10 if pal else 16 | 256 << 10), 0x03000000)
    card.gp0(0xE3000000, 0xE4000000 | 319 | height - 1 << 10, 0xE5000000)
    load_textures(card)
    if movie:
        draw_movie(card, height)
        return card
    card.gp0(0x02000000 | 0x402010, 0, card.at(320, height))
    card.box(SHADED, -MARGIN, 0, 320 + 2 * MARGIN, height, [0x603020, 0x206030, 0x302060, 0x606060])
    card.gp0(0xE5000000 | (height - 240) // 2 << 11)
    rows = (draw_polygons, 4), (draw_lines_and_rectangles, 50), (draw_blending, 92), (draw_textures, 138)
    for draw, y in rows:
        draw(card, y)
    # VRAM commands know no drawing offset.
    card.gp0(0xE5000000)
    draw_masks_and_transfers(card, 182 + (height - 240) // 2)
    return card


def main(gpu_packets, folder):
    os.makedirs(folder, exist_ok=True)
    wrong = 0
    for name, pal, movie in ("ntsc", 0, 0), ("pal", 1, 0), ("ntsc_movie", 0, 1), ("pal_movie", 1, 1):
        def path(ending):
            return os.path.join(folder, name + ending)

        for ending, data in zip((".packets", "_reference.packets"), test_card(pal, movie).files()):
            with open(path(ending), "wb") as out:
                out.write(data)
        reference.main(path("_reference.packets"), path("_reference.vram"))
        with open(path("_reference.vram"), "rb") as source:
            expected = source.read()
        kinds = [("", [])] if movie else [("", []), ("_x4", ["4"]), ("_wide", ["2", str(MARGIN)])]
        for ending, options in kinds:
            subprocess.run([gpu_packets, path(".packets"), path(".vram"), path(ending + ".png"), *options], check=True)
            with open(path(".vram"), "rb") as source:
                same = source.read() == expected
            print(f"{name}{ending}: VRAM {'equals' if same else 'DIFFERS FROM'} the reference")
            wrong += not same
    return wrong


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:3]))
