"""Reads a save state as its format is written down, with nothing of the program's own."""
import struct
import zlib

HEADER = struct.Struct("<9I")
SECTION = struct.Struct("<IIQ")
SIZES = {1: 524, 2: 0x200000, 3: 1024, 4: 12, 5: 48, 6: 8, 8: 0x100000, 9: 3120, 10: 0x80000, 12: 253, 16: 4096, 14: 64, 18: 4}


def read(data):
    magic, version, bios, entry, codegen, abi, codegen_version, count, layout = HEADER.unpack_from(data)
    assert (magic, version, codegen, abi, codegen_version, layout) == (0x50535842, 9, 0x5D6C84B1, 28, 15, 0), data[:36].hex()
    at, sections = HEADER.size, []
    for _ in range(count):
        number, encoding, length = SECTION.unpack_from(data, at)
        at += SECTION.size
        payload = data[at:at + length]
        assert len(payload) == length and encoding in (0, 1)
        at += length
        if encoding:
            size = struct.unpack_from("<I", payload)[0]
            payload = zlib.decompress(payload[4:])
            assert len(payload) == size
        assert len(payload) == SIZES.get(number, len(payload)), (number, len(payload))
        sections.append((number, payload))
    assert at == len(data), "something behind the last section"
    assert [number for number, _ in sections] == [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 14, 18]
    return (bios, entry), sections


def write(identity, sections, version=9):
    """As older versions of the program did: 7 and 8 know no section 18."""
    kept = [(number, payload) for number, payload in sections if version >= 9 or number != 18]
    data = HEADER.pack(0x50535842, version, *identity, 0x5D6C84B1, 28, 15, len(kept), 0)
    for number, payload in kept:
        packed = struct.pack("<I", len(payload)) + zlib.compress(payload, 1)
        data += SECTION.pack(number, 1, len(packed)) + packed
    return data
