"""no_traces.py FOLDER_OR_PROGRAM... -- FOLDER...: nothing in what players get tells in which folders of its maker, those behind
the dashes or his home folder, it was made, or on which of his computers."""
import getpass
import pathlib
import re
import socket
import sys

split = sys.argv.index("--")
places = [pathlib.Path(word) for word in sys.argv[1:split]]
# A folder like /src tells nothing, and is a part of other paths.
folders = {folder for word in [*sys.argv[split + 1:], pathlib.Path.home()] for folder in (pathlib.Path(word), pathlib.Path(word).resolve())}
traces = [str(folder) for folder in folders if len(folder.parts) > 2] + [f"{getpass.getuser()}@{socket.gethostname()}"]
pattern = re.compile(b"(%s)(?![\\w.-])" % b"|".join(re.escape(trace.encode()) for trace in traces))
files = [file for place in places for file in (place.rglob("*") if place.is_dir() else [place]) if file.is_file()]
found = [f"{file} holds {trace[0].decode()}" for file in files if (trace := pattern.search(file.read_bytes()))]
print("\n".join(found) or f"{len(files)} files without {traces}")
sys.exit(bool(found) or len(files) < 100)
