"""Packs AppImages as a release does, and finds the launchers that run from them."""
import pathlib
import shutil
import subprocess

pack_script = pathlib.Path(__file__).parents[3] / "packaging/pack.sh"


def pack(runtime, file, program_folder, package):
    file.parent.mkdir(parents=True, exist_ok=True)
    subprocess.run([pack_script, runtime, file, program_folder, package / "lib", package / "share"], check=True,
                   stdout=subprocess.DEVNULL)


def make_for_newer_systems(program_folder, folder):
    """A copy of the launcher that asks the C library for what none has yet."""
    shutil.copytree(program_folder, folder / "bin")
    program = folder / "bin/PindleDashmireRecompiled"
    program.write_bytes(program.read_bytes().replace(b"GLIBC_2.34\0", b"GLIBC_2.99\0"))
    return folder / "bin"


def launchers(folder):
    """The programs that run from AppImages whose files lie below a folder, as files of /proc."""
    found = []
    for process in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            program = (process / "exe").readlink()
        except OSError:  # it has ended, or is the kernel's
            continue
        if program.is_relative_to(folder.resolve()):
            found.append(process / "exe")
    return found
