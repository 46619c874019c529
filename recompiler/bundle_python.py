"""bundle_python.py OUT DRIVER...: puts the interpreter that runs this, and the modules that the drivers import, in the
folder OUT, where it needs nothing else of Python's. Players' machines may have none."""
import os
import py_compile
import shutil
import subprocess
import sys

out, *drivers = sys.argv[1:]
PROBE = """
import runpy, sys
sys.argv = [sys.argv[1], "--help"]
sys.path.insert(0, sys.argv[0].rsplit("/", 1)[0])
try:
    runpy.run_path(sys.argv[0], run_name="__main__")
except SystemExit:
    pass
import concurrent.futures.thread
import encodings.ascii, encodings.latin_1, encodings.utf_8
for name, module in sorted(sys.modules.items()):
    if getattr(module, "__file__", None) and module.__name__ == name:
        print(name, module.__file__, file=sys.stderr)
"""
LEFT_OUT = {"bz2", "_bz2", "lzma", "_lzma", "_hashlib"}  # need libraries of the system, and are only tried

modules = {}
for driver in drivers:
    listed = subprocess.run([sys.executable, "-EsS", "-c", PROBE, os.path.abspath(driver)], stdout=subprocess.DEVNULL,
                            stderr=subprocess.PIPE, text=True, check=True).stderr
    modules |= dict(line.split(" ", 1) for line in listed.splitlines())
shutil.rmtree(os.path.join(out, "lib"), ignore_errors=True)
library = os.path.join(out, "lib", f"python3.{sys.version_info.minor}")
os.makedirs(os.path.join(library, "lib-dynload"))
os.makedirs(os.path.join(out, "bin"), exist_ok=True)
shutil.copy(os.path.realpath(sys.executable), os.path.join(out, "bin", "python"))
own = os.path.dirname(os.path.abspath(drivers[0]))
for name, origin in modules.items():
    if name in LEFT_OUT or os.path.dirname(origin) == own:
        continue
    if origin.endswith(".so"):
        shutil.copy(origin, os.path.join(library, "lib-dynload"))
        continue
    place = os.path.join(library, *name.split("."), *["__init__"] * origin.endswith("/__init__.py")) + ".pyc"
    os.makedirs(os.path.dirname(place), exist_ok=True)
    py_compile.compile(origin, cfile=place, dfile=name, doraise=True, invalidation_mode=py_compile.PycInvalidationMode.UNCHECKED_HASH)
for driver in drivers:
    subprocess.run([os.path.join(out, "bin", "python"), "-EsS", driver, "--help"], env={}, stdout=subprocess.DEVNULL, check=True)
