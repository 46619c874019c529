"""widescreen.py GAME_FOLDER SCRIPTED_GAME DISC OUT: the menu and the race on displays from 4:3 to 32:9, drawn wider and
squashed by a fixed ratio, in software and with OpenGL. The wider race must show more than the console's, and that unchanged
in its middle, until the menu is there again. Pictures stay in OUT."""
import collections
import concurrent.futures
import re
import shutil
import sys

from game_window import Display
from scripted_game import Run, picture, prepare


def show(name, first, last):
    return [f"{frame} shot {name}{frame}.png" for frame in range(first, last)]


SCRIPT = ["100 shot menu.png", "102 save 1", "104 forward 1", "250 1 cross", "260 1", "500 1 cross", "660 forward 0",
          "700 seen before.png", "720 seen seen.png", "730 shot race.png", "732 save 0", "736 load 0", *show("loaded", 737, 744),
          "744 load 1", "750 load 0", *show("loaded", 751, 760),  # from the race, and from the menu
          "762 1 start", "766 1", "772 1 down", "776 1", "782 1 down", "786 1", "792 1 cross", "796 1",  # back to the menu
          *show("left", 792, 830), "834 quit"]
FIXED = {"[widescreen]\n": "[widescreen]\nnative_wide = false\n"}
HUD_STAYS = {"nw_left_hud_packet_lo": "# nw_left_hud_packet_lo", "nw_left_hud_packet_hi": "# nw_left_hud_packet_hi"}
CHOICE = """format_version = 2
[[feature]]
package_id = "pindle.pc"
id = "widescreen"
enabled = true
"""
out = prepare(sys.argv[1:])
mods = out / "mods"  # a player's, who has chosen the wider view
shutil.copytree(Run.source / "mods/bundled", mods / "bundled")
(mods / "state.toml").write_text(CHOICE)


def play(aspect, mode, renderer="software"):
    num, den = aspect.split(":")
    name = f"{num}x{den}_{mode}" + ("_opengl" if renderer == "opengl" else "")
    chosen = {"folders": {"mods": mods}, "script": SCRIPT} if aspect == "16:9" else {
        "script": [f"mod aspect {num} {den}", *SCRIPT]}
    run = Run(name, **chosen, described={"fixed": FIXED, "unmoved": HUD_STAYS}.get(mode),
              settings=f"[video]\nrenderer = '{renderer}'\nwindow_width = 960\nantialiasing = false\n",
              PSX_FAST_FORWARD_SPEED="max", PSX_GEOMETRY_CORRECTION=str(int(mode == "unmoved"))).play(display.name)
    for part in "menu", "race", "seen":
        shutil.copy(run.folder / f"{part}.png", out / f"{name}_{part}.png")
    before, after = map(int, re.findall(r"(\d+) pieces shown", run.log))
    run.pieces = (after - before) // 10  # the game draws every second frame
    return run


def middle_row(path):
    _, height, rows = picture(path)
    return rows[height // 2]


def bars(path):
    """How much of the picture's width is black at its sides, from a row in the middle."""
    row = middle_row(path)
    return sum(not any(row[x:x + 3]) for x in range(0, len(row), 3)) * 3 / len(row)


def sky_at_edge(path):
    """Whether a row of the sky begins with the colour that most of it has."""
    _, height, rows = picture(path)
    row = rows[height // 6]
    return collections.Counter(row[x:x + 3] for x in range(0, len(row), 3)).most_common(1)[0][0] == row[:3]


with Display(1280, 960) as display, concurrent.futures.ThreadPoolExecutor(4) as pool:
    cases = [("4:3", "wider"), ("16:9", "wider"), ("21:9", "wider"), ("32:9", "wider"), ("16:9", "fixed"), ("21:9", "fixed"),
             ("16:9", "unmoved"), ("16:9", "wider", "opengl")]
    runs = dict(zip(cases, pool.map(lambda case: play(*case), cases)))

plain = runs["4:3", "wider"]
width, height, console = picture(plain.folder / "seen.png")
for case, run in runs.items():
    wide, _, rows = picture(run.folder / "seen.png")
    print(f"{' '.join(case):20} {wide} columns, {run.pieces} pieces in a picture, {run.pieces - plain.pieces} of them outside "
          "the console's")
    if case == ("4:3", "wider"):
        continue
    assert run.pieces > plain.pieces, "a wider display shows no more of the race"
    assert bars(run.folder / "race.png") < 0.01, "the race doesn't fill the display"
    assert bars(run.folder / "menu.png") > 0.2, "the menu is stretched"
    loaded = sorted(run.folder.glob("loaded*.png"))
    assert len(loaded) > 8 and all(bars(path) < 0.01 for path in loaded), "a loaded race is narrow at first"
    left = [middle_row(path) for path in sorted(run.folder.glob("left*.png"))]
    narrow = [row for row in left if not any(row[:30])]
    assert 0 < len(narrow) < len(left) and set(narrow) == {middle_row(run.folder / "menu.png")}, "the race ends narrow"
    if case[0] == "32:9":
        assert sky_at_edge(run.folder / "race.png"), "the sky is too narrow"
    if case[1] == "unmoved":  # the HUD stands where the game puts it; exact positions change nothing at this size
        margin = (wide - width) // 2
        assert margin == (width * int(case[0][:2]) // 12 - width) // 2, margin
        assert [row[3 * margin:3 * (margin + width)] for row in rows] == console, "the console's picture has changed"
