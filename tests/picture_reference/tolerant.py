"""The reference GPU with a second opinion on every pixel: how exactly another renderer can be held to it.

A graphics card interpolates and blends in its own precision and decides the outermost pixels of a slanted edge by
itself. EXACT pixels must be equal, CLOSE ones may differ by one step in each colour, and LOOSE ones are not judged:
they lie on such an edge, come out of several blends, or are textured with pixels that are not exact themselves.
Other than the software renderer, which the plain reference follows to the bit, this one colours like the console:
with all eight bits of a colour, along the triangle's plane, and keeping a texel's mask bit.
"""
import math
from fractions import Fraction

import reference
from reference import HEIGHT, MASK, WIDTH, components, pixel_of

EXACT, CLOSE, LOOSE = range(3)
NEAR = 1 / 128  # texels, to where rounding may fall on either side
STEEP = 8  # texels or colours a pixel, from where single precision misses whole ones


class Plane:
    """An attribute over a triangle."""

    def __init__(self, corners, name):
        (x0, y0, a0), (x1, y1, a1), (x2, y2, a2) = ((c["x"], c["y"], c[name]) for c in corners)
        area = (x1 - x0) * (y2 - y0) - (x2 - x0) * (y1 - y0)
        self.dx = Fraction((a1 - a0) * (y2 - y0) - (a2 - a0) * (y1 - y0), area)
        self.dy = Fraction((a2 - a0) * (x1 - x0) - (a1 - a0) * (x2 - x0), area)
        self.start = a0 - self.dx * x0 - self.dy * y0

    def row(self, y):
        """start and step as floats, exact enough for positions inside VRAM."""
        return float(self.start + self.dy * y), float(self.dx)


