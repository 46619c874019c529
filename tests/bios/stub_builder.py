# Stands in for the module builder: same command line, but it compiles the stub module. What it is to do wrong
# comes in STUB_FLAGS (compiler flags) and STUB_FAILURE.
import os, subprocess, sys, zlib

options = dict(zip(sys.argv[1::2], sys.argv[2::2]))
with open("builds.txt", "a") as log:
    log.write("\n".join(sys.argv[1:]) + "\n\n")
failure = os.environ.get("STUB_FAILURE")
if failure == "status":
    sys.exit(2)
if failure == "nothing":
    sys.exit(0)
with open(options["--dump"], "rb") as dump:
    crc = zlib.crc32(dump.read())
here = os.environ["STUB_SOURCES"]
print("compiling")
subprocess.run(["gcc", "-shared", "-fPIC", "-x", "c", "-I" + here + "/runtime", f"-DIMAGE_CRC={crc}u",
                *os.environ.get("STUB_FLAGS", "").split("|"), here + "/tests/bios/stub_bios_module.c",
                "-o", options["--out"]], check=True)
if failure == "killed":
    with open(options["--out"], "r+b") as module:
        module.truncate(4096)
    os.kill(os.getpid(), 9)
