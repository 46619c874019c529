"""make_mods.py NM ELF EXE TRACK COURSE OTHER_TRACK MODS: mods for the sample game, made from the program and its disc.
TRACK is the disc's first one, COURSE another COURSE.BIN for it, OTHER_TRACK the track of another disc, which one of the
mods makes of the first."""
import hashlib
import pathlib
import shutil
import subprocess
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parent.parent))
from program import Program  # noqa: E402

nm, elf, exe, track, course, other_track, mods = sys.argv[1:]
program = Program(nm, elf, exe)
disc = pathlib.Path(track).read_bytes()
installed = pathlib.Path(mods, "installed")
shutil.rmtree(installed, ignore_errors=True)


def sha256(content):
    return hashlib.sha256(content).hexdigest()


def add(name, title, text, files=None, feature="", game="PINDLE_SAMPLE"):
    """A package with one feature, or without any: then it is switched on as a whole."""
    folder = installed / name / "1.0.0"
    folder.mkdir(parents=True)
    for file, content in (files or {}).items():
        (folder / file).write_bytes(content)
    disc_line = f'disc_sha256 = "{sha256(disc)}"\n' if "[[overlay]]" in text else ""
    feature = feature and f'\n[[feature]]\nid = "{feature}"\nname = "{title}"\n'
    (folder / "manifest.toml").write_text(f"""format_version = 7
id = "{name}"
version = "1.0.0"
name = "{title}"

[[target]]
game_id = "{game}"
{disc_line}{feature}{text}""")


def number(feature, name, label, low, high, default):
    return f"""
[[option]]
feature = "{feature}"
id = "{name}"
label = "{label}"
type = "integer"
min = {low}
max = {high}
default = {default}
"""


def patch(feature, address, change, count=4):
    """A change of the program, which happens only where its bytes are as they were built."""
    return f"""
[[patch]]
feature = "{feature}"
target = "main_exe"
address = 0x{address:08X}
expected = "{program.bytes_at(address, count).hex()}"
{change}
"""


def find_file(name):
    """The file's place among the bytes that the disc's sectors hold, and its content."""
    record = disc.index(name.encode() + b";1") - 33
    first, size = (int.from_bytes(disc[record + at : record + at + 4], "little") for at in (2, 10))
    sectors = (disc[2352 * at + 24 : 2352 * at + 24 + 2048] for at in range(first, first + (size + 2047) // 2048))
    return first * 2048, b"".join(sectors)


top_speed = program.find_number("car_move", 900)
add("sample.top-speed", "Top speed",
    number("top-speed", "speed", "Speed", 100, 2000, 400)
    + patch("top-speed", top_speed, 'replace_from = {option = "speed", encoding = "u16le"}'), feature="top-speed")

add("sample.bar-colour", "Colour of the speed bar",
    number("bar", "colour", "Blue, green and red, a byte each", 0, 0xFFFFFF, 0xFF4040)
    + patch("bar", program.find_number("race_draw_panel", 0x28A0FF),
            'replace_from = {option = "colour", encoding = "mips_lui_ori_u32"}', 8), feature="bar")

title = "PINDLE DASHMIRE"
add("sample.title", "Another title",
    number("title", "last", "Its last letter, as a number", ord("A"), ord("Z"), ord("A"))
    + patch("title", program.find_text(title), f"""fields = [
  {{offset = 0, replace = "{b'S'.hex()}"}},
  {{offset = 3, replace = "{b'G'.hex()}"}},
  {{offset = 14, option = "last", encoding = "u8"}},
]""", len(title)), feature="title")

offset, stock = find_file("COURSE.BIN")
payload = pathlib.Path(course).read_bytes()
add("sample.five-corners", "A course with five corners", f"""
[[overlay]]
feature = "course"
target = "disc_user"
offset = {offset}
file = "COURSE.BIN"
sha256 = "{sha256(payload)}"
expected_sha256 = "{sha256(stock[:len(payload)])}"
""", {"COURSE.BIN": payload}, feature="course")

difference = pathlib.Path(mods, "disc.xdelta")
subprocess.run(["xdelta3", "-e", "-f", "-s", track, other_track, difference], check=True)
other = pathlib.Path(other_track).read_bytes()
add("sample.other-disc", "Another disc, with the same course", f"""
[[derived_disc]]
patch = "disc.xdelta"
patch_sha256 = "{sha256(difference.read_bytes())}"
output_size = {len(other)}
output_sha256 = "{sha256(other)}"
""", {"disc.xdelta": difference.read_bytes()})
difference.unlink()

for name, value, game in (("sample.limit-200", 200, "PINDLE_SAMPLE"), ("sample.limit-300", 300, "PINDLE_SAMPLE"),
                          ("sample.other-game", 300, "PINDLE_KARTS")):
    instruction = value.to_bytes(2, "little") + program.bytes_at(top_speed)[2:]
    add(name, f"Speed limit {value}", patch("speed-limit", top_speed, f'replace = "{instruction.hex()}"'),
        feature="speed-limit", game=game)
