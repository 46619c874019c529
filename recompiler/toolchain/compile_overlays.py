#!/usr/bin/env python3
"""Compiles code that the game loaded while it ran. Reads what the game program has captured, the newest snapshot and
each older one once, puts the pieces of the same code together, and leaves a library with its list of functions for each
place where they lay. Its last line tells how many there were."""
import argparse
import base64
import hashlib
import json
import os
import struct
import subprocess
import sys
from binascii import crc32
from concurrent.futures import ThreadPoolExecutor

sys.dont_write_bytecode = True  # the toolchain stays as it was installed
from building import content, system_compiler, tcc_command, with_plain_stack, work_folder

RAM_BYTES_MAX = 0x800000
KERNEL_END = 0x10000  # a game changes some of the kernel's code, and adds its own; it stays until the end
KSEG0 = 0x80000000
SEGMENTS = {"kuseg": 0, "kseg0": KSEG0, "kseg1": 0xA0000000}
SUBFOLDERS = {0: "seg-kuseg", KSEG0: "", 0xA0000000: "seg-kseg1"}
ABI_MARKER = ".abi_0000001c.ok"
DIGEST = b"# vantrel overlay digest "  # begins a list; of the rest of it and the library
DAMAGE = Exception  # files of another shape raise anything, as does JSON that is nested too deeply


def arguments():
    parser = argparse.ArgumentParser()
    parser.add_argument("--captures", required=True, help="newest snapshot; older ones lie in the folder of this name with .d")
    parser.add_argument("--game-toml", required=True)
    parser.add_argument("--recompiler", required=True)
    parser.add_argument("--runtime-include", required=True)
    parser.add_argument("--project-root", help="folder of the toolchain")
    parser.add_argument("--out-dir", required=True, help="cache of libraries")
    parser.add_argument("--cps", action="store_true", help="functions hand calls to the program's dispatcher; the only form")
    parser.add_argument("--compiler", choices=["gcc", "tcc"], required=True)
    parser.add_argument("--gcc", help="C compiler instead of the one in PATH")
    parser.add_argument("--tcc")
    return parser.parse_args()


