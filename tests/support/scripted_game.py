"""Starts of the game program with a script for hands (tests/e2e/settings/scripted_hands.cpp), each in a folder of its own,
and the pictures that it leaves there."""
import os
import pathlib
import shutil
import subprocess
import sys
import zlib

from game_folder import PROGRAM, copy_game_folder

TITLE = 100  # a frame in which the title screen stands


class Run:
    """One start of the game; the fields say what is chosen where. `folders` come beside the program, by their names."""

    source = program = disc = out = None  # from the command line, see prepare

    def __init__(self, name, game="", settings="", script=(f"{TITLE} shot title.png", f"{TITLE + 4} quit"), words=(),
                 folders=None, disc=None, described=None, **variables):
        self.name, self.game, self.settings = name, game, settings
        self.disc = disc or self.disc
        self.script, self.words, self.variables, self.folders = script, words, variables, folders or {}
        self.described = described or {}  # texts of the description, by what they take the place of

    def launch(self, display, **options):
        """The process; options are Python's for it."""
        folder = self.folder = self.out / self.name.replace(" ", "_")
        copy_game_folder(self.source, folder, (PROGRAM, "game.toml", "mods", "overlay_toolchain", "translations"),
                         copy_function=os.link)
        for name, content in self.folders.items():
            shutil.copytree(content, folder / name, dirs_exist_ok=True)
        os.link(self.program, folder / "game")  # a copy could still be open for writing in another start's child
        description = (self.source / "game.toml").read_text() + self.game
        for old, new in self.described.items():
            assert old in description, old
            description = description.replace(old, new, 1)
        (folder / "game.toml").write_text(description)
        (folder / "settings.toml").write_text(self.settings)
        (folder / "script").write_text("\n".join(self.script) + "\n")
        environment = {name: value for name, value in os.environ.items()
                       if not name.startswith(("PSX_", "LD_", "SDL_", "VANTREL_"))}
        environment |= {"DISPLAY": display, "GAME_SCRIPT": str(folder / "script"), "SDL_AUDIO_DRIVER": "dummy",
                        "ASAN_OPTIONS": "detect_leaks=0", "PSX_LOW_LATENCY_INPUT": "0"} | self.variables
        with open(folder / "log.txt", "w") as log:
            return subprocess.Popen([folder / "game", "--disc", self.disc, *self.words], cwd=folder, env=environment,
                                    stdout=log, stderr=subprocess.STDOUT, **options)

    def start(self, display):
        with self.launch(display) as process:
            try:
                self.status = process.wait(600)
            finally:
                process.kill()
        self.log = (self.folder / "log.txt").read_text()
        return self

    def play(self, display):
        """A start that must end well."""
        if self.start(display).status:
            sys.exit(f"{self.name} ended with status {self.status}: {self.folder}/log.txt")
        return self


def prepare(words):
    """GAME_FOLDER SCRIPTED_GAME DISC OUT; answers the last, which is emptied."""
    Run.source, Run.program, Run.disc, Run.out = (pathlib.Path(word).absolute() for word in words)
    shutil.rmtree(Run.out, ignore_errors=True)
    Run.out.mkdir(parents=True)
    return Run.out


def picture(path):
    """Width, height and the rows of an uncompressed PNG."""
    data = path.read_bytes()
    width, height = int.from_bytes(data[16:20], "big"), int.from_bytes(data[20:24], "big")
    length = int.from_bytes(data[33:37], "big")
    rows = zlib.decompress(data[41:41 + length])
    return width, height, [rows[y * (3 * width + 1) + 1:(y + 1) * (3 * width + 1)] for y in range(height)]
