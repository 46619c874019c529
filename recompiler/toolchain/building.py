"""What the builders of overlays and of BIOS modules share: a folder to work in and the player's compiler."""
import contextlib
import os
import shutil
import signal
import struct
import subprocess
import sys


def runs(process):
    try:
        os.kill(process, 0)
    except ProcessLookupError:
        return False
    except OSError:
        pass  # somebody else's
    return True


def content(path):
    with open(path, "rb") as file:
        return file.read()


@contextlib.contextmanager
def work_folder(parent):
    """A folder of this process, gone afterwards. Those that killed builders have left go, too."""
    def left(name):
        return name.startswith("work.") and name[5:].isdigit() and not runs(int(name[5:]))

    signal.signal(signal.SIGTERM, lambda *_: sys.exit("ended early"))
    os.makedirs(parent, exist_ok=True)
    for name in filter(left, os.listdir(parent)):
        shutil.rmtree(os.path.join(parent, name), ignore_errors=True)
    folder = os.path.join(parent, f"work.{os.getpid()}")
    os.makedirs(folder, exist_ok=True)
    try:
        yield folder
    finally:
        shutil.rmtree(folder, ignore_errors=True)


def system_compiler(work):
    """One that builds a library: some systems have a compiler without the C library's headers."""
    for folder in os.environ.get("PATH", "").split(":"):
        for name in ("gcc", "cc", "clang"):
            compiler = os.path.join(folder, name)
            if folder and os.access(compiler, os.X_OK) and not subprocess.call(
                    [compiler, "-shared", "-fPIC", "-include", "string.h", "-xc", os.devnull, "-o", os.path.join(work, "probe")],
                    stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL):
                return compiler
    sys.exit("no C compiler found that can build")


def tcc_command(program, include):
    """For a library, on machines without the C library's headers. To be started in the folder `include`: it takes the paths of
    others apart at colons, which the player's may have."""
    home = os.path.relpath(os.path.realpath(os.path.dirname(program)), os.path.realpath(include))
    return [os.path.abspath(program), "-B" + home, "-nostdinc", "-nostdlib", "-shared", "-I.", "-Ifreestanding",
            "-I" + os.path.join(home, "include")]


def with_plain_stack(library):
    """The bundled compiler doesn't say that a library needs no executable stack, and new systems then refuse to load it."""
    place, size, count = struct.unpack_from("<Q", library, 0x20)[0], *struct.unpack_from("<HH", library, 0x36)
    headers, gnu_stack, readable_writable = library[place:place + size * count], 0x6474E551, 6
    padded = library + bytes(-len(library) % 8)
    header = padded[:0x20] + struct.pack("<Q", len(padded)) + padded[0x28:0x38] + struct.pack("<H", count + 1)
    return header + padded[len(header):] + headers + struct.pack("<II6Q", gnu_stack, readable_writable, 0, 0, 0, 0, 0, 16)
