"""interface_name.py SCRIPT COMPILER RUNTIME: a reworded comment keeps every player's compiled code, a change of what that
code sees does not."""
import pathlib
import shutil
import subprocess
import sys
import tempfile

script, compiler, runtime = sys.argv[1:]


def name(folder):
    out = folder / "made" / "overlay_interface.h"
    subprocess.run([sys.executable, script, out, compiler, folder / "runtime", "processor/recompiled/overlay_binding.h",
                    "processor/recompiled/instruction_forms.h"], check=True)
    return out.read_text()


with tempfile.TemporaryDirectory() as place:
    folder = pathlib.Path(place)
    shutil.copytree(runtime, folder / "runtime", ignore=shutil.ignore_patterns("*.cpp"))
    first = name(folder)
    clock = folder / "runtime" / "board" / "clock.h"
    text = clock.read_text()
    clock.write_text(text.replace("// ", "// Reworded: ").replace(";\n", ";\n\n"))
    (folder / "runtime" / "sound" / "spu.h").write_text("no code of overlays includes this")
    assert name(folder) == first, "comments and foreign headers count"
    for old, new in (("u64 cycle_counter", "u32 cycle_counter"), ("33868800u", "33868801u")):
        assert old in text
        clock.write_text(text.replace(old, new))
        assert name(folder) != first, f"{new} is the same to it"
