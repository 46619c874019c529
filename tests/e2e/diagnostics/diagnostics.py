"""diagnostics.py GAME_FOLDER DISC HOST_RIG OUT: switches on each diagnostic of the front end and checks its lines
against what the run really did, and the figures that each part of the console leaves at its end; then asks a running
game for them by a signal, and for online play. Logs stay in OUT."""
import hashlib
import json
import os
import pathlib
import re
import shutil
import signal
import struct
import subprocess
import sys
import zlib

from game_folder import copy_game_folder
from game_window import wait_until

source, disc, rig, out = (pathlib.Path(word).absolute() for word in sys.argv[1:])
START = 6  # of SDL's gamepad buttons
SWITCHES = {"PSX_FRAME_REPORT_MS": "250", "PSX_RUNTIME_PERF_DIAG": "1", "PSX_RUNTIME_PERF_DIAG_MS": "500",
            "PSX_BENCH_WINDOW": "60:180", "PSX_FPS_TELEMETRY": "1", "PSX_START_CONSUMER": "1", "PSX_START_BISECT": "1",
            "PSX_DIAGNOSTICS": "1"}


def fail(text):
    sys.exit(f"diagnostics: {text}: {out}")


def start(log, *words, **variables):
    environment = {name: value for name, value in os.environ.items() if not name.startswith(("PSX_", "LD_", "SDL_"))}
    environment |= {"SDL_VIDEO_DRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy",
                    "ASAN_OPTIONS": "detect_leaks=0:verify_asan_link_order=0"} | variables
    return subprocess.Popen([out / "game" / "Pindle_Dashmire_Recompiled", "--disc", disc, *words], cwd=out,
                            env=environment, stdout=open(out / log, "w"), stderr=subprocess.STDOUT)


def play():
    """The log of a run in which Start is pressed for a while."""
    script = out / "script"
    script.write_text("0 pads 1\n")
    process = start("run.txt", "--renderer", "software", LD_PRELOAD=str(rig), HOST_RIG_SCRIPT=str(script), **SWITCHES)

    def then(step):
        with open(script, "a") as steps:
            steps.write(f"0 {step}\n")

    def wait_for(what, wanted):
        wait_until(lambda: process.poll() is not None or wanted((out / "run.txt").read_text()), what)

    def pass_frames():
        """Half a second of the game's time, by the frames in which it looks at Start."""
        seen = re.compile(r"start-consumer .* sim=(\d+)")
        end = int(seen.findall((out / "run.txt").read_text())[-1]) + 30
        wait_for("30 frames more", lambda log: int(seen.findall(log)[-1]) >= end)

    try:
        wait_for("a look at Start", lambda log: "start-consumer" in log)
        pass_frames()
        then(f"button 0 {START} 1")
        wait_for("Start pressed", lambda log: "edge=↓" in log)
        pass_frames()
        then(f"button 0 {START} 0")
        for mark in "edge=↑", "[BENCH]", "runtime cadence":
            wait_for(mark, lambda log: mark in log)
        then("quit")
        if process.wait(240):
            fail(f"status {process.returncode}")
    finally:
        process.kill()
    return (out / "run.txt").read_text()


def numbers(pattern, text):
    found = [tuple(map(float, match if isinstance(match, tuple) else (match,))) for match in re.findall(pattern, text)]
    if not found:
        fail(f"no line like {pattern!r}")
    return found


def check_frames(log):
    last = json.loads((out / "psx_last_run_report.json").read_text())["frame"]
    reports = numbers(r"vantrel: frames=(\d+) elapsed_ms=(\d+) fps=([\d.]+) avg_fps=([\d.]+)", log)
    for before, now in zip(reports, reports[1:]):
        rate = (now[0] - before[0]) * 1000 / (now[1] - before[1])
        if abs(rate - now[2]) > 0.2 or now[1] - before[1] < 250:
            fail(f"{now} after {before}")
    readout = numbers(r"\[FPS\] game: ([\d.]+) fps \(([\d.]+)x\) \| frames: (\d+)", log)
    wrong = [line for line in readout if abs(line[0] / 59.94 - line[1]) > 0.01 or line[2] > last]
    if reports[-1][0] > last or wrong:
        fail(f"{last} frames, says {readout}")
    print(f"{last:.0f} frames, {len(reports)} reports of them, {len(readout)} readouts")


