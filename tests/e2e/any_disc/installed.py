"""installed.py INSTALL_GAME OUT: what ./run has installed when it opens the launcher, as one game after another is built."""
import pathlib
import shutil
import subprocess
import sys

install_game, out = map(pathlib.Path, sys.argv[1:])
build, data = out / "build", out / "data"
game = data / "pindle_dashmire/games/pindle_dashmire/game"
SAMPLE, OTHER, FOLDER = "PDMU-00001", "ABCD-12345", "WXYZ-00009"
# The launcher's part: it copies the disc whose path it is given.
LAUNCHER = f"""#!/bin/sh
[ "$1 $2 $3" = "--offline --test-install 0" ] && mkdir -p "{game}" && printf '{OTHER}\\n%s\\n' "$4" > "{game}/disc.txt"
"""


def put(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text)


def open_launcher(serial, disc):
    """With that game built, as ./run does it; answers the installed disc."""
    put(build / "launcher/catalogue/built_game.h", f'    {{"{serial}", "USA", ...}},\n')
    put(build / "launcher/catalogue/game.txt", f"Name\n{disc}\n")
    put(build / "bin/game.toml", "[game]\n" if serial == SAMPLE else 'disc = "somewhere"\n')
    subprocess.run(["bash", "-euo", "pipefail", "-c", 'source "$0"; install_game "$1" "$2"', install_game, build, data], check=True)
    return (game / "disc.txt").read_text().split() if game.exists() else None


shutil.rmtree(out, ignore_errors=True)
for file in "sample.cue", "sample.1.bin":
    put(build / "sample" / file, file)
put(build / "launcher_package/bin/PindleDashmireRecompiled", LAUNCHER)
(build / "launcher_package/bin/PindleDashmireRecompiled").chmod(0o755)
assert open_launcher(SAMPLE, "sample.cue") == [SAMPLE, "sample.cue"]
assert open_launcher(OTHER, "/discs/other.cue") == [OTHER, "/discs/other.cue"], "the disc that was given is not installed"
put(game / "own", "the player has no other copy")
assert open_launcher(SAMPLE, "sample.cue") == [SAMPLE, "sample.cue"], "nothing leads back to the sample"
assert open_launcher(OTHER, "/moved/away.cue") == [OTHER, "/discs/other.cue"] and (game / "own").exists(), "an installed disc is lost"
assert open_launcher(FOLDER, "") is None, "a game without a disc has one"
