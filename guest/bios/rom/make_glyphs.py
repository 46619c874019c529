#!/usr/bin/env python3
"""Writes glyphs.bin: the Japanese characters that programs ask the BIOS for, 16 x 15 pixels in 30 bytes each, in
Shift-JIS order. They are the 8 x 8 glyphs of the free Misaki font, enlarged. Run by hand when the font changes:
make_glyphs.py misaki_gothic.ttf (Debian packages fonts-misaki and python3-pil)."""
import sys
from pathlib import Path

from PIL import Image, ImageDraw, ImageFont

# The same ranges as in glyphs.c.
SYMBOLS = [(0x8140, 0x817E), (0x8180, 0x81AC), (0x81B8, 0x81BF), (0x81C8, 0x81CE), (0x81DA, 0x81E8),
           (0x81F0, 0x81F7), (0x81FC, 0x81FC), (0x824F, 0x8258), (0x8260, 0x8279), (0x8281, 0x829A),
           (0x829F, 0x82F1), (0x8340, 0x837E), (0x8380, 0x8396), (0x839F, 0x83B6), (0x83BF, 0x83D6),
           (0x8440, 0x8460), (0x8470, 0x847E), (0x8480, 0x8491), (0x849F, 0x84BE)]
KANJI = [(0x889F, 0x88FC)]
for lead in range(0x89, 0x98):
    KANJI += [(lead << 8 | 0x40, lead << 8 | 0x7E), (lead << 8 | 0x80, lead << 8 | 0xFC)]
KANJI += [(0x9840, 0x9872)]


def enlarged(pixels):
    """Twice the size, with corners rounded where two neighbours agree."""
    def at(x, y):
        return 0 <= x < 8 and 0 <= y < 8 and pixels[y][x]

    rows = [[0] * 16 for _ in range(16)]
    for y in range(8):
        for x in range(8):
            up, down, left, right, here = at(x, y - 1), at(x, y + 1), at(x - 1, y), at(x + 1, y), at(x, y)
            rows[2 * y][2 * x] = up if up == left and up != down and left != right else here
            rows[2 * y][2 * x + 1] = up if up == right and up != down and left != right else here
            rows[2 * y + 1][2 * x] = down if down == left and up != down and left != right else here
            rows[2 * y + 1][2 * x + 1] = down if down == right and up != down and left != right else here
    return rows


def glyph(font, code):
    character = code.to_bytes(2, "big").decode("shift_jis")
    image = Image.new("1", (8, 8))
    ImageDraw.Draw(image).text((0, 0), character, fill=1, font=font)
    pixels = [[image.getpixel((x, y)) != 0 for x in range(8)] for y in range(8)]
    rows = enlarged(pixels)[:15]
    return b"".join(sum(bool(bit) << 15 - x for x, bit in enumerate(row)).to_bytes(2, "big") for row in rows)


font = ImageFont.truetype(sys.argv[1], 8)
codes = [code for first, last in SYMBOLS + KANJI for code in range(first, last + 1)]
Path(__file__).with_name("glyphs.bin").write_bytes(b"".join(glyph(font, code) for code in codes))
