"""The sample game's program as it was built: its symbols, and its words by their addresses."""
import subprocess

HEADER_BYTES = 2048


class Program:
    def __init__(self, nm, elf, exe):
        self.symbols, self.functions = {}, []
        lines = subprocess.run([nm, "-f", "sysv", elf], check=True, capture_output=True, text=True).stdout.splitlines()
        for columns in ([column.strip() for column in line.split("|")] for line in lines):
            if len(columns) < 7 or not columns[1]:
                continue
            self.symbols[columns[0]] = int(columns[1], 16) & 0xFFFFFFFF
            if columns[3] == "FUNC":
                self.functions.append(columns[0])
        with open(exe, "rb") as file:
            self.image = file.read()
        self.start = self.symbols["__text_start"] - HEADER_BYTES

    def bytes_at(self, address, count=4):
        return self.image[address - self.start : address - self.start + count]

    def word(self, address):
        return int.from_bytes(self.bytes_at(address), "little")

    def find_text(self, text):
        return self.start + self.image.index(text.encode() + b"\0")

    def find_number(self, function, number):
        """Where a function loads a number: one instruction, or two that each load a half."""
        high, low = number >> 16, number & 0xFFFF
        address = self.symbols[function]
        for address in range(address, address + 4096, 4):
            first, second = self.word(address), self.word(address + 4)
            if not high and first & 0xFFE0FFFF == 0x24000000 | low:  # li
                return address
            pair = first & 0xFFE0FFFF == 0x3C000000 | high and second & 0xFC00FFFF == 0x34000000 | low  # lui, ori
            if high and pair and first >> 16 & 31 == second >> 16 & 31 == second >> 21 & 31:
                return address
        raise LookupError(f"{function} doesn't load {number}")
