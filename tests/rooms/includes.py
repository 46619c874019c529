"""includes.py RUNTIME ROOM:BELOW,BELOW...: each source includes headers of its own room and those below only."""
import re
import sys
from pathlib import Path

runtime = Path(sys.argv[1])
below = {room: names.split(",") for room, names in (entry.split(":", 1) for entry in sys.argv[2:])}


def reach(room):
    return {room}.union(*(reach(name) for name in below[room] if name in below))


upwards = []
for room in below:
    allowed = reach(room)
    for path in sorted((runtime / room).rglob("*.*")):
        for header in re.findall(r'^\s*#include "([^"]+)"', path.read_text(), re.M):
            if header.split("/")[0] in below.keys() - allowed:
                upwards.append(f"{path.relative_to(runtime)} includes {header}")
print("\n".join(upwards) or f"{len(below)} rooms, no include upwards")
sys.exit(bool(upwards) or not below)
