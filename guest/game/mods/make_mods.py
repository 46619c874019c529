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


def add(name, title, text, files=None, game="PINDLE_SAMPLE", version=7):
    folder = installed / name / "1.0.0"
    folder.mkdir(parents=True)
    for file, content in (files or {}).items():
        (folder / file).write_bytes(content)
    (folder / "manifest.toml").write_text(f"""format_version = {version}
id = "{name}"
version = "1.0.0"
name = "{title}"

[[target]]
game_id = "{game}"
{text}""")


def place(address, count=4):
    return f'target = "main_exe"\naddress = 0x{address:08X}\nexpected = "{program.bytes_at(address, count).hex()}"'


def speed_limit(value):
    return f"""
[[feature]]
id = "speed-limit"
name = "Speed limit"

[[patch]]
feature = "speed-limit"
{place(top_speed)}
replace = "{value.to_bytes(2, "little").hex()}{program.bytes_at(top_speed)[2:].hex()}"
"""


def find_file(name):
    """The file's place among the bytes that the disc's sectors hold, and its content."""
    record = disc.index(name.encode() + b";1") - 33
    first, size = (int.from_bytes(disc[record + at : record + at + 4], "little") for at in (2, 10))
    sectors = (disc[2352 * at + 24 : 2352 * at + 24 + 2048] for at in range(first, first + (size + 2047) // 2048))
    return first * 2048, b"".join(sectors)


top_speed = program.find_number("car_move", 900)
add("sample.top-speed", "Top speed", f"""
[[feature]]
id = "top-speed"
name = "Top speed"

[[option]]
feature = "top-speed"
id = "speed"
label = "Speed"
type = "integer"
min = 100
max = 2000
default = 400

[[patch]]
feature = "top-speed"
{place(top_speed)}
replace_from = {{option = "speed", encoding = "u16le"}}
""")

add("sample.bar-colour", "Colour of the speed bar", f"""
[[feature]]
id = "bar"
name = "Colour of the speed bar"

[[option]]
feature = "bar"
id = "colour"
label = "Blue, green and red, a byte each"
type = "integer"
min = 0
max = 0xFFFFFF
default = 0xFF4040

[[patch]]
feature = "bar"
{place(program.find_number("race_draw_panel", 0x28A0FF), 8)}
replace_from = {{option = "colour", encoding = "mips_lui_ori_u32"}}
""")

title = "PINDLE DASHMIRE"
add("sample.title", "Another title", f"""
[[feature]]
id = "title"
name = "Another title"

[[option]]
feature = "title"
id = "last"
label = "Its last letter, as a number"
type = "integer"
min = 65
max = 90
default = 65

[[patch]]
feature = "title"
{place(program.find_text(title), len(title))}
fields = [
  {{offset = 0, replace = "{b'S'.hex()}"}},
  {{offset = 3, replace = "{b'G'.hex()}"}},
  {{offset = 14, option = "last", encoding = "u8"}},
]
""")

offset, stock = find_file("COURSE.BIN")
payload = pathlib.Path(course).read_bytes()
add("sample.three-corners", "Three corners", f"""disc_sha256 = "{sha256(disc)}"

[[feature]]
id = "course"
name = "A course with three corners"

[[overlay]]
feature = "course"
target = "disc_user"
offset = {offset}
file = "COURSE.BIN"
sha256 = "{sha256(payload)}"
expected_sha256 = "{sha256(stock[:len(payload)])}"
""", {"COURSE.BIN": payload})

patch = pathlib.Path(mods, "patch")
subprocess.run(["xdelta3", "-e", "-f", "-s", track, other_track, patch], check=True)
other = pathlib.Path(other_track).read_bytes()
add("sample.five-corners", "Another disc, with five corners", f"""
[[derived_disc]]
patch = "disc.xdelta"
patch_sha256 = "{sha256(patch.read_bytes())}"
output_size = {len(other)}
output_sha256 = "{sha256(other)}"
""", {"disc.xdelta": patch.read_bytes()})
patch.unlink()

add("sample.limit-200", "Speed limit 200", speed_limit(200))
add("sample.limit-300", "Speed limit 300", speed_limit(300))
add("sample.other-game", "For another game", speed_limit(300), game="PINDLE_KARTS")
