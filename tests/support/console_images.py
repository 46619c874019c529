"""Disc images and content packages of another console, packed from a folder as they lie on its media."""
import filecmp
import hashlib
import os
import pathlib
import random
import struct

BASES = (0x00000000, 0x0FD90000, 0x02080000, 0x18300000)  # where the volume of a disc begins in its image
SECTOR, BLOCK = 2048, 4096
TABLE_LENGTH = 170  # entries of a table of hashes
CHAIN_END = 0xFFFFFF


def program(title_id):
    """The smallest default.xex that tells its title: one optional header, which points behind itself."""
    return struct.pack(">4s16xI", b"XEX2", 1) + struct.pack(">II", 0x00040006, 0x20) + struct.pack(">12xI", title_id)


def write_game(folder, title_id, longest=3_000_001):
    """Files of all sizes, folders in folders, an empty one of each, and a folder with many files."""
    for name in "empty folder", "media/levels/one", "textures":
        (folder / name).mkdir(parents=True)
    (folder / "default.xex").write_bytes(program(title_id))
    sizes = {"a": 1, "media/none.bin": 0, "media/Block.bin": BLOCK, "media/levels/one/long.bin": longest}
    sizes |= {f"textures/{number}": 7 * number for number in range(70)}
    for name, size in sizes.items():
        (folder / name).write_bytes(random.Random(name).randbytes(size))


def same(one, other):
    """True when two folders hold the same names with the same content."""
    compared = filecmp.dircmp(one, other, ignore=[])
    wrong = filecmp.cmpfiles(one, other, compared.common_files, shallow=False)[1:]
    return not (compared.left_only or compared.right_only or compared.common_funny or any(wrong)) and \
        all(same(one / name, other / name) for name in compared.common_dirs)


