"""Copies of the game folder as the build makes it. What somebody who played there has left stays behind: settings, saves,
chosen mods, reports, compiled libraries."""
import fnmatch
import pathlib
import shutil

PROGRAM = "Pindle_Dashmire_Recompiled"
BUILT = {
    ".": (PROGRAM, "game.toml", ".gitignore", "lib*.so.*", "xdelta3", "assets", "bios", "mods", "overlay_toolchain", "translations"),
    "bios": ("openbios.bin",),
    "mods": ("bundled",),
}


def copy_game_folder(source, folder, without=("overlay_toolchain",), **options):
    """`options` are those of shutil.copytree."""
    def left_by_players(parent, names):
        built = BUILT.get(str(pathlib.Path(parent).relative_to(source)), ("*",))
        return [name for name in names if name in without or not any(fnmatch.fnmatch(name, pattern) for pattern in built)]
    shutil.copytree(source, folder, symlinks=True, ignore=left_by_players, **options)
