"""images.py EXTRACT: packages and disc images of another console come out as they went in; damaged ones are refused
with their sentence, and none writes anything outside its folder."""
import copy
import os
import pathlib
import random
import re
import shutil
import subprocess
import sys
import tempfile

import console_images
from console_images import BLOCK, SECTOR, Package

extract = pathlib.Path(sys.argv[1]).resolve()
work = pathlib.Path(tempfile.mkdtemp(prefix="images"))
image = work / "image"
into = work / "room/deep/into"  # a name that leads out still ends in the room
environment = os.environ | {"ASAN_OPTIONS": "detect_leaks=0"}  # the search for leaks takes longer than the rest
TITLE = 0x4D53A001
LONG = "media/levels/one/long.bin"


def new_image():
    """The image for the next case. The last one isn't written over: some file systems then wait for the disk."""
    image.unlink(missing_ok=True)
    return image


def fail(text):
    sys.exit(f"images: {text}")


def big(value):
    return value.to_bytes(4, "big")


def little(value):
    return value.to_bytes(4, "little")


def unpack(kind, case):
    """What the reader says about it. Whatever that is, it must have ended well and stayed in its folder."""
    shutil.rmtree(work / "room", ignore_errors=True)
    into.parent.mkdir(parents=True)
    try:
        done = subprocess.run([extract, kind, image, into], cwd=into.parent, env=environment, capture_output=True,
                              timeout=600)
    except subprocess.TimeoutExpired:
        fail(f"{case}: no end within 30 seconds")
    said = done.stdout.decode(errors="replace").removesuffix("\n")
    if done.returncode not in (0, 1) or done.stderr or not said:
        fail(f"{case}: ends with {done.returncode}: {said} {done.stderr.decode(errors='replace')}")
    written = set((work / "room").rglob("*"))
    if outside := [path for path in written if into not in (path, *path.parents) and path != into.parent]:
        fail(f"{case}: writes {outside}")
    if unfinished := [path for path in written if path.suffix == ".tmp" or path.is_symlink()]:
        fail(f"{case}: leaves {unfinished}")
    if sum(path.stat().st_size for path in written if path.is_file()) > image.stat().st_size:
        fail(f"{case}: writes more than the image holds")
    return said


def expect(kind, case, sentence):
    said = unpack(kind, case)
    if not re.fullmatch(sentence, said):
        fail(f"{case}: says “{said}”, not “{sentence}”")


def expect_whole(kind, case, folder):
    expect(kind, case, f"{TITLE:08X}")
    if not console_images.same(folder, into):
        fail(f"{case}: came out differently")


def test_whole(bare, small, game):
    for blocks, folder in {1: bare, 170: small, 171: small, 28901: game}.items():
        for copies in (1, 2):
            package = Package(folder, TITLE, copies, blocks)
            if package.count != blocks:
                fail(f"a package of {blocks} blocks can't hold {folder.name}")
            package.write(new_image())
            expect_whole("package", f"package of {blocks} blocks, tables {copies} times", folder)
    for base in console_images.BASES:
        console_images.write_disc(game, new_image(), base)
        expect_whole("disc", f"disc at {base:X}", game)


def named(name):
    return name.ljust(40, b"\0") + bytes([len(name)])


# Sentence, name of the record in the file table (None: the header), offset in it, new bytes.
DAMAGED_PACKAGES = [
    (r"read: Not an STFS package \(magic: con \)", None, 0, b"con "),
    ("read: SVOD packages are not supported", None, 0x3A9, big(1)),
    ("read: Invalid package bounds", None, 0x340, big(0x9719)),
    ("read: Invalid package bounds", None, 0x340, big(0xFFFFFFFF)),
    ("read: Invalid package bounds", None, 0x395, big(0x01000000)),
    ("read: Invalid package bounds", None, 0x395, big(0x00FFFFFF)),
    ("read: Invalid package bounds", None, 0x395, big(1)),
    ("read: Invalid or truncated file-table chain", None, 0x37C, b"\x09\0"),
    ("read: Invalid or truncated file-table chain", None, 0x37E, b"\xfe\xff\xff"),
    ("read: Invalid file name length", "a", 0x28, b"\0"),
    ("read: Invalid file name length", "a", 0x28, b"\x29"),
    *(("read: Unsafe package file name", "a", 0, named(name))
      for name in (b".", b"..", b"../up", b"/tmp/up", b"..\\up", b"C:", b"a\0b")),
    ("read: Invalid package directory parent", "default.xex", 0x32, b"\0\0"),  # the file a
    ("read: Invalid package directory parent", "default.xex", 0x32, b"\x7f\xff"),
    ("read: Cyclic package directory parents", "empty folder", 0x32, b"\0\2"),  # itself
    ("read: Cyclic package directory parents", "media", 0x32, b"\0\5"),  # the folder levels, which lies in it
    ("read: Duplicate or overlong package path", "default.xex", 0, named(b"a")),
    ("extracted: File size exceeds package size", "a", 0x34, big(0xFFFFFFFF)),
    ("extracted: Invalid or truncated data chain for a", "a", 0x34, big(BLOCK + 1)),
    ("extracted: Invalid or truncated data chain for a", "a", 0x2F, b"\xfe\xff\xff"),
]


