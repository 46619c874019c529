"""scene.py GAME_FOLDER SCRIPTED_GAME DISC OUT DESCRIPTION: a game that nobody has described, as a player sees it with the
settings that are on from the start. Its sky fills a wide display, and no sky shows through its wall. Pictures stay in OUT."""
import pathlib
import shutil
import sys

from game_folder import copy_game_folder
from game_window import Display
from scripted_game import Run, picture, prepare

out = prepare(sys.argv[1:5])
described = out / "described"  # the game folder, as the build makes it from a disc
copy_game_folder(Run.source, described, ("mods", "translations"))
shutil.copy(sys.argv[5], described)
shutil.copytree(Run.source / "mods/bundled", out / "mods/bundled")
(out / "mods/state.toml").write_text("format_version = 2\n[[feature]]\npackage_id = 'pindle.pc'\nid = 'widescreen'\nenabled = true\n")
Run.source = described


def rows_of(name, settings, display):
    run = Run(name, settings=settings, script=["200 shot scene.png", "204 quit"], folders={"mods": out / "mods"}).play(display)
    width, _, rows = picture(run.folder / "scene.png")
    return width, [[row[3 * x:3 * x + 3] for x in range(width)] for row in rows]


def check(name, settings, display):
    width, rows = rows_of(name, settings, display)
    height = len(rows)
    dark = [x for x in range(width) if not any(rows[height // 20][x])]
    assert not dark, f"{name}: no sky in the columns {dark[0]} to {dark[-1]}"
    wall = []
    for row in rows[height * 2 // 5:height * 3 // 5]:
        red = [x for x, (r, g, b) in enumerate(row) if r > 200 and b < 60]
        assert len(red) > width // 4, f"{name}: the wall is missing"
        wall.append(red[-1] - red[0] + 1 - len(red))
    print(f"{name}: {max(wall)} of {width} columns in the wall show the sky")
    assert max(wall) == 0, f"{name}: the wall has a crack"


with Display(1280, 720) as screen:
    for renderer in "software", "opengl":  # with what the launcher has on from the start
        check(renderer, f"[video]\nrenderer = '{renderer}'\ngeometry_correction = true\n", screen.name)
