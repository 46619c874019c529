"""launcher_files.py PROGRAM OUT: files as players leave them, choices made in the launcher, and what the game reads
after Play. The files before and after stay in OUT, the table in OUT/table.txt."""
import pathlib
import re
import shutil
import subprocess
import sys
import tomllib

program, out = map(pathlib.Path, sys.argv[1:])

BY_HAND = """# My settings. Don't touch!
turbo = "no"   # an old name

[ video ] # the picture
  monitor=0\t# the big one
"vsync" = "off"      # tears, but quick
# crt_filter = "crt"
turbo_loads = true   # impatient

[audio]
volume = 35 # neighbours
list = [ 1, # one
  2 ]

[mine]
volume = 3
"""
MODS = """format_version = 2

# from the forum
[[package]]
id = "snow.tracks"

[[feature]]
package_id = "snow.tracks"
id = "snow"
enabled = true # always
"""
CASES = {  # name: (settings.toml before, choices, what the game must read)
    "first start": (None, [], {"fullscreen": "1", "window_width": "1920", "vsync": "1", "volume": "100"}),
    "by hand": (BY_HAND, ["vsync=adaptive", "volume=80", "window_mode=windowed"],
                {"vsync": "-1", "volume": "80", "fullscreen": "0", "turbo_loads": "1"}),
    "Windows": (BY_HAND.replace("\n", "\r\n"), ["scanlines=35"], {"scanline_strength": "0.35", "scanlines": "1"}),
    "picture": (None, ["resolution=2160", "upscaler=fsr", "mod.widescreen=false", "screen_filter=trinitron",
                       "texture_filtering=true", "antialiasing=off", "sharpen=20", "brightness=120"],
                {"window_width": "2880", "internal_resolution": "1440", "upscaler": "1", "crt_filter": "3",
                 "texture_filtering": "1", "fxaa": "0", "sharpen": "20", "brightness": "120", "fmv_fill": "0"}),
    "players": (None, ["p1_input=keyboard", "deadzone=50", "audio_latency=safe", "spu_hq=true"],
                {"p1_device": "keyboard", "p2_device": "gamepad", "deadzone": "16383", "latency_ms": "180", "spu_hq": "1"}),
    "nonsense": (BY_HAND, ['vsync=a" b', "screen_filter=\\", "volume=loud", "scanlines=-3", "monitor=-1",
                           'mod.draw-distance.distance="]'],
                 {"vsync": "1", "crt_filter": "0", "volume": "100", "scanlines": "0", "monitor": "0"}),
}


def comments(text):
    return re.findall(r"#[^\r\n]*", text)


def play(folder, choices):
    answer = subprocess.run([program, folder, *choices], capture_output=True, text=True, check=True).stdout
    return dict(line.split(" = ", 1) for line in answer.splitlines())


def check(name, before, choices, wanted):
    folder = out / name.replace(" ", "_")
    (folder / "mods").mkdir(parents=True)
    if before:
        (folder / "before.toml").write_bytes(before.encode())
        (folder / "settings.toml").write_bytes(before.encode())
        (folder / "mods/state.toml").write_text(MODS)
    read = play(folder, choices)
    wanted = wanted | {"saved": "1", "written": "1", "readable": "1", "skip_launcher": "1"}
    wrong = [f"{key}: {read[key]}, not {value}" for key, value in wanted.items() if read[key] != value]
    after = (folder / "settings.toml").read_text()
    document = tomllib.loads(after)
    tomllib.loads((folder / "chosen.toml").read_text())
    features = {feature["id"]: feature for feature in tomllib.loads((folder / "mods/state.toml").read_text())["feature"]}
    if features["draw-distance"]["values"] != {"distance": "far"}:
        wrong.append(f"draw distance: {features['draw-distance']}")
    if before:
        if comments(after) != comments(before):
            wrong.append(f"comments: {comments(after)}")
        if document["mine"] != {"volume": 3} or document["audio"]["list"] != [1, 2] or document["turbo"] != "no":
            wrong.append("settings of the player's own are gone")
        if not features["snow"]["enabled"] or not (folder / "mods/state.toml").read_text().startswith(MODS):
            wrong.append("the player's mod is gone")
    play(folder, [])
    if (folder / "settings.toml").read_text() != after:
        wrong.append("a second Play changes the file")
    return read, wrong


shutil.rmtree(out, ignore_errors=True)
rows, failed = [], []
for name, (before, choices, wanted) in CASES.items():
    read, wrong = check(name, before, choices, wanted)
    rows += [f"{name}: {' '.join(choices) or 'nothing chosen'}", *(f"    {key} = {value}" for key, value in read.items()), ""]
    failed += [f"{name}: {text}" for text in wrong]
(out / "table.txt").write_text("\n".join(rows))
print("\n".join(rows))
sys.exit("\n".join(failed) or None)
