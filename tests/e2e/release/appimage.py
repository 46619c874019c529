"""Packs AppImages as a release does, and finds the launchers that run from them."""
import pathlib
import subprocess

pack_script = pathlib.Path(__file__).parents[3] / "packaging/pack.sh"


def pack(runtime, file, program_folder, package):
    file.parent.mkdir(parents=True, exist_ok=True)
    subprocess.run([pack_script, runtime, file, program_folder, package / "lib", package / "share"], check=True,
                   stdout=subprocess.DEVNULL)


def launchers(folder):
    """The programs that run from AppImages whose files lie below a folder, as files of /proc."""
    found = []
    for process in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            program = (process / "exe").readlink()
        except OSError:  # it has ended, or is the kernel's
            continue
        if program.is_relative_to(folder):
            found.append(process / "exe")
    return found
