"""cache.py GAME.TOML TOOLCHAIN FOLDER: what the overlay compiler leaves in its cache when more and more of the same code has
run, when other code has run in its place, and when its own files are damaged."""
import base64
import json
import pathlib
import re
import shutil
import struct
import subprocess
import sys

description, toolchain, out = map(pathlib.Path, sys.argv[1:])
shutil.rmtree(out, ignore_errors=True)
captures, history = out / "captures.json", out / "captures.json.d"
history.mkdir(parents=True)
PLACE, FUNCTION_BYTES = 0x800C8000, 12


def record(sum, functions):
    """Functions that add a number to their argument; the first ones have run."""
    code = struct.pack("<3I", 0x24820000 | sum, 0x03E00008, 0) * 8  # addiu v0, a0, sum; jr ra; nop
    entries = [f"0x{PLACE + n * FUNCTION_BYTES:08X}" for n in range(functions)]
    return {"load_addr": f"0x{PLACE:08X}", "bytes_b64": base64.b64encode(code).decode(),
            "executed_pcs": [f"0x{PLACE + at:08X}" for at in range(0, functions * FUNCTION_BYTES, 4)],
            "dispatch_entry_segments": {"kuseg": [], "kseg0": entries, "kseg1": []}}


def compile_cache():
    """How many libraries were made, and how many functions each library of the cache has."""
    end = subprocess.run([toolchain / "python/bin/python3", toolchain / "compile_overlays.py", "--captures", captures, "--game-toml",
                          description, "--recompiler", toolchain / "vantrel-game", "--runtime-include", toolchain / "include",
                          "--out-dir", out / "cache", "--compiler", "gcc"], text=True, stdout=subprocess.PIPE)
    print(end.stdout, end="")
    assert end.returncode == 0
    lists = list(out.glob("cache/*/gcc/*/*/*.ranges"))
    assert {path.stem for path in lists} == {path.stem for path in out.glob("cache/*/gcc/*/*/*.so")}
    made = int(re.search(r"ok=(\d+) failed=0", end.stdout)[1])
    return made, sorted(len(re.findall("^F ", path.read_text(), re.M)) for path in lists)


def compile_captures(*records):
    captures.write_text(json.dumps(records))
    return compile_cache()


assert compile_captures(record(1, 2)) == (1, [2])
cache = next(out.glob("cache/*/gcc/*/*"))
shutil.copytree(cache, out / "earlier")
assert compile_captures(record(1, 5)) == (1, [5]), "the smaller library has had its day"
for file in (out / "earlier").glob("0*"):
    shutil.copy(file, cache)
assert compile_captures(record(1, 5)) == (0, [5]), "so it has in caches that are full of them"
assert compile_captures(record(2, 3)) == (1, [3, 5]), "what else has stood there stays"

# Numbers that no machine word holds are JSON like any other.
memory, whole = cache / "captures.json", (cache / "captures.json").read_text()
for number, larger in ((r'"segment": ', "9"), (r'"words": {"', "99"), (r'"words": {"\d+": ', "99"), (r'"entries": \[', "99")):
    memory.write_text(re.sub(number, lambda found: found[0] + larger, whole, count=1))
    assert compile_cache()[1] == [3, 5], f"{number}: the compiler works on"
odd = record(3, 2)
odd["dispatch_entry_segments"]["kseg0"][0] = "0x9800C8000"
(history / "1.json").write_text(json.dumps([odd, record(5, 6)]))
(history / "2.json").write_text(json.dumps([record(3, 2) | {"load_addr": "0x9800C8000"}]))
(history / "3.json").write_text("[" * 100000)
assert compile_captures(record(4, 4)) == (2, [3, 4, 5, 6]), "what stands beside a damaged piece is compiled, too"