class Gpu(reference.Gpu):
    def __init__(self):
        super().__init__()
        self.trust = bytearray(WIDTH * HEIGHT)
        self.writer = [0] * (WIDTH * HEIGHT)  # which primitive wrote a pixel last
        self.primitive = 0
        self.doubt = EXACT  # of the colour being drawn
        self.colour24 = 0

    # Pixels

    def loosen(self, x, y):
        if self.area[0] <= x <= self.area[2] and self.area[1] <= y <= self.area[3] and 0 <= x < WIDTH and 0 <= y < HEIGHT:
            self.trust[y * WIDTH + x] = LOOSE

    def word(self, at):
        if self.trust[at] != EXACT or self.writer[at] == self.primitive:
            self.doubt = LOOSE
        return self.vram[at]

    def texel(self, u, v, texpage, clut):
        wx, wy, ox, oy = (self.window >> shift & 31 for shift in (0, 5, 10, 15))
        u = u & ~(wx * 8) & 255 | (ox & wx) * 8
        v = v & ~(wy * 8) & 255 | (oy & wy) * 8
        row = ((texpage >> 4 & 1) * 256 + v) * WIDTH
        left, depth = (texpage & 15) * 64, texpage >> 7 & 3
        if depth >= 2:
            return self.word(row + (left + u) % WIDTH)
        bits = 4 << depth
        index = self.word(row + (left + u * bits // 16) % WIDTH) >> u * bits % 16 & (1 << bits) - 1
        return self.word(clut[1] * WIDTH + (clut[0] + index) % WIDTH)

    def plot(self, x, y, source, blend):
        if not (self.area[0] <= x <= self.area[2] and self.area[1] <= y <= self.area[3]):
            return
        if not (0 <= x < WIDTH and 0 <= y < HEIGHT):
            return
        at = y * WIDTH + x
        old, trust = self.vram[at], self.trust[at]
        self.writer[at] = self.primitive
        if self.mask_check and trust == LOOSE:
            return
        if self.mask_check and old & MASK:
            return
        mask = source & MASK or (MASK if self.mask_set else 0)
        if blend:
            back, front = components(old), components(source)
            rules = (lambda b, f: (b + f) >> 1, lambda b, f: min(b + f, 31), lambda b, f: max(b - f, 0),
                     lambda b, f: min(b + (f >> 2), 31))
            source = pixel_of([rules[self.blend_mode](b, f) for b, f in zip(back, front)])
            trust = CLOSE if trust == EXACT and self.doubt == EXACT else LOOSE
        else:
            trust = self.doubt
        self.vram[at] = source & 0x7FFF | mask
        self.trust[at] = trust

    def tinted(self, x, y, texel, tint, raw):
        """tint: three components, 128 leaves the texel as it is."""
        if self.doubt == LOOSE:
            return self.loosen(x, y)
        if texel == 0:
            return None
        source = texel & 0x7FFF
        if not raw and any(part != 128 for part in tint):
            source = pixel_of([min(31, int(t * c / 128)) for t, c in zip(components(texel), tint)])
            self.doubt = CLOSE
        return self.plot(x, y, source | texel & MASK, self.blending and texel & MASK)

    def plot_texel(self, x, y, texel, _tint, raw):
        self.tinted(x, y, texel, [self.colour24 >> shift & 255 for shift in (0, 8, 16)], raw)
        self.doubt = EXACT

    # Primitives

    def begin(self, doubt=EXACT):
        self.primitive += 1
        self.doubt = doubt

    def loosen_edges(self, corners):
        """Pixels that an edge passes so closely that either side may have them."""
        for a, b in zip(corners, corners[1:] + corners[:1]):
            top, bottom = sorted((a, b), key=lambda corner: corner["y"])
            height = bottom["y"] - top["y"]
            if not height:
                continue
            slope = (bottom["x"] - top["x"]) / height
            if slope == 0:
                continue
            for y in range(max(top["y"], self.area[1]), min(bottom["y"], self.area[3] + 1)):
                x, reach = top["x"] + slope * (y - top["y"]), (1 + abs(slope)) / 32
                for column in range(max(math.ceil(x - reach), 0), min(math.floor(x + reach), WIDTH - 1) + 1):
                    self.loosen(column, y)

    def flat_triangle(self, corners, colour):
        self.begin()
        super().flat_triangle(corners, colour)
        self.loosen_edges(corners)

    def shaded_triangle(self, corners):
        (x0, y0), (x1, y1), (x2, y2) = ((corner["x"], corner["y"]) for corner in corners)
        if (x1 - x0) * (y2 - y0) == (x2 - x0) * (y1 - y0):
            return
        planes = [Plane(corners, name) for name in "rgb"]
        self.begin(LOOSE if any(abs(plane.dx) + abs(plane.dy) > STEEP for plane in planes) else CLOSE)
        for y, left, right, _, _ in self.spans(corners):
            rows = [plane.row(y) for plane in planes]
            for x in self.visible(left, right):
                self.plot(x, y, pixel_of([min(31, max(0, int(at + step * x + 1e-6))) for at, step in rows]), self.blending)
        self.loosen_edges(corners)

    def textured_triangle(self, corners, clut, texpage, tint=None, raw=0):
        (x0, y0), (x1, y1), (x2, y2) = ((corner["x"], corner["y"]) for corner in corners)
        if (x1 - x0) * (y2 - y0) == (x2 - x0) * (y1 - y0):
            return
        self.begin()
        for corner in corners:
            for shift, name in ((0, "red"), (8, "green"), (16, "blue")):
                corner[name] = (self.colour24 if tint else corner["colour"]) >> shift & 255
        planes = [Plane(corners, name) for name in ("u", "v", "red", "green", "blue")]
        # A coordinate that runs backwards along one axis is rounded up, so that a mirrored texture is the same.
        backwards = [plane.dx * plane.dy == 0 and plane.dx + plane.dy < 0 for plane in planes[:2]]
        slopes = [float(abs(plane.dx) + abs(plane.dy)) for plane in planes[:2]]
        for y, left, right, _, _ in self.spans(corners):
            rows = [plane.row(y) for plane in planes]
            for x in self.visible(left, right):
                self.doubt = EXACT
                at = []
                for (start, step), back, slope in zip(rows, backwards, slopes):
                    value = start + step * x
                    if (0 if slope > STEEP else 1e-6) <= abs(value - round(value)) < NEAR * (1 + slope):
                        self.doubt = LOOSE
                    at.append(math.ceil(value - 1e-6) if back else math.floor(value + 1e-6))
                texel = self.texel(at[0] & 255, at[1] & 255, texpage, clut)
                self.tinted(x, y, texel, [start + step * x for start, step in rows[2:]], raw)
        self.loosen_edges(corners)

    def sprite(self, corners, clut, texpage):
        self.begin()
        drawn = super().sprite(corners, clut, texpage)
        a, b, c, _ = corners
        width, height = abs(b["x"] - a["x"]), abs(c["y"] - a["y"])
        if drawn and (abs(b["u"] - a["u"]) > STEEP * width or abs(c["v"] - a["v"]) > STEEP * height):
            for y in range(height):
                for x in range(width):
                    self.loosen(min(a["x"], b["x"]) + x, min(a["y"], c["y"]) + y)
        return drawn

    def flat_rectangle(self, left, top, width, height, colour):
        self.begin()
        super().flat_rectangle(left, top, width, height, colour)

    def polygon(self, command, words):
        self.colour24 = words[0]
        super().polygon(command, words)

    def rectangle(self, command, words):
        self.colour24 = words[0]
        self.begin()
        super().rectangle(command, words)

    def line(self, start, end, first, last):
        self.begin(EXACT if first == last else CLOSE)
        super().line(start, end, first, last)
        dx, dy = end[0] - start[0], end[1] - start[1]
        if 0 in (dx, dy) or abs(dx) == abs(dy) or self.outside([start, end]):
            return
        flat = abs(dx) > abs(dy)
        for step in range(max(abs(dx), abs(dy)) + 1):
            along = (start[0] if flat else start[1]) + step * (1 if (dx if flat else dy) > 0 else -1)
            across = (start[1] if flat else start[0]) + step * (dy if flat else dx) / max(abs(dx), abs(dy))
            if abs(across - math.floor(across) - 0.5) < 1 / 16:
                for side in (math.floor(across), math.floor(across) + 1):
                    self.loosen(*((along, side) if flat else (side, along)))

    # Transfers

    def store(self, x, y, pixel, trust=EXACT):
        at = y % HEIGHT * WIDTH + x % WIDTH
        if self.mask_check and self.trust[at] == LOOSE:
            return
        if not (self.mask_check and self.vram[at] & MASK):
            self.vram[at] = pixel | (MASK if self.mask_set else 0)
            self.trust[at] = trust

    def fill(self, words):
        super().fill(words)
        left, top = words[1] & 0x3F0, words[1] >> 16 & 511
        for y in range(top, top + (words[2] >> 16 & 511)):
            for x in range(left, left + ((words[2] & 1023) + 15 & ~15)):
                self.trust[y % HEIGHT * WIDTH + x % WIDTH] = EXACT

    def copy(self, words):
        sx, sy, width, height = self.rectangle_words(words[1], words[3])
        dx, dy = words[2] & 1023, words[2] >> 16 & 511
        for i in range(height):
            row = [(sy + i) % HEIGHT * WIDTH + (sx + k) % WIDTH for k in range(width)]
            row = [(self.vram[at], self.trust[at]) for at in row]
            for k, (pixel, trust) in enumerate(row):
                self.store(dx + k, dy + i, pixel, trust)


def judge(words, drawn):
    """Pixels of each trust, and those of them that are wrong as (x, y, drawn, expected)."""
    gpu = Gpu()
    for port, word in words:
        (gpu.gp1 if port else gpu.gp0)(word)
    counts, wrong = [0, 0, 0], []
    for at, (got, wanted, trust) in enumerate(zip(drawn, gpu.vram, gpu.trust)):
        counts[trust] += 1
        if got == wanted or trust == LOOSE:
            continue
        apart = max(abs(a - b) for a, b in zip(components(got), components(wanted)))
        if apart > trust or (got ^ wanted) & MASK:
            wrong.append((at % WIDTH, at // WIDTH, got, wanted))
    return counts, wrong