def test_damaged_packages(small):
    for copies in (1, 2):
        whole = Package(small, TITLE, copies)
        for sentence, record, at, content in DAMAGED_PACKAGES:
            package = copy.deepcopy(whole)
            (package.record(record) if record else package.header)[at:at + len(content)] = content
            package.write(new_image())
            expect("package", f"package with {content} at {at:X} of {record}", f"The package could not be {sentence}")
        package = copy.deepcopy(whole)
        second = package.next[int.from_bytes(package.record("long.bin")[0x2F:0x32], "little")]
        package.next[second] = second
        package.write(new_image())
        expect("package", "cyclic chain", f"The package could not be extracted: Invalid data chain for {LONG}")
        package = copy.deepcopy(whole)
        long = package.record("long.bin")
        for number in range(70):
            record = package.record(str(number))
            record[0x2F:0x32], record[0x34:0x38] = long[0x2F:0x32], long[0x34:0x38]
        package.write(new_image())
        expect("package", "package whose files share their blocks",
               "The package could not be extracted: File size exceeds package size")
        whole.write(new_image())
        content = image.read_bytes()
        new_image().write_bytes(content[:-1])
        expect("package", "cut package", r"The package could not be extracted: Invalid or truncated data chain for a")
        new_image().write_bytes(content[:0x9719])
        expect("package", "cut header", r"The package could not be read: Failed to read header \(too short\)")


def test_flipped_bits(game):
    """Each hash counts: of the highest table in the header, of tables in tables, of blocks in tables."""
    opened = "The package could not be read: Invalid or truncated file-table chain"
    last = "The package could not be extracted: Invalid( or truncated)? data chain for a"  # its block is the last one
    for copies in (1, 2):
        package = Package(game, TITLE, copies, 28901)
        package.write(new_image())
        flips = {"the header's hash": (0x381, opened), "the highest table": (package.table_offset(2, 0), opened),
                 "a middle table": (package.table_offset(1, 1), last),
                 "a low table": (package.table_offset(0, 170), last), "a file": (package.block_offset(28900), last),
                 "the file table": (package.block_offset(package.table[-1]), opened)}
        for name, (at, sentence) in flips.items():
            at += 19 if at == 0x381 else BLOCK - 1
            with open(image, "r+b") as file:
                file.seek(at)
                right = file.read(1)[0]
                file.seek(at)
                file.write(bytes([right ^ 1]))
                file.flush()
                expect("package", f"a bit of {name}, tables {copies} times", sentence)
                file.seek(at)
                file.write(bytes([right]))
        expect_whole("package", "package with all bits as they were", game)


def disc_entry(image, name):
    return image.index(bytes([len(name)]) + name.encode()) - 13


ENDED = "The disc image ended early while reading "
# Sentence, name of the entry, offset in it, new bytes.
DAMAGED_DISCS = [
    (ENDED + "long.bin.", "long.bin", 8, little(0xFFFFFFFF)),
    (ENDED + "long.bin.", "long.bin", 4, little(0xFFFFFFFF)),
    (ENDED + "levels.", "levels", 4, little(0x00FFFFFF)),
    (ENDED + "levels.", "levels", 8, little(0x04000001)),
]
# Name of the entry, offset in it, new bytes, what is missing afterwards.
ODD_DISCS = [
    *(("a", 13, bytes([1]) + name, {"a"}) for name in (b".", b"/", b":", b"\\", b"\n")),
    ("70", 14, b"..", {"textures/70"}),
]


