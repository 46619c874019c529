"""overlay_interface.py OUT COMPILER FOLDER HEADER...: writes the header OUT, which names a symbol after what code sees that
includes these headers of FOLDER. The program defines it and overlay libraries ask for it, so that one compiled with other
headers doesn't load. Comments, and headers that such code doesn't include, leave the name as it is."""
import hashlib
import os
import re
import subprocess
import sys
import tempfile

out, compiler, folder, *headers = sys.argv[1:]
own = os.path.realpath(folder) + os.sep
with tempfile.TemporaryDirectory() as stub:
    with open(os.path.join(stub, os.path.basename(out)), "w"):
        pass  # its content is what is being looked for
    text = subprocess.run([compiler, "-E", "-dD", "-std=gnu11", "-DOVERLAY_PAIR=0", "-I" + stub, "-I" + folder, "-xc", "-"],
                          input="".join(f'#include "{header}"\n' for header in headers), capture_output=True, text=True, check=True).stdout

seen, inside = hashlib.sha256(), False
for line in text.splitlines():
    if place := re.match(r'# \d+ "(.*?)"', line):
        inside = os.path.realpath(place[1]).startswith(own)
    elif inside:
        seen.update("".join(line.split()).encode())
content = f"#define OVERLAY_INTERFACE overlay_interface_{seen.hexdigest()[:8]}\n"
if not os.path.exists(out) or open(out).read() != content:
    os.makedirs(os.path.dirname(out), exist_ok=True)
    with open(out, "w") as file:
        file.write(content)
