#!/usr/bin/env python3
"""A second geometry coprocessor in whole numbers of any size, to judge the fast one.

gte_reference.py CASES RESULTS: each case is 65 little-endian u32 (data registers 0 to 31, control registers
0 to 31, command word); each result is the 64 registers after the command.
"""
import struct
import sys

RTM, LIGHT, COLOUR = 0, 8, 16  # control registers where each matrix begins; its vector follows
TR, BK, FC = 5, 13, 21
NARROW_CONTROLS = (4, 12, 20, 26, 27, 29, 30)


def signed(value, bits):
    value &= (1 << bits) - 1
    return value - (1 << bits) if value >> (bits - 1) else value


class Gte:
    def __init__(self, registers, command):
        self.data, self.control = list(registers[:32]), list(registers[32:64])
        self.shift = 12 if command >> 19 & 1 else 0
        self.floor = 0 if command >> 10 & 1 else -0x8000
        self.command = command
        self.flag = 0
        self.mac = [signed(self.data[24 + n], 32) for n in range(4)]
        self.ir = [signed(self.data[8 + n], 16) for n in range(4)]

    # Registers as the arithmetic sees them

    def matrix(self, first):
        halves = [signed(self.control[first + i // 2] >> 16 * (i % 2), 16) for i in range(9)]
        return [halves[0:3], halves[3:6], halves[6:9]]

    def vector(self, n):
        xy = self.data[2 * n]
        return [signed(xy, 16), signed(xy >> 16, 16), signed(self.data[2 * n + 1], 16)]

    def triple(self, first):
        return [signed(word, 32) for word in self.control[first:first + 3]]

    def colour(self):
        return [self.data[6] >> shift & 255 for shift in (0, 8, 16)]

    # Saturation

    def clamp(self, value, low, high, bit):
        if not low <= value <= high:
            self.flag |= 1 << bit
        return min(max(value, low), high)

    def wide(self, n, value):
        """One partial sum of MAC n (1 to 3): tested and cut to 44 bits."""
        if value > 0x7FFFFFFFFFF:
            self.flag |= 1 << 31 - n
        if value < -0x80000000000:
            self.flag |= 1 << 28 - n
        return signed(value, 44)

    def mac0(self, value):
        if value > 0x7FFFFFFF:
            self.flag |= 1 << 16
        if value < -0x80000000:
            self.flag |= 1 << 15
        return value

    def set_mac(self, n, value, floor=None):
        """MAC n takes the shifted sum, IR n its saturation."""
        self.mac[n] = signed(value >> self.shift, 32)
        self.ir[n] = self.clamp(self.mac[n], self.floor if floor is None else floor, 0x7FFF, 25 - n)

    def sum_of(self, n, terms):
        total = terms[0]
        for term in terms[1:]:
            total = self.wide(n, total + term)
        return total

    def transform(self, matrix, vector, translation):
        sums = []
        for n, row in enumerate(matrix, 1):
            sums.append(self.sum_of(n, [translation[n - 1] << 12] + [m * v for m, v in zip(row, vector)]))
        return sums

    def set_macs(self, sums):
        for n, total in enumerate(sums, 1):
            self.set_mac(n, total)

    def push_colour(self):
        channels = [self.clamp(self.mac[n] >> 4, 0, 255, 22 - n) for n in (1, 2, 3)]
        code = self.data[6] & 0xFF000000
        self.data[20:23] = [self.data[21], self.data[22], code | channels[2] << 16 | channels[1] << 8 | channels[0]]

    def toward_far_colour(self, start):
        for n, (far, value) in enumerate(zip(self.triple(FC), start), 1):
            self.set_mac(n, self.wide(n, (far << 12) - value), -0x8000)
        for n, value in enumerate(start, 1):
            self.set_mac(n, signed(value + self.ir[n] * self.ir[0], 44))

    # Commands

    def perspective(self, vertex, last):
        raw = self.transform(self.matrix(RTM), self.vector(vertex), self.triple(TR))
        self.set_mac(1, raw[0])
        self.set_mac(2, raw[1])
        depth = raw[2] >> 12
        self.mac[3] = signed(raw[2] >> self.shift, 32)
        self.ir[3] = min(max(self.mac[3], self.floor), 0x7FFF)
        self.clamp(depth, -0x8000, 0x7FFF, 22)
        self.data[16:20] = self.data[17:20] + [self.clamp(depth, 0, 0xFFFF, 18)]
        quotient = self.divide(self.control[26] & 0xFFFF, self.data[19])
        x = self.mac0(self.ir[1] * quotient + signed(self.control[24], 32))
        y = self.mac0(self.ir[2] * quotient + signed(self.control[25], 32))
        x, y = self.clamp(x >> 16, -0x400, 0x3FF, 14), self.clamp(y >> 16, -0x400, 0x3FF, 13)
        self.data[12:15] = [self.data[13], self.data[14], (y & 0xFFFF) << 16 | x & 0xFFFF]
        if last:
            cue = self.mac0(quotient * signed(self.control[27], 16) + signed(self.control[28], 32))
            self.mac[0] = signed(cue, 32)
            self.ir[0] = self.clamp(cue >> 12, 0, 0x1000, 12)

    def divide(self, distance, depth):
        if distance >= 2 * depth:
            self.flag |= 1 << 17
            return 0x1FFFF
        zeros = 16 - depth.bit_length()
        divisor = depth << zeros
        place = (divisor & 0x7FFF) + 0x40 >> 7
        guess = max(0, (0x40000 // (place + 0x100) + 1) // 2 - 0x101) + 0x101
        better = 0x2000080 - divisor * guess >> 8
        reciprocal = 0x80 + better * guess >> 8
        return min(0x1FFFF, (distance << zeros) * reciprocal + 0x8000 >> 16)

    def rtps(self):
        self.perspective(0, True)

    def rtpt(self):
        for vertex in range(3):
            self.perspective(vertex, vertex == 2)

    def nclip(self):
        (x0, y0), (x1, y1), (x2, y2) = [(signed(w, 16), signed(w >> 16, 16)) for w in self.data[12:15]]
        self.mac[0] = signed(self.mac0(x0 * (y1 - y2) + x1 * (y2 - y0) + x2 * (y0 - y1)), 32)

    def op(self):
        rotation = self.matrix(RTM)
        d1, d2, d3 = (rotation[i][i] for i in range(3))
        _, a, b, c = self.ir
        self.set_macs([d2 * c - d3 * b, d3 * a - d1 * c, d1 * b - d2 * a])

    def dpcs(self):
        self.toward_far_colour([channel << 16 for channel in self.colour()])
        self.push_colour()

    def intpl(self):
        self.toward_far_colour([value << 12 for value in self.ir[1:]])
        self.push_colour()

    def dpct(self):
        for _ in range(3):
            self.toward_far_colour([(self.data[20] >> shift & 255) << 16 for shift in (0, 8, 16)])
            self.push_colour()

    def dcpl(self):
        self.toward_far_colour([channel * value << 4 for channel, value in zip(self.colour(), self.ir[1:])])
        self.push_colour()

    def mvmva(self):
        which, vector, translation = (self.command >> bit & 3 for bit in (17, 15, 13))
        red = self.colour()[0] << 4
        rotation = self.matrix(RTM)
        matrix = (rotation, self.matrix(LIGHT), self.matrix(COLOUR),
                  [[-red, red, self.ir[0]], [rotation[0][2]] * 3, [rotation[1][1]] * 3])[which]
        vector = self.ir[1:] if vector == 3 else self.vector(vector)
        if translation != 2:
            self.set_macs(self.transform(matrix, vector, self.triple((TR, BK, 0, 0)[translation])
                                         if translation < 2 else [0, 0, 0]))
            return
        # The hardware loses the far colour and the first product: they only leave their flags.
        for n, (far, row) in enumerate(zip(self.triple(FC), matrix), 1):
            lost = self.wide(n, (far << 12) + row[0] * vector[0])
            self.clamp(lost >> self.shift, -0x8000, 0x7FFF, 25 - n)
            self.set_mac(n, self.wide(n, row[1] * vector[1] + row[2] * vector[2]))

    def light(self, vertex):
        normal = self.vector(vertex)
        self.set_macs([sum(m * v for m, v in zip(row, normal)) for row in self.matrix(LIGHT)])
        self.light_colour()

    def light_colour(self):
        self.set_macs(self.transform(self.matrix(COLOUR), self.ir[1:], self.triple(BK)))

    def tint(self):
        self.set_macs([channel * value << 4 for channel, value in zip(self.colour(), self.ir[1:])])
        self.push_colour()

    def normals(self, count, after):
        for vertex in range(count):
            self.light(vertex)
            after()

    def cdp(self):
        self.light_colour()
        self.dcpl()

    def cc(self):
        self.light_colour()
        self.tint()

    def sqr(self):
        self.set_macs([value * value for value in self.ir[1:]])

    def average(self, scale, depths):
        total = self.mac0(signed(self.control[scale], 16) * sum(depths))
        self.mac[0] = signed(total, 32)
        self.data[7] = self.clamp(total >> 12, 0, 0xFFFF, 18)

    def gpf(self):
        self.set_macs([self.ir[0] * value for value in self.ir[1:]])
        self.push_colour()

    def gpl(self):
        self.set_macs([(mac << self.shift) + self.ir[0] * value for mac, value in zip(self.mac[1:], self.ir[1:])])
        self.push_colour()

    def run(self):
        self.data[16:20] = [depth & 0xFFFF for depth in self.data[16:20]]
        {0x01: self.rtps, 0x06: self.nclip, 0x0C: self.op, 0x10: self.dpcs, 0x11: self.intpl, 0x12: self.mvmva,
         0x13: lambda: self.normals(1, self.dcpl), 0x14: self.cdp, 0x16: lambda: self.normals(3, self.dcpl),
         0x1B: lambda: self.normals(1, self.tint), 0x1C: self.cc, 0x1E: lambda: self.normals(1, self.push_colour),
         0x20: lambda: self.normals(3, self.push_colour), 0x28: self.sqr, 0x29: self.dcpl, 0x2A: self.dpct,
         0x2D: lambda: self.average(29, self.data[17:20]), 0x2E: lambda: self.average(30, self.data[16:20]),
         0x30: self.rtpt, 0x3D: self.gpf, 0x3E: self.gpl, 0x3F: lambda: self.normals(3, self.tint)}[
            self.command & 0x3F]()
        return self.registers()

    def registers(self):
        """Data and control registers in the form that a program reads them back."""
        data = self.data
        for n in (1, 3, 5):
            data[n] = signed(data[n], 16)
        data[7] &= 0xFFFF
        data[8:12], data[24:28] = self.ir, self.mac
        data[15] = data[14]
        packed = [min(max(value >> 7, 0), 31) for value in self.ir[1:]]
        data[28] = data[29] = packed[0] | packed[1] << 5 | packed[2] << 10
        pattern = data[30] ^ (0xFFFFFFFF if data[30] >> 31 else 0)
        data[31] = 32 - pattern.bit_length()
        for n in NARROW_CONTROLS:
            self.control[n] = signed(self.control[n], 16)
        self.control[31] = self.flag | (1 << 31 if self.flag & 0x7F87E000 else 0)
        return [word & 0xFFFFFFFF for word in data + self.control]


def main(cases, results):
    with open(cases, "rb") as source, open(results, "wb") as out:
        for *registers, command in struct.iter_unpack("<65I", source.read()):
            out.write(struct.pack("<64I", *Gte(registers, command).run()))


if __name__ == "__main__":
    main(*sys.argv[1:3])