class Image:
    """Words that ran in one place, by address in their segment, and where jumps from outside led."""

    def __init__(self, segment, words=None, entries=()):
        self.segment, self.words, self.entries = segment, words or {}, set(entries)

    def belongs_to(self, start, content):
        """Whether a snapshot of RAM holds this code, or at least all of it that lies there."""
        common = [address for address in self.words if start <= address < start + 4 * len(content)]
        return common and all(content[(address - start) // 4] == self.words[address] for address in common)


def word(number):
    """A damaged file may name larger ones, which the generator refuses."""
    if not 0 <= number < 1 << 32:
        raise ValueError(f"{number:x} is no word")
    return number


def add_record(images, record):
    """Changes nothing for a damaged one."""
    data = base64.b64decode(record["bytes_b64"])
    start = int(record["load_addr"], 16) - KSEG0
    if not 0 <= start <= RAM_BYTES_MAX - len(data):
        raise ValueError(f"{record['load_addr']} is outside RAM")
    content = struct.unpack(f"<{len(data) // 4}I", data[:len(data) // 4 * 4])
    executed = [int(pc, 16) - KSEG0 for pc in record["executed_pcs"]]
    executed = [pc for pc in executed if 0 <= pc - start < 4 * len(content)]
    jumps = {segment: {word(int(pc, 16)) for pc in record["dispatch_entry_segments"].get(name, [])} for name, segment in SEGMENTS.items()}
    if not executed:
        return
    for segment, entries in jumps.items():
        if not entries and (segment != KSEG0 or any(jumps.values())):
            continue
        words = {segment + pc: content[(pc - start) // 4] for pc in executed}
        for image in images:
            if image.segment == segment and image.belongs_to(segment + start, content):
                image.words.update(words)
                image.entries |= entries
                break
        else:
            images.append(Image(segment, words, entries))


def read_captures(store, memory):
    """All images known so far; `memory` remembers them and the snapshots that they came from."""
    try:
        with open(memory) as file:
            known = json.load(file)
        images = [Image(int(i["segment"]), {word(int(a)): word(int(w)) for a, w in i["words"].items()},
                        (word(int(e)) for e in i["entries"])) for i in known["images"]]
        if not {image.segment for image in images} <= SUBFOLDERS.keys():
            raise ValueError("no such segment")
        read = set(known["read"])
    except DAMAGE:
        images, read = [], set()
    history = store + ".d"
    snapshots = [os.path.join(history, name) for name in sorted(os.listdir(history))] if os.path.isdir(history) else []
    for path in [p for p in snapshots if p.endswith(".json") and os.path.basename(p) not in read] + [store]:
        try:
            with open(path, "rb") as file:
                text = file.read()
            name = hashlib.sha256(text).hexdigest()
            if name not in read:
                for record in json.loads(text):
                    try:
                        add_record(images, record)
                    except DAMAGE as error:
                        print(f"{path}: a piece of code left out ({error})", flush=True)
            read |= {name} if path == store else {name, os.path.basename(path)}
        except DAMAGE as error:
            print(f"{path}: left out ({error})", flush=True)
    return images, read


def publish(path, content, folder):
    """Nobody ever sees a part of it, even after a power cut."""
    unfinished = os.path.join(folder, os.path.basename(path) + ".part")
    with open(unfinished, "wb") as file:
        file.write(content)
        file.flush()
        os.fsync(file.fileno())
    os.replace(unfinished, path)


def remember(memory, images, read, folder):
    known = {"read": sorted(read), "images": [{"segment": i.segment, "words": i.words, "entries": sorted(i.entries)} for i in images]}
    publish(memory, json.dumps(known).encode(), folder)


def digest_line(records, library):
    return DIGEST + hashlib.sha256(records + library).hexdigest().encode()


def intact(target):
    """Whether the library and its list are what was once written there."""
    try:
        line, _, records = content(target + ".ranges").partition(b"\n")
        return line == digest_line(records, content(target + ".so"))
    except OSError:
        return False


def generate(options, folder, images):
    """C sources and lists in the folder. Answers the cache's folder and what they are called, "-" for an image without code."""
    code = os.path.join(folder, "code.txt")
    with open(code, "w") as file:
        for image in images:
            file.write(f"image {image.segment:x}\n")
            file.writelines(f"w {address:x} {word:x}\n" for address, word in image.words.items())
            file.writelines(f"e {address:x}\n" for address in image.entries)
    with open(os.path.join(options.runtime_include, "overlay_interface.h")) as file:
        interface = file.read().split()[-1]
    result = subprocess.run([options.recompiler, "overlay", "--interface", interface, "--code", code, "--game-toml",
                             options.game_toml, "--compiler", options.compiler, "--out", folder],
                            stdout=subprocess.PIPE, text=True)
    if result.returncode:
        sys.exit(f"the generator failed with status {result.returncode}")
    place, *names = result.stdout.splitlines()
    return place, names


def compiler_command(options, folder):
    include = options.runtime_include
    if options.compiler == "tcc":
        return tcc_command(options.tcc, include)
    return [options.gcc or system_compiler(folder), "-std=gnu11", "-O1", "-foptimize-sibling-calls", "-fPIC", "-shared", "-fno-strict-aliasing", "-fwrapv", "-w",
            "-Werror=implicit-function-declaration", "-I" + include]


def holds(image, records):
    """Whether an image has all the code that a library's list tells of."""
    functions = records.split("\nF ")[1:]
    for function in functions:
        (_, checksum), *ranges = map(str.split, function.splitlines())
        words = [image.words.get(image.segment + int(start, 16) - KSEG0 + offset)
                 for _, start, length in ranges for offset in range(0, int(length, 16), 4)]
        if None in words or crc32(struct.pack(f"<{len(words)}I", *words)) != int(checksum, 16):
            return False
    return bool(functions)


def remove_outgrown(cache, standing, names):
    """Whenever more of some code has run, its library is made anew under another name. The earlier ones go; a game that is
    running may still use them."""
    for segment, subfolder in SUBFOLDERS.items():
        folder = os.path.join(cache, subfolder)
        for name in os.listdir(folder) if os.path.isdir(folder) else []:
            target, suffix = os.path.splitext(os.path.join(folder, name))
            if suffix != ".ranges" or os.path.basename(target) in names:
                continue
            try:
                records = content(target + suffix)
                if records.startswith(DIGEST) and any(i.segment == segment and holds(i, records.decode()) for i in standing):
                    for suffix in (".so", ".resident", ".ranges"):
                        if os.path.exists(target + suffix):
                            os.remove(target + suffix)
            except DAMAGE as error:
                print(f"{target}: left there ({error})", flush=True)


def main():
    options = arguments()
    options.out_dir = os.path.abspath(options.out_dir)
    done = {"ok": 0, "failed": 0, "skipped": 0}
    start_in = options.runtime_include if options.compiler == "tcc" else None
    with work_folder(options.out_dir) as folder:
        place, _ = generate(options, folder, [])
        cache = os.path.join(options.out_dir, place)
        os.makedirs(cache, exist_ok=True)
        memory = os.path.join(cache, "captures.json")
        images, read = read_captures(options.captures, memory)
        _, names = generate(options, folder, images)
        command = compiler_command(options, folder)

        libraries = [(image, name) for image, name in zip(images, names) if name != "-"]

        def build(item):
            image, name = item
            target, source = os.path.join(cache, SUBFOLDERS[image.segment], name), os.path.join(folder, name)
            if intact(target):
                return "skipped"
            os.makedirs(os.path.dirname(target), exist_ok=True)
            result = subprocess.run([*command, source + ".c", "-o", source + ".so"], cwd=start_in, stdout=subprocess.PIPE,
                                    stderr=subprocess.STDOUT, text=True)
            if result.returncode:
                print(f"{name}: {result.stdout[-800:]}", flush=True)
                return "failed"
            records, library = content(source + ".ranges"), content(source + ".so")
            if options.compiler == "tcc":
                library = with_plain_stack(library)
            if os.path.exists(target + ".so"):
                os.remove(target + ".so")
            if int(name[:8], 16) < KERNEL_END:
                publish(target + ".resident", b"vantrel bios resident shard v1\n", folder)
            publish(target + ".ranges", digest_line(records, library) + b"\n" + records, folder)
            publish(target + ".so", library, folder)  # last: nobody looks for a list without its library
            return "ok"

        with ThreadPoolExecutor(max(1, (os.cpu_count() or 2) // 2)) as pool:
            outcomes = list(pool.map(build, libraries))
        for outcome in outcomes:
            done[outcome] += 1
        for subfolder in {SUBFOLDERS[image.segment] for image, _ in libraries}:
            open(os.path.join(cache, subfolder, ABI_MARKER), "w").close()
        remove_outgrown(cache, [image for (image, _), outcome in zip(libraries, outcomes) if outcome != "failed"], set(names))
        if not done["failed"]:
            remember(memory, images, read, folder)
    print("PSX_SHARD_RESULT ok={ok} failed={failed} skipped={skipped}".format(**done), flush=True)
    sys.exit(done["failed"] > 0)


if __name__ == "__main__":
    main()
