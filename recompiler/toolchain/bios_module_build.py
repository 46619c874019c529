#!/usr/bin/env python3
"""Builds the native module of one BIOS image: the generator writes it as C, a compiler makes a library of it.
The game program calls this once for an image; the result is complete or not there."""
import argparse
import os
import re
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor

sys.dont_write_bytecode = True  # the toolchain stays as it was installed
from building import content, system_compiler, tcc_command, with_plain_stack, work_folder


def arguments():
    parser = argparse.ArgumentParser()
    parser.add_argument("--dump", required=True, help="BIOS image")
    parser.add_argument("--toolchain", required=True, help="folder of the generator and its headers")
    parser.add_argument("--stem", required=True)
    parser.add_argument("--out", required=True, help="library to write")
    parser.add_argument("--flavor", default="0")
    parser.add_argument("--compiler", choices=["gcc", "tcc"], required=True)
    parser.add_argument("--gcc", help="C compiler instead of the one in PATH")
    parser.add_argument("--tcc")
    return parser.parse_args()


def run(command, folder=None):
    result = subprocess.run(command, cwd=folder, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    if result.returncode:
        sys.exit(f"{result.stdout}\n{command[0]} failed with status {result.returncode}")
    return result.stdout


def compile_module(options, folder, sources, library):
    include = os.path.join(options.toolchain, "include")
    if options.compiler == "tcc":
        run([*tcc_command(options.tcc, include), *sources, "-o", library], include)
        whole = with_plain_stack(content(library))
        with open(library, "wb") as file:
            file.write(whole)
        return
    compiler = options.gcc or system_compiler(folder)
    flags = ["-std=gnu11", "-O1", "-fPIC", "-fvisibility=hidden", "-fno-strict-aliasing", "-fwrapv", "-w",
             "-Werror=implicit-function-declaration"]
    objects = [source[:-1] + "o" for source in sources]
    with ThreadPoolExecutor(os.cpu_count()) as pool:
        list(pool.map(lambda pair: run([compiler, *flags, "-I" + include, "-I" + folder, "-c", pair[0], "-o", pair[1]]),
                      zip(sources, objects)))
    run([compiler, "-shared", *objects, "-o", library])


def main():
    options = arguments()
    out = os.path.abspath(options.out)
    parts = 1 if options.compiler == "tcc" else 2 * (os.cpu_count() or 1)
    name = re.sub(r"^SCPH(\d)", r"SCPH-\1", options.stem)
    with work_folder(os.path.dirname(out)) as folder:
        print(run([os.path.join(options.toolchain, "vantrel-bios"), "bios", "--image", options.dump, "--out", folder,
                   "--stem", "module", "--name", name, "--parts", str(parts)]), end="", flush=True)
        sources = sorted(os.path.join(folder, file) for file in os.listdir(folder) if file.endswith(".c"))
        unfinished = f"{out}.{os.getpid()}.part"
        try:
            compile_module(options, folder, sources, unfinished)
            os.replace(unfinished, out)
        finally:
            if os.path.exists(unfinished):
                os.remove(unfinished)
    print(f"wrote {out}")


if __name__ == "__main__":
    main()