def check_counters(log):
    frames, wall, guest, pacer = numbers(r"\[BENCH\] window=60:180 frames=(\d+) wall_ms=([\d.]+) "
                                         r"guest_work_ms=([\d.]+) pacer_ms=([\d.]+)", log)[0]
    if log.count("[BENCH]") != 1 or frames != 120 or not 0 < guest + pacer <= wall:
        fail("the benchmark window is wrong")
    rates = numbers(r"runtime cadence: guest=([\d.]+) Hz, spu=([\d.]+) Hz", log)
    frame_rate, sample_rate = map(sum, zip(*rates))
    if abs(sample_rate / frame_rate / 735 - 1) > 0.1:  # 564480 cycles a frame, 768 a sample
        fail("frames and samples don't go together")
    print(f"benchmark window: {wall:.0f} ms, of them {guest:.0f} the guest's and {pacer:.0f} waiting")


def check_start_button(log):
    seen = re.findall(r"start-consumer n=(\d+) .* sim=(\d+) slot=0 start=(\d) edge=(\S+)", log)
    edges = [(edge, int(frame)) for _, frame, _, edge in seen if edge != "-"]
    if [edge for edge, _ in edges] != ["↓", "↑"]:
        fail(f"Start went {edges}")
    held = sum(start == "1" for _, _, start, _ in seen)
    sampled = len(set(re.findall(r"start-bisect .* sim=(\d+) sdl=1 cap=1 deb=1 sio=1", log)))
    if held != edges[1][1] - edges[0][1] or abs(sampled - held) > 1:
        fail(f"Start was held {held} frames, sampled in {sampled}")
    print(f"Start held for {held} frames, seen at every stage")


def crc_of(path):
    return f"0x{zlib.crc32(path.read_bytes()):08X}"


def loaded_from_disc(transfers, blocks):
    """Whether what the drive's DMA moved is what the disc holds there."""
    track = (disc.parent / "sample.1.bin").read_bytes()
    for transfer, block in zip(transfers["newest"], blocks["newest"]):
        words = transfer["first_words"]
        if struct.pack(f"<{len(words)}I", *words) != track[block["lba"] * 2352 + 24:][:4 * len(words)]:
            return False
    return transfers["total"] == blocks["total"] > 0


