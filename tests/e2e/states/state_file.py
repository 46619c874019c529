"""A reader and writer of save states, made from the description of the format alone."""
import struct
import zlib

MAGIC, CODEGEN_HASH, ABI_TAG, CODEGEN_VERSION = 0x50535842, 0x5D6C84B1, 28, 15
RAM_BYTES = 2 << 20
LARGEST = 64 << 20
# In the order of the file; the last one is younger than version 8.
CPU, RAM, SCRATCHPAD, INTERRUPTS, COUNTERS, CLOCK, GPU, VRAM, SPU, SOUND_RAM, DRIVE, DMA, PORT, MDEC, ICACHE, CODE_PAGES, STARTED = \
    1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 14, 18
ORDER = [CPU, RAM, SCRATCHPAD, INTERRUPTS, COUNTERS, CLOCK, GPU, VRAM, SPU, SOUND_RAM, DRIVE, DMA, PORT, MDEC, ICACHE, CODE_PAGES, STARTED]
FIXED_SIZES = {CPU: 131 * 4, RAM: RAM_BYTES, SCRATCHPAD: 1024, INTERRUPTS: 12, COUNTERS: 48, CLOCK: 8, VRAM: 1024 * 512 * 2, SPU: 3120,
               SOUND_RAM: 512 << 10, DRIVE: 4935, DMA: 253, ICACHE: 4096, CODE_PAGES: RAM_BYTES // 4096 // 8, STARTED: 4}
CHECKSUM = 19  # CRC-32 of all that stands before it; older files have none
BIOS = 21  # the image whose words add up to the header's number


class Cursor:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, count):
        piece = self.data[self.at:self.at + count]
        assert len(piece) == count, f"the file ends at {len(self.data)}, {count} bytes were announced at {self.at}"
        self.at += count
        return piece

    def numbers(self, layout):
        return struct.unpack("<" + layout, self.take(struct.calcsize("<" + layout)))


def unpack(encoding, payload):
    if encoding == 0:
        return payload
    assert encoding == 1, f"encoding {encoding}"
    raw_length, = struct.unpack_from("<I", payload)
    assert 1 <= raw_length <= LARGEST, raw_length
    stream = zlib.decompressobj()
    content = stream.decompress(payload[4:], raw_length + 1)
    assert len(content) == raw_length and stream.eof and not stream.unused_data, "the stream isn't what was announced"
    return content


def check_movie_record(record):
    output_position, = struct.unpack_from("<I", record, 48)
    input_count, output_length = struct.unpack_from("<II", record, 324)
    assert struct.unpack_from("<I", record)[0] in (1, 2), "version of the movie decoder's record"
    assert input_count <= 0x400000 and output_position <= output_length <= 0x800000, (input_count, output_position, output_length)
    assert len(record) - 340 >= output_length + 2 * input_count, "the movie decoder's record is cut off"


def read(data):
    """((BIOS, entry), {section: content}) of a file; an AssertionError says what is wrong with it."""
    assert len(data) <= LARGEST
    file = Cursor(data)
    magic, version, bios, entry, codegen_hash, abi_tag, codegen_version, count, layout = file.numbers("9I")
    assert (magic, codegen_hash, abi_tag, codegen_version) == (MAGIC, CODEGEN_HASH, ABI_TAG, CODEGEN_VERSION), data[:36].hex()
    assert version == 9 and layout == 0, (version, layout)
    sections = {}
    for _ in range(count):
        before = data[:file.at]
        number, encoding, length = file.numbers("IIQ")
        assert number not in sections, f"two sections {number}"
        sections[number] = unpack(encoding, file.take(length))
    assert sections.pop(CHECKSUM) == struct.pack("<I", zlib.crc32(before)), "the checksum"
    assert file.at == len(data), "something behind the last section"
    image = sections.pop(BIOS, b"")
    assert len(image) == (512 << 10 if bios else 0) and sum(struct.unpack(f"<{len(image) // 4}I", image)) % 2**32 == bios, "the BIOS"
    assert list(sections) == ORDER, list(sections)
    for number, size in FIXED_SIZES.items():
        assert len(sections[number]) == size, (number, len(sections[number]))
    check_movie_record(sections[MDEC])
    assert sections[STARTED] in (b"\0\0\0\0", b"\1\0\0\0"), sections[STARTED]
    return (bios, entry), sections


def write(identity, sections, version=9):
    """As older versions of the program did: before version 9 there was no section 18."""
    kept = [number for number in ORDER if version >= 9 or number != STARTED]
    parts = [struct.pack("<9I", MAGIC, version, *identity, CODEGEN_HASH, ABI_TAG, CODEGEN_VERSION, len(kept), 0)]
    for number in kept:
        content = sections[number]
        payload = struct.pack("<I", len(content)) + zlib.compress(content, 6)
        parts += [struct.pack("<IIQ", number, 1, len(payload)), payload]
    return b"".join(parts)


def resume_pc(sections):
    return struct.unpack_from("<I", sections[CPU], 32 * 4)[0]


def picture(data):
    """(width, height, pixels 0xAARRGGBB) of the file beside a slot."""
    file = Cursor(data)
    magic, (width, height) = file.take(4), file.numbers("II")
    pixels = file.numbers(f"{width * height}I")
    assert magic == b"PSTH" and (width, height) == (128, 96) and file.at == len(data)
    return width, height, pixels
