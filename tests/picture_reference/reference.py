#!/usr/bin/env python3
"""A slow second GPU that draws pixel by pixel, to judge the fast one.

reference.py PACKETS VRAM: reads little-endian u32 pairs {port (0 = GP0, 1 = GP1), word} and writes the
1024 x 512 pixels of VRAM, 16 bits each. Only the 1x picture; no widescreen, no precise vertices.
"""
import struct
import sys

WIDTH, HEIGHT = 1024, 512
MASK = 0x8000


def f32(value):
    return struct.unpack("f", struct.pack("f", value))[0]


def lerp(a, b, fraction):
    """a + fraction * (b - a), every step rounded to single precision."""
    return f32(a + f32(fraction * f32(b - a)))


def signed(value, bits):
    return value - (1 << bits) if value >> (bits - 1) & 1 else value


def vertex(word):
    return signed(word & 0x7FF, 11), signed(word >> 16 & 0x7FF, 11)


def colour15(word):
    return (word >> 3 & 31) | (word >> 11 & 31) << 5 | (word >> 19 & 31) << 10


def components(pixel):
    return [pixel & 31, pixel >> 5 & 31, pixel >> 10 & 31]


def pixel_of(parts):
    return parts[0] | parts[1] << 5 | parts[2] << 10


def divide(a, b):
    """Integer division truncating toward zero."""
    return abs(a) // abs(b) * (1 if (a < 0) == (b < 0) else -1)


class Edge:
    """One side of a triangle, from its upper to its lower vertex."""

    def __init__(self, upper, lower):
        self.upper, self.lower = upper, lower
        dx, self.height = lower["x"] - upper["x"], lower["y"] - upper["y"]
        away = (dx > 0) - (dx < 0)
        self.slope = divide((dx << 32) + away * (self.height - 1), self.height) if self.height else 0

    def x(self, y):
        return ((self.upper["x"] << 32) + 0xFFFFF800 + self.slope * (y - self.upper["y"])) >> 32

    def attribute(self, name, y):
        fraction = f32((y - self.upper["y"]) / max(self.height, 1))
        return lerp(self.upper[name], self.lower[name], fraction)

    def whole_attribute(self, name, y):
        fraction = f32((y - self.upper["y"]) / max(self.height, 1))
        return self.upper[name] + int(f32(fraction * (self.lower[name] - self.upper[name])))