def check_parts():
    """Each part of the console against what it must have done in that run."""
    file = json.loads((out / "psx_diagnostics.json").read_text())
    polls, dispatch = file["processor"]["interrupt_polls"], file["processor"]["dispatch"]
    frames, cycles, bus, gpu = file["frame"], file["board"]["cycle"], file["bus"], file["gpu"]
    drawn = sum(count for command, count in gpu["packets"]["by_command"].items() if 0x20 <= int(command, 16) < 0x80)
    sectors = sum((disc.parent / f"sample.{track}.bin").stat().st_size // 2352 for track in (1, 2))
    right = {
        "reason": file["reason"] == "sdl_window_close",
        "frames": frames == json.loads((out / "psx_last_run_report.json").read_text())["frame"],
        "board": 0 <= cycles // 564480 - frames <= 1 and file["board"]["events_recorded"] > frames,
        "processor": file["processor"]["interrupt_polls"]["delivered"] >= bus["interrupts"]["vblanks_acknowledged"],
        "deliveries": polls["deliveries"][-1]["seq"] + 1 == polls["delivered"] >= polls["vblanks_delivered"] > 0,
        "interpreted": 0 < dispatch["interpreted"][0]["instructions"] <= dispatch["instructions"],
        "bus": frames - 120 < bus["interrupts"]["vblanks_acknowledged"] <= frames and
               bus["display_lists"]["starts"] - bus["display_lists"]["completed"] in (0, 1),
        "drive dma": loaded_from_disc(bus["drive_dma"]["transfers"], bus["drive_dma"]["blocks"]),
        "gpu": gpu["packets"]["draw"] == drawn > 0 and gpu["display"]["width"] == 320,
        "widescreen": file["widescreen"]["scene"]["frame"] == file["frame"],
        "opengl": file["opengl"]["ready"] == (gpu["renderer"] == "opengl"),
        "drive": file["drive"]["state"]["sectors"] == sectors and
                 file["drive"]["stream"]["data_sectors"] == file["drive"]["state"]["int1_delivered"],
        "sound": abs(file["sound"]["state"]["frames"] - cycles / 768) < 2 * 735,
        "cards": [card["crc"] for card in file["ports"]["cards"]] ==
                 [crc_of(path) for path in sorted(out.rglob("card?.mcd"))],
        "bios": file["bios"]["crc"] == crc_of(next(out.rglob("openbios.bin"))),
        "mods": file["mods"]["frames"] == frames,
        "frontend": 0 <= frames - file["frontend"]["frame_times"]["frames"] <= 1,
        "presenter": 0 < file["frontend"]["display"]["presented"]["total"] <= frames,
        "loading": any(change["reading"] for change in file["frontend"]["loading"]["changes"]["newest"]),
    }
    if not all(right.values()):
        fail(f"psx_diagnostics.json is wrong about {[part for part, fits in right.items() if not fits]}")
    print(f"{len(right)} figures of the console's parts fit the run")


def ask_by_signal():
    """A player whose game seems to hang gets the file without any switch."""
    for file in out.glob("psx_*.json"):
        file.unlink()
    process = start("asked.txt", "--headless")
    try:
        wait_until(lambda: "executing from" in (out / "asked.txt").read_text(), "the start")
        process.send_signal(signal.SIGUSR1)
        if process.wait(240):
            fail(f"SIGUSR1 led to status {process.returncode}")
    finally:
        process.kill()
    left = json.loads((out / "psx_diagnostics.json").read_text())
    if left["reason"] != "signal_soft" or len(list(out.glob("psx_freeze_dump_*"))) != 1:
        fail("SIGUSR1 left no reports")
    print("SIGUSR1 leaves the file beside a freeze dump")


def fingerprint():
    """What both players of an online match must have in common: the disc's table of contents."""
    data, audio = ((disc.parent / f"sample.{track}.bin").stat().st_size // 2352 for track in (1, 2))
    toc = (f"vantrel-toc-v1\ntracks=2\nleadout={data + audio}\nt=1,a=0,start=0,pregap=0\n"
           f"t=2,a=1,start={data + 150},pregap={data}\n")
    return hashlib.sha256(toc.encode()).hexdigest()


def refuse_online_play():
    description = out / "game" / "online.toml"
    description.write_text((source / "game.toml").read_text() + f"[netplay]\nrequired_disc_fp = '{fingerprint()}'\n")
    if start("online.txt", "--headless", "--game", description, "--netplay").wait(240) != 1:
        fail("online play was not refused")
    lines = [line for line in (out / "online.txt").read_text().splitlines() if "netplay start" in line]
    if lines != ["vantrel: netplay start failed (-1) — This build has no netplay: it was built without the netplay "
                 "library. (slot=0 bind=0.0.0.0:7777 peer=)"]:
        fail(f"refused with {lines}")
    print("online play is refused with its one line")


shutil.rmtree(out, ignore_errors=True)
copy_game_folder(source, out / "game")
log = play()
check_frames(log)
check_counters(log)
check_start_button(log)
check_parts()
ask_by_signal()
refuse_online_play()