def test_damaged_discs(small):
    (small / "textures/70").write_bytes(b"70")
    console_images.write_disc(small, new_image(), 0)
    whole = image.read_bytes()
    names = {str(path.relative_to(small)) for path in small.rglob("*")}
    for sentence, name, at, content in DAMAGED_DISCS:
        disc = bytearray(whole)
        at += disc_entry(disc, name)
        disc[at:at + len(content)] = content
        new_image().write_bytes(disc)
        expect("disc", f"disc with {content} in {name}", re.escape(sentence))
    for name, at, content, missing in ODD_DISCS:
        disc = bytearray(whole)
        at += disc_entry(disc, name)
        disc[at:at + len(content)] = content
        new_image().write_bytes(disc)
        expect("disc", f"disc with {content} in {name}", f"{TITLE:08X}")
        if {str(path.relative_to(into)) for path in into.rglob("*")} != names - missing:
            fail(f"disc with {content} in {name}: other files are missing than {missing}")
    disc = bytearray(whole)
    long = disc_entry(disc, "long.bin")
    for number in range(70):
        at = disc_entry(disc, str(number))
        disc[at + 4:at + 12] = disc[long + 4:long + 12]
    new_image().write_bytes(disc)
    expect("disc", "disc whose files share their sectors", ENDED + r"\d+\.")
    disc = bytearray(whole)
    leaf = disc_entry(disc, "Block.bin")
    disc[leaf:leaf + 2] = (leaf % SECTOR // 4).to_bytes(2, "little")
    new_image().write_bytes(disc)
    expect_whole("disc", "an entry that follows itself", small)
    disc = bytearray(whole)
    inner, outer = disc_entry(disc, "one"), disc_entry(disc, "media")
    disc[inner + 4:inner + 12] = disc[outer + 4:outer + 12]
    new_image().write_bytes(disc)
    expect("disc", "a folder that contains itself", f"{TITLE:08X}")
    if len(list(into.rglob("Block.bin"))) != 1:
        fail("a folder that contains itself is not unpacked once")
    new_image().write_bytes(whole[:-2 * SECTOR])
    expect("disc", "a cut disc", ENDED + r"[89]\.")  # two small files lie at its end
    new_image().write_bytes(whole[:0x10010])
    expect("disc", "a disc without its descriptor", "That file is not an Xbox 360 disc image.")


def mutate(chance, data, places):
    for _ in range(chance.randint(1, 4)):
        at = chance.choice(places)
        data[at] = chance.choice((0, 1, 0x7F, 0xFF, chance.randrange(256), data[at] ^ 1 << chance.randrange(8)))


def test_mutations(tiny):
    """Random damage, reproducible by its number."""
    refused = 0
    header = [*range(0x340, 0x348), *range(0x37B, 0x381), *range(0x395, 0x399), *range(0x3A9, 0x3AD)]
    packages = [Package(tiny, TITLE, copies, spread) for copies in (1, 2) for spread in (0, 171)]
    for number in range(200):
        chance = random.Random(number)
        package = copy.deepcopy(chance.choice(packages))
        part = chance.randrange(4)
        if part == 0:
            mutate(chance, package.header, header)
        elif part < 3:
            mutate(chance, package.content[package.table[0]], range(64 * len(list(tiny.rglob("*")))))
        for block in chance.sample(sorted(package.next), chance.randrange(3) if part else 1):
            package.next[block] = chance.choice((chance.randrange(package.count + 1), *package.next))
        package.write(new_image())
        refused += not re.fullmatch("[0-9A-F]{8}", unpack("package", f"mutated package {number}"))
    console_images.write_disc(tiny, new_image(), 0)
    whole = image.read_bytes()
    places = [range(0x10014, 0x1001C)]
    for path in tiny.rglob("*"):
        at = disc_entry(whole, path.name)
        places.append(range(at, at + 14 + len(path.name)))
    for number in range(200):
        chance, disc = random.Random(number), bytearray(whole)
        mutate(chance, disc, chance.choice(places))
        new_image().write_bytes(disc)
        refused += not re.fullmatch("[0-9A-F]{8}", unpack("disc", f"mutated disc {number}"))
    print(f"{refused} of 400 mutated images are refused")


def main():
    bare, small, game, tiny = (work / name for name in ("bare", "small", "game", "tiny"))
    (bare / "folder/empty").mkdir(parents=True)
    (bare / "folder/none.bin").touch()
    console_images.write_game(small, TITLE, 200_000)
    console_images.write_game(game, TITLE)
    (tiny / "folder/inner").mkdir(parents=True)
    (tiny / "default.xex").write_bytes(console_images.program(TITLE))
    (tiny / "folder/inner/file.bin").write_bytes(random.Random(1).randbytes(5 * BLOCK))
    (tiny / "folder/other.bin").write_bytes(b"other")
    test_whole(bare, small, game)
    test_damaged_packages(small)
    test_flipped_bits(game)
    test_damaged_discs(small)
    test_mutations(tiny)


try:
    main()
finally:
    shutil.rmtree(work, ignore_errors=True)
