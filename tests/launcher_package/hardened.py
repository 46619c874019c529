"""hardened.py FOLDER_OR_PROGRAM...: every program and library there that the set-up or the build has made binds its functions
before it runs, so that nothing can lead them elsewhere afterwards, and notices when its stack is overrun."""
import pathlib
import subprocess
import sys

AS_DEBIAN_HAS_THEM = ("libfmt.so.", "/xdelta3", "/overlay_toolchain/python/", "/overlay_toolchain/tcc/")
MADE_WHILE_PLAYING = "/bin/cache/"  # by whoever has played in the build's folder


def read(file, *words):
    return subprocess.run(["readelf", "-W", *words, file], check=True, capture_output=True, text=True).stdout


def faults(file):
    dynamic = read(file, "--dynamic")
    if "NOW" not in dynamic:
        yield f"{file} binds late"
    # A program that needs no libraries has no names for its functions either.
    if "(NEEDED)" in dynamic and "__stack_chk_fail" not in read(file, "--dyn-syms"):
        yield f"{file} doesn't watch its stack"


places = [pathlib.Path(word) for word in sys.argv[1:]]
files = [file for place in places for file in (place.rglob("*") if place.is_dir() else [place]) if file.is_file()]
programs = [file for file in files if file.open("rb").read(4) == b"\x7fELF"
            and not any(name in str(file) for name in (*AS_DEBIAN_HAS_THEM, MADE_WHILE_PLAYING))]
found = [fault for file in programs for fault in faults(file)]
print("\n".join(found) or f"{len(programs)} programs and libraries")
sys.exit(bool(found) or len(programs) < 10)