class Gpu:
    def __init__(self):
        self.vram = [0] * (WIDTH * HEIGHT)
        self.reset()

    def reset(self):
        self.packet, self.upload, self.polyline = [], None, None
        self.page = self.blend_mode = self.depth = self.flips = 0
        self.area = [0, 0, 0, 0]
        self.offset = (0, 0)
        self.window = 0
        self.mask_set = self.mask_check = 0
        self.blending = 0
        self.tint, self.raw = [16, 16, 16], 0

    # Pixels

    def texel(self, u, v, texpage, clut):
        wx, wy, ox, oy = (self.window >> shift & 31 for shift in (0, 5, 10, 15))
        u = u & ~(wx * 8) & 255 | (ox & wx) * 8
        v = v & ~(wy * 8) & 255 | (oy & wy) * 8
        row = (texpage >> 4 & 1) * 256 + v
        left = (texpage & 15) * 64
        depth = texpage >> 7 & 3
        if depth >= 2:
            return self.vram[row * WIDTH + (left + u) % WIDTH]
        per_word = 4 >> depth
        word = self.vram[row * WIDTH + (left + u // per_word) % WIDTH]
        bits = 16 // per_word
        index = word >> (u % per_word * bits) & (1 << bits) - 1
        return self.vram[clut[1] * WIDTH + (clut[0] + index) % WIDTH]

    def plot(self, x, y, source, blend):
        """One pixel inside the drawing area: mask test, blending, and the mask bit, its own or the one that is set."""
        if not (self.area[0] <= x <= self.area[2] and self.area[1] <= y <= self.area[3]):
            return
        if not (0 <= x < WIDTH and 0 <= y < HEIGHT):
            return
        old = self.vram[y * WIDTH + x]
        if self.mask_check and old & MASK:
            return
        mask = source & MASK or (MASK if self.mask_set else 0)
        if blend:
            rules = [lambda b, f: (b + f) >> 1, lambda b, f: min(b + f, 31), lambda b, f: max(b - f, 0),
                     lambda b, f: min(b + (f >> 2), 31)]
            source = pixel_of([rules[self.blend_mode](b, f) for b, f in zip(components(old), components(source))])
        self.vram[y * WIDTH + x] = source | mask

    def plot_texel(self, x, y, texel, tint, raw):
        if texel == 0:
            return
        source = texel & 0x7FFF
        if not raw:
            source = pixel_of([min(31, t * c >> 4) for t, c in zip(components(texel), tint)])
        self.plot(x, y, source | texel & MASK, self.blending and texel & MASK)

    # Triangles

    def spans(self, corners):
        """(y, first x, end x, left edge, right edge) of every row that the triangle touches."""
        top, middle, bottom = sorted(corners, key=lambda corner: corner["y"])
        long_edge, first, second = Edge(top, bottom), Edge(top, middle), Edge(middle, bottom)
        for y in range(top["y"], bottom["y"]):
            short = first if y < middle["y"] else second
            left, right = (long_edge, short) if long_edge.x(y) <= short.x(y) else (short, long_edge)
            if self.area[1] <= y <= self.area[3]:
                yield y, left.x(y), right.x(y), left, right

    def visible(self, left, right):
        return range(max(left, self.area[0]), min(right, self.area[2] + 1))

    def flat_triangle(self, corners, colour):
        for y, left, right, _, _ in self.spans(corners):
            for x in self.visible(left, right):
                self.plot(x, y, colour, self.blending)

    def shaded_triangle(self, corners):
        for y, left, right, left_edge, right_edge in self.spans(corners):
            ends = [(left_edge.whole_attribute(name, y), right_edge.whole_attribute(name, y)) for name in "rgb"]
            for x in self.visible(left, right):
                along = f32((x - left) / (right - left))
                colour = [min(31, max(0, a + int(f32(along * (b - a))))) for a, b in ends]
                self.plot(x, y, pixel_of(colour), self.blending)

    def textured_triangle(self, corners, clut, texpage, tint=None, raw=0):
        (x0, y0), (x1, y1), (x2, y2) = ((corner["x"], corner["y"]) for corner in corners)
        if (x1 - x0) * (y2 - y0) == (x2 - x0) * (y1 - y0):
            return
        shaded = tint is None
        for y, left, right, left_edge, right_edge in self.spans(corners):
            ends = {name: (left_edge.attribute(name, y), right_edge.attribute(name, y))
                    for name in ("uvrgb" if shaded else "uv")}
            for x in self.visible(left, right):
                along = f32((x - left) / (right - left))
                at = {name: lerp(a, b, along) for name, (a, b) in ends.items()}
                if shaded:
                    tint = [min(31, max(0, int(at[name]))) for name in "rgb"]
                texel = self.texel(int(at["u"]) & 255, int(at["v"]) & 255, texpage, clut)
                self.plot_texel(x, y, texel, tint, raw)

    # Packets

    def polygon(self, command, words):
        shaded, quad, textured = command & 0x10, command & 8, command & 4
        corners, at = [], 0
        clut = page = 0
        for index in range(4 if quad else 3):
            corner = {}
            if shaded or index == 0:
                corner["colour"] = words[at]
                at += 1
            corner["x"], corner["y"] = vertex(words[at])
            at += 1
            if textured:
                corner["u"], corner["v"] = words[at] & 255, words[at] >> 8 & 255
                clut = words[at] >> 16 if index == 0 else clut
                page = words[at] >> 16 if index == 1 else page
                at += 1
            corners.append(corner)
        if textured:
            self.page, self.blend_mode, self.depth = page & 31, page >> 5 & 3, page >> 7 & 3
        halves = [corners[:3]] + ([[corners[2], corners[1], corners[3]]] if quad else [])
        halves = [half for half in halves if not self.too_large(half)]
        for corner in corners:
            corner["x"] += self.offset[0]
            corner["y"] += self.offset[1]
            for shift, name in enumerate("rgb"):
                corner[name] = corner.get("colour", 0) >> (3 + 8 * shift) & 31
        if self.outside([(corner["x"], corner["y"]) for corner in corners]):
            return
        self.blending = command & 2
        self.raw = command & 1
        clut = ((clut & 0x3F) * 16, clut >> 6 & 0x1FF)
        if textured and not shaded:
            self.tint = components(colour15(words[0]))
        if textured and quad and not shaded and halves and self.sprite(corners, clut, page):
            return
        if not textured and not shaded and quad and self.blending and halves and self.box(corners, words[0]):
            return
        for half in halves:
            if textured:
                self.textured_triangle(half, clut, page, None if shaded else self.tint, self.raw)
            elif shaded:
                self.shaded_triangle(half)
            else:
                self.flat_triangle(half, colour15(words[0]))

    @staticmethod
    def too_large(corners):
        xs, ys = [corner["x"] for corner in corners], [corner["y"] for corner in corners]
        return max(xs) - min(xs) > 1023 or max(ys) - min(ys) > 511

    def outside(self, points):
        xs, ys = zip(*points)
        return max(ys) < self.area[1] or max(xs) < self.area[0] or min(ys) > self.area[3] or min(xs) > self.area[2]

    def box(self, corners, colour):
        """A blended quad that is an upright rectangle is drawn as one, so that no pixel blends twice."""
        xs, ys = [corner["x"] for corner in corners], [corner["y"] for corner in corners]
        left, right, top, bottom = min(xs), max(xs), min(ys), max(ys)
        if set(zip(xs, ys)) != {(left, top), (right, top), (left, bottom), (right, bottom)}:
            return False
        if left == right or top == bottom:
            return False
        self.flat_rectangle(left, top, right - left, bottom - top, colour15(colour))
        return True

    def sprite(self, corners, clut, texpage):
        """A textured quad laid out like a sprite maps its texels by whole numbers."""
        a, b, c, d = corners
        if not (a["y"] == b["y"] and c["y"] == d["y"] and a["x"] == c["x"] and b["x"] == d["x"]):
            return False
        if not (a["u"] == c["u"] and b["u"] == d["u"] and a["v"] == b["v"] and c["v"] == d["v"]):
            return False
        width, height = abs(b["x"] - a["x"]), abs(c["y"] - a["y"])
        if not width or not height:
            return False
        us = (a["u"], b["u"]) if a["x"] < b["x"] else (b["u"], a["u"])
        vs = (a["v"], c["v"]) if a["y"] < c["y"] else (c["v"], a["v"])
        left, top = min(a["x"], b["x"]), min(a["y"], c["y"])
        for i in range(height):
            for j in range(width):
                u = us[0] + divide((us[1] - us[0]) * j, width)
                v = vs[0] + divide((vs[1] - vs[0]) * i, height)
                self.plot_texel(left + j, top + i, self.texel(u & 255, v & 255, texpage, clut), self.tint, self.raw)
        return True

    def flat_rectangle(self, left, top, width, height, colour):
        for y in range(top, top + height):
            for x in range(left, left + width):
                self.plot(x, y, colour, self.blending)

    def rectangle(self, command, words):
        x, y = vertex(words[1])
        x, y = x + self.offset[0], y + self.offset[1]
        textured, size = command & 4, command >> 3 & 3
        width = height = (0, 1, 8, 16)[size]
        if size == 0:
            word = words[3 if textured else 2]
            width, height = word & 0xFFFF, word >> 16
            width, height = (width & 1023, height & 511) if textured else (min(width, 1023), min(height, 511))
        self.blending, self.raw = command & 2, command & 1
        if not textured:
            self.flat_rectangle(x, y, width, height, colour15(words[0]))
            return
        self.tint = components(colour15(words[0]))
        texpage = self.page | self.blend_mode << 5 | self.depth << 7
        clut = ((words[2] >> 16 & 0x3F) * 16, words[2] >> 22 & 0x1FF)
        u, v = words[2] & 255, words[2] >> 8 & 255
        for i in range(height):
            for j in range(width):
                texel_u = (u | 1) - j if self.flips & 1 else u + j
                texel_v = v - i if self.flips & 2 else v + i
                self.plot_texel(x + j, y + i, self.texel(texel_u & 255, texel_v & 255, texpage, clut), self.tint,
                                self.raw)

    def line(self, start, end, first, last):
        """Both ends are drawn; the colour runs from `first` to `last` by whole steps."""
        (x, y), (x1, y1) = start, end
        if self.outside([start, end]):
            return
        dx, dy = abs(x1 - x), abs(y1 - y)
        steps, error = max(dx, dy, 1), dx - dy
        step = 0
        while True:
            colour = [a + divide(step * (b - a), steps) for a, b in zip(components(first), components(last))]
            self.plot(x, y, pixel_of(colour), self.blending)
            if (x, y) == (x1, y1):
                return
            twice = 2 * error
            if twice >= -dy:
                error -= dy
                x += 1 if x < x1 else -1
            if twice <= dx:
                error += dx
                y += 1 if y < y1 else -1
            step += 1

    def place(self, word):
        x, y = vertex(word)
        return x + self.offset[0], y + self.offset[1]

    def line_packet(self, command, words):
        shaded = command & 0x10
        ends = [vertex(words[1]), vertex(words[3 if shaded else 2])]
        if abs(ends[0][0] - ends[1][0]) > 1023 or abs(ends[0][1] - ends[1][1]) > 511:
            return
        self.blending = command & 2
        last = words[2] if shaded else words[0]
        self.line(self.place(words[1]), self.place(words[3 if shaded else 2]), colour15(words[0]), colour15(last))

    def polyline_word(self, word):
        line = self.polyline
        may_end = line["points"] >= 2 and (not line["shaded"] or line["colour_next"])
        if may_end and word & 0xF000F000 == 0x50005000:
            self.polyline = None
            return
        if line["shaded"] and line["colour_next"]:
            line["colour"], line["colour_next"] = colour15(word), False
            return
        point = self.place(word)
        if line["points"]:
            (x, y), self.blending = line["last"], line["blend"]
            if abs(point[0] - x) <= 1023 and abs(point[1] - y) <= 511:
                self.line(line["last"], point, line["last_colour"], line["colour"])
        line["last"], line["last_colour"] = point, line["colour"]
        line["points"] += 1
        line["colour_next"] = True

    def fill(self, words):
        left, top = words[1] & 0x3F0, words[1] >> 16 & 511
        width, height = (words[2] & 1023) + 15 & ~15, words[2] >> 16 & 511
        for y in range(top, top + height):
            for x in range(left, left + width):
                self.vram[y % HEIGHT * WIDTH + x % WIDTH] = colour15(words[0])

    @staticmethod
    def rectangle_words(place, size):
        return (place & 1023, place >> 16 & 511, (size & 1023) or 1024, (size >> 16 & 511) or 512)

    def store(self, x, y, pixel):
        at = y % HEIGHT * WIDTH + x % WIDTH
        if not (self.mask_check and self.vram[at] & MASK):
            self.vram[at] = pixel | (MASK if self.mask_set else 0)

    def copy(self, words):
        sx, sy, width, height = self.rectangle_words(words[1], words[3])
        dx, dy = words[2] & 1023, words[2] >> 16 & 511
        for i in range(height):
            row = [self.vram[(sy + i) % HEIGHT * WIDTH + (sx + k) % WIDTH] for k in range(width)]
            for k, pixel in enumerate(row):
                self.store(dx + k, dy + i, pixel)

    def upload_word(self, word):
        x, y, width, height, done = self.upload
        for pixel in (word & 0xFFFF, word >> 16):
            if done < width * height:
                self.store(x + done % width, y + done // width, pixel)
                done += 1
        self.upload = (x, y, width, height, done) if done < width * height else None

    def environment(self, command, word):
        if command == 0xE1:
            self.page, self.blend_mode, self.depth = word & 31, word >> 5 & 3, word >> 7 & 3
            self.flips = word >> 12 & 3  # rectangles show their texture backwards
        elif command == 0xE2:
            self.window = word & 0xFFFFF
        elif command in (0xE3, 0xE4):
            corner = (command - 0xE3) * 2
            self.area[corner:corner + 2] = [word & 1023, word >> 10 & 511]
        elif command == 0xE5:
            self.offset = signed(word & 0x7FF, 11), signed(word >> 11 & 0x7FF, 11)
        elif command == 0xE6:
            self.mask_set, self.mask_check = word & 1, word & 2

    @staticmethod
    def length(command):
        if 0x20 <= command < 0x40:
            corners = 4 if command & 8 else 3
            return 1 + corners * (2 if command & 4 else 1) + (corners - 1 if command & 0x10 else 0)
        if 0x40 <= command < 0x60:
            return 4 if command & 0x10 else 3
        if 0x60 <= command < 0x80:
            return 2 + (command >> 2 & 1) + (command & 0x18 == 0)
        return 4 if 0x80 <= command < 0xA0 else 3 if command == 2 or 0xA0 <= command < 0xE0 else 1

    def gp0(self, word):
        if self.upload:
            self.upload_word(word)
        elif self.polyline:
            self.polyline_word(word)
        elif not self.packet and 0x40 <= word >> 24 < 0x60 and word >> 27 & 1:
            self.polyline = {"shaded": word >> 28 & 1, "blend": word >> 25 & 1, "colour": colour15(word),
                             "colour_next": False, "points": 0}
        else:
            self.packet.append(word)
            command = self.packet[0] >> 24
            if len(self.packet) == self.length(command):
                packet, self.packet = self.packet, []
                self.execute(command, packet)

    def execute(self, command, words):
        if command == 2:
            self.fill(words)
        elif 0x20 <= command < 0x40:
            self.polygon(command, words)
        elif 0x40 <= command < 0x60:
            self.line_packet(command, words)
        elif 0x60 <= command < 0x80:
            self.rectangle(command, words)
        elif 0x80 <= command < 0xA0:
            self.copy(words)
        elif 0xA0 <= command < 0xC0:
            self.upload = (*self.rectangle_words(words[1], words[2]), 0)
        elif command >= 0xE0:
            self.environment(command, words[0])

    def gp1(self, word):
        if word >> 24 == 0:
            self.reset()
        elif word >> 24 == 1:
            self.packet, self.upload, self.polyline = [], None, None


def main(packets, vram):
    gpu = Gpu()
    with open(packets, "rb") as source:
        for port, word in struct.iter_unpack("<II", source.read()):
            (gpu.gp1 if port else gpu.gp0)(word)
    with open(vram, "wb") as out:
        out.write(struct.pack(f"<{WIDTH * HEIGHT}H", *gpu.vram))


if __name__ == "__main__":
    main(*sys.argv[1:3])