def write_disc(folder, target, base):
    with open(target, "wb") as image:
        image.seek(base + 0x10000)
        image.write(bytes(32))
        root = append_folder(image, base, pathlib.Path(folder))
        image.truncate(-(-image.seek(0, os.SEEK_END) // SECTOR) * SECTOR)
        image.seek(base + 0x10000)
        image.write(struct.pack("<20sII", b"MICROSOFT*XBOX*MEDIA", *root))


def append(image, base, content):
    """Writes it to the first sector that is free, and answers which one that is."""
    sector = -(-(image.seek(0, os.SEEK_END) - base) // SECTOR)
    image.seek(base + sector * SECTOR)
    image.write(content)
    return sector


def entry_length(name):
    return -(-(14 + len(name)) // 4) * 4


def append_folder(image, base, folder):
    """Its sector and size. The folder lies before what it holds; slots without an entry are all ones."""
    paths = sorted(folder.iterdir(), key=lambda path: path.name.upper())
    length = sum(entry_length(path.name.encode()) for path in paths)
    size = max(1, -(-length // SECTOR)) * SECTOR
    sector = append(image, base, b"\xff" * size)
    entries = []
    for path in paths:
        if path.is_dir():
            place = (*append_folder(image, base, path), 0x10)
        else:
            content = path.read_bytes()
            place = append(image, base, content), len(content), 0
        entries.append((path.name.encode(), *place))
    image.seek(base + sector * SECTOR)
    image.write(entry_tree(entries, 0))
    return sector, size


def entry_tree(entries, at):
    """A balanced tree, to lie `at` bytes into the folder: the middle entry, what is before it, what is behind it."""
    if not entries:
        return b""
    middle = len(entries) // 2
    name, sector, size, attributes = entries[middle]
    left_at = at + entry_length(name)
    left = entry_tree(entries[:middle], left_at)
    right_at = left_at + len(left)
    right = entry_tree(entries[middle + 1:], right_at)
    entry = struct.pack("<HHIIBB", left_at // 4 if left else 0, right_at // 4 if right else 0, sector, size, attributes,
                        len(name)) + name
    return entry.ljust(entry_length(name), b"\xff") + left + right


def write_package(folder, target, title_id, copies, spread=0):
    Package(folder, title_id, copies, spread).write(target)


def digest(content):
    return hashlib.sha1(content).digest()


FREE_BLOCK = digest(bytes(BLOCK))


def lay_out(blocks, copies):
    """Where data blocks and tables (by level and index) lie: each table before the first block that needs it."""
    data, tables, position = [], {}, 0
    for block in range(blocks):
        new = []
        if block == TABLE_LENGTH ** 2:
            new.append((2, 0))
        if block == TABLE_LENGTH:
            new.append((1, 0))
        elif block and block % TABLE_LENGTH ** 2 == 0:
            new.append((1, block // TABLE_LENGTH ** 2))
        if block % TABLE_LENGTH == 0:
            new.append((0, block // TABLE_LENGTH))
        for table in new:
            tables[table] = position
            position += copies
        data.append(position)
        position += 1
    return data, tables


class Package:
    """A package that isn't written yet. Whatever a test damages in it gets true hashes all the same."""

    def __init__(self, folder, title_id, copies, spread=0):
        """At least `spread` blocks, among which the files are scattered; the last block is always a file's."""
        folder = pathlib.Path(folder)
        paths = sorted(folder.rglob("*"))
        files = [path.read_bytes() if path.is_file() else b"" for path in paths]
        used = max(1, -(-len(paths) // 64)) + sum(-(-len(content) // BLOCK) for content in files)
        self.copies, self.count = copies, max(used, spread)
        self.free = random.Random(used).sample(range(self.count - 1), used - 1) + [self.count - 1]
        self.content, self.next = {}, {}
        records = [self.pack_record(path, self.store(content)[:1], content, 0xFFFF if path.parent == folder else
                                    paths.index(path.parent)) for path, content in zip(paths, files)]
        self.table = self.store(b"".join(records) or bytes(BLOCK))
        self.data, self.tables = lay_out(self.count, copies)
        self.header = bytearray(0xB000 if copies == 1 else 0xA000)
        self.header[:4] = b"LIVE" if copies == 1 else b"CON "
        struct.pack_into(">II", self.header, 0x340, 0xAD0E if copies == 1 else 0x971A, 0x000D0000)
        struct.pack_into(">I", self.header, 0x360, title_id)
        self.header[0x37B] = (copies == 1) | self.counts_second(*max(self.tables)) << 1
        self.header[0x37C:0x381] = len(self.table).to_bytes(2, "little") + self.table[0].to_bytes(3, "little")
        struct.pack_into(">I", self.header, 0x395, self.count)
        name = folder.name.encode("utf-16-be")
        self.header[0x411:0x411 + len(name)] = name

    def store(self, content):
        """Puts it into free blocks, and answers their numbers."""
        numbers = [self.free.pop() for _ in range(0, len(content), BLOCK)]
        for index, number in enumerate(numbers):
            self.content[number] = bytearray(content[index * BLOCK:(index + 1) * BLOCK].ljust(BLOCK, b"\0"))
            self.next[number] = numbers[index + 1] if index + 1 < len(numbers) else CHAIN_END
        return numbers

    @staticmethod
    def pack_record(path, start, content, parent):
        name, blocks = path.name.encode(), (-(-len(content) // BLOCK)).to_bytes(3, "little")
        return struct.pack(">40sB3s3s3sHI8x", name, len(name) | path.is_dir() << 7, blocks, blocks,
                           sum(start).to_bytes(3, "little"), parent, len(content))

    def record(self, name):
        """The 64 bytes of a file or folder in the file table, to be written to."""
        records = (memoryview(self.content[number])[at:at + 64] for number in self.table for at in range(0, BLOCK, 64))
        return next(record for record in records if bytes(record[:40]).rstrip(b"\0") == name.encode())

    def counts_second(self, level, index):
        """With two copies of each table, now one counts and now the other."""
        return self.copies == 2 and (level + index + self.count) % 2 == 1

    def block_offset(self, number):
        return len(self.header) + BLOCK * self.data[number]

    def table_offset(self, level, index):
        """Of the copy that counts."""
        return len(self.header) + BLOCK * (self.tables[level, index] + self.counts_second(level, index))

    def hashed_tables(self):
        """Level, index and content of each table, the highest one last."""
        entries = [(digest(self.content[number]) if number in self.content else FREE_BLOCK) +
                   self.next.get(number, CHAIN_END).to_bytes(4, "big") for number in range(self.count)]
        for level in range(3):
            tables = [b"".join(entries[at:at + TABLE_LENGTH]).ljust(BLOCK, b"\0")
                      for at in range(0, len(entries), TABLE_LENGTH)]
            yield from ((level, index, table) for index, table in enumerate(tables))
            if len(tables) == 1:
                return
            entries = [digest(table) + (self.counts_second(level, index) << 30).to_bytes(4, "big")
                       for index, table in enumerate(tables)]

    def write(self, target):
        with open(target, "wb") as file:
            def put(offset, content):
                file.seek(offset)
                file.write(content)
            for number, content in self.content.items():
                put(self.block_offset(number), content)
            for level, index, table in self.hashed_tables():
                if self.copies == 2:
                    put(len(self.header) + BLOCK * self.tables[level, index], random.Random(index).randbytes(2 * BLOCK))
                put(self.table_offset(level, index), table)
            self.header[0x381:0x395] = digest(table)
            put(0, self.header)
