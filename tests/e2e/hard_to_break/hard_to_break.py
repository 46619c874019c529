"""hard_to_break.py PROGRAM_FOLDER SAMPLE_DISC HOST_RIG GUEST_RUN BIOS_TESTS TROUBLES OUT: breaks what a player's machine
can break, and writes a table of what the program did and how long it took. No entry may end in a crash, a hang or a lost
save. TROUBLES holds the discs and programs that this folder's CMakeLists.txt makes."""
import json
import os
import pathlib
import re
import shutil
import signal
import struct
import subprocess
import sys
import time

from game_folder import copy_game_folder
from game_window import Display

source, sample, rig, guest_run, bios_tests, troubles, out = map(pathlib.Path, sys.argv[1:])
shutil.rmtree(out, ignore_errors=True)
game = out / "game folder"
copy_game_folder(source, game)
program = game / "Pindle_Dashmire_Recompiled"
PATIENCE = float(os.environ.get("HARD_TO_BREAK_PATIENCE", "1"))  # the sanitized program needs more
CARD_BYTES = 131072
rows, faults = [], []


def usual_end():
    """How long a game that nothing has befallen takes to end by a signal, with the machine as busy as it is now."""
    run = Run("--headless", "--disc", sample)
    run.wait_for(lambda: run.frames_told() > 0)
    return run.end()[1]


def entry(name, what, seconds, limit, sound=True):
    late = seconds > limit * PATIENCE and seconds > limit * PATIENCE + 10 * usual_end()
    rows.append((name, what, f"{seconds:.2f} s"))
    if late or not sound:
        faults.append(f"{name}: {what}, {seconds:.2f} s" + (f", more than {limit}" if late else ""))


class Run:
    """The program in a folder of its own."""
    count = 0

    def __init__(self, *words, **variables):
        Run.count += 1
        self.folder = out / f"run{Run.count}"
        self.folder.mkdir()
        environment = {name: value for name, value in os.environ.items()
                       if not name.startswith(("PSX_", "LD_", "SDL_", "DISPLAY", "WAYLAND"))}
        environment |= {"ASAN_OPTIONS": "detect_leaks=0:verify_asan_link_order=0:handle_segv=0",
                        "PSX_FRAME_REPORT_MS": "100"} | variables
        self.log = self.folder / "log.txt"
        self.start = time.monotonic()
        self.process = subprocess.Popen([program, *words], cwd=self.folder, env=environment, stderr=subprocess.STDOUT,
                                        stdout=self.log.open("w"), stdin=subprocess.DEVNULL)

    def text(self):
        return self.log.read_text(errors="replace")

    def wait_for(self, condition):
        end = time.monotonic() + 120
        while not condition() and time.monotonic() < end and self.process.poll() is None:
            time.sleep(0.02)
        return condition()

    def end(self, ask=signal.SIGTERM):
        """Status and seconds from the signal (or, with None, from the start) to the end."""
        start = self.start if ask is None else time.monotonic()
        if ask is not None:
            self.process.send_signal(ask)
        try:
            status = self.process.wait(120)
        except subprocess.TimeoutExpired:
            self.process.kill()
            status = "still running"
        return status, time.monotonic() - start

    def frames_told(self):
        """While it runs."""
        return int((re.findall(r"vantrel: frames=(\d+)", self.text()) or [0])[-1])

    def frames(self):
        report = self.folder / "psx_last_run_report.json"
        return json.loads(report.read_text())["frame"] if report.exists() else -1


def cards(folder):
    return [card.stat().st_size for card in sorted(pathlib.Path(folder).glob("*.mcd")) if card.is_file()]


# Discs

def chd(change):
    """The sample's disc as a CHD, with something changed."""
    whole = out / "whole.chd"
    if not whole.exists():
        subprocess.run(["chdman", "createcd", "-i", sample, "-o", whole], check=True, capture_output=True)
    content = bytearray(whole.read_bytes())
    change(content, *struct.unpack(">QQ", content[40:56]))  # the positions of map and metadata
    path = out / "broken.chd"
    path.write_bytes(content)
    return path


def one_bit_codes(content, map_at, _):
    content[map_at + 16:map_at + 32] = b"\x11" * 16


def endless_notes(content, _, notes_at):
    content[notes_at:notes_at + 4] = b"NOTE"
    content[notes_at + 8:notes_at + 16] = struct.pack(">Q", notes_at)


def cut_in_half(content, *_):
    del content[len(content) // 2:]


def break_discs():
    sheet = out / "missing track.cue"
    sheet.write_text('FILE "nowhere.bin" BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n')
    empty = out / "empty.bin"
    empty.write_bytes(b"")
    for name, disc in [("CHD with 16 codes of one bit", chd(one_bit_codes)), ("CHD whose notes never end", None),
                       ("CHD cut in half", None), ("cue sheet without its track", sheet), ("empty image", empty),
                       ("no disc at all", out / "nothing.cue")]:
        disc = disc or chd(endless_notes if "notes" in name else cut_in_half)
        run = Run("--headless", "--disc", disc)
        status, seconds = run.end(None)
        entry(name, f"refused, status {status}", seconds, 5, status == 1 and "Disc " in run.text())


# Guests

def break_guests():
    runs = {image.stem: Run("--headless", "--disc", image) for image in sorted(troubles.glob("*.cue"))
            if image.stem not in ("saves", "program_that_ends")}
    for name, run in runs.items():
        run.wait_for(lambda: run.frames_told() > 100)
        status, seconds = run.end()
        entry(name.replace("_", " "), f"{run.frames()} frames, then ended by one signal", seconds, 1.5, status == 0)
    for name, hle in [(name, hle) for name in runs for hle in "10"]:  # both ways of running threads
        lasting = name in ("handler_that_loops", "list_that_leads_to_itself", "transfers_without_end")
        words = ["--frames", "300"] if lasting else ["--frames", "1000", "--until", "end\n"]
        start = time.monotonic()
        done = subprocess.run([guest_run, *words, "--out", out / name, troubles / f"{name}.exe"], capture_output=True,
                              env=os.environ | {"PSX_HLE_SCHEDULER": hle})
        entry(name.replace("_", " "), "300 frames went by" if lasting else "the program got through",
              time.monotonic() - start, 30, done.returncode == 0)


# Cards

def break_cards():
    folder = out / "cards"
    folder.mkdir()
    (folder / "card1.mcd").write_bytes(b"x" * 1000)
    (folder / "card2.mcd").mkdir()
    run = Run("--headless", "--disc", sample, "--memcard-dir", folder)
    told = run.wait_for(lambda: "card 1 is absent" in run.text() and "card 2 is absent" in run.text())
    status, seconds = run.end()
    entry("cards of a wrong size", "told, and left as they were", seconds, 1.5,
          told and status == 0 and cards(folder) == [1000])

    shutil.rmtree(folder)
    saves = troubles / "saves.cue"
    first = Run("--headless", "--disc", saves, "--memcard-dir", folder)
    card = folder / "card1.mcd"
    saving = first.wait_for(lambda: card.exists() and any(byte != 0xFF for byte in card.read_bytes()[8192:16384]))
    second = Run("--headless", "--disc", saves, "--memcard-dir", folder)
    told = second.wait_for(lambda: "in use by another copy" in second.text() and second.frames_told() > 0)
    saved = card.read_bytes()
    saving = saving and first.wait_for(lambda: card.read_bytes() != saved)
    second.end(signal.SIGKILL)
    first.end(signal.SIGKILL)
    start = time.monotonic()
    found = found_saves(folder)
    entry("two copies on one card, killed", "the saves are whole", time.monotonic() - start, 10,
          saving and told and 0 < found < 0x7FFFFFFF)

    run = Run("--headless", "--disc", saves, "--memcard-dir", folder)
    run.wait_for(lambda: "executing from" in run.text())
    card.unlink()
    (card / "in the way").mkdir(parents=True)
    told = run.wait_for(lambda: "could not be saved" in run.text())
    status, seconds = run.end()
    entry("a card that can't be written", f"told, status {status}", seconds, 1.5, told and status == 1)
    shutil.rmtree(card)


def found_saves(folder):
    """What the next start finds: 0 is nothing, TORN a mixture."""
    done = subprocess.run([guest_run, "--cards", folder, "--until", "saving", "--out", out / "found",
                           troubles.parent / "saves" / "saves.exe"], capture_output=True, text=True)
    return int((re.findall(r"found (\d+)", done.stdout) or [0])[0])


def lose_the_disk(display):
    """A network drive that is gone while the game saves on it. The program ends, and nothing is lost."""
    for how in ("SIGTERM", "SIGHUP", "the window's cross"):
        folder, dead, notes, script = out / "dead disk", out / "dead", out / "dead notes", out / "dead script"
        shutil.rmtree(folder, ignore_errors=True)
        for file in dead, notes:
            file.unlink(missing_ok=True)
        script.write_text("")
        run = Run("--disc", troubles / "saves.cue", "--memcard-dir", folder, DISPLAY=display.name, LD_PRELOAD=str(rig),
                  SDL_AUDIO_DRIVER="dummy", HOST_RIG_DEAD_DISK=str(dead), HOST_RIG_NOTES=str(notes),
                  HOST_RIG_SCRIPT=str(script))
        card = folder / "card1.mcd"
        saving = run.wait_for(lambda: card.exists() and card.read_bytes()[16383] != 0xFF)
        dead.touch()
        saving = saving and run.wait_for(lambda: "waits for the disk" in notes.read_text())
        if how.startswith("SIG"):
            status, seconds = run.end(getattr(signal, how))
        else:
            start = time.monotonic()
            script.write_text("0 quit\n")
            status, _ = run.end(None)
            seconds = time.monotonic() - start
        found = found_saves(folder)
        entry(f"the cards' disk is gone, {how}", f"status {status}, the saves are whole", seconds,
              4 if how.startswith("SIG") else 12, saving and status == 1 and 0 < found < 0x7FFFFFFF)


# Signals

def send_signals(display):
    for delay in (0, 0.02, 0.1, 0.3):
        run = Run("--headless", "--disc", sample)
        time.sleep(delay)
        status, seconds = run.end()
        entry(f"signal {delay} s after the start", f"status {status}", seconds, 1.5, status in (0, -signal.SIGTERM))
    state = game / "mods/state.toml"
    state.parent.mkdir(exist_ok=True)
    state.write_text("format_version = 2\n[[feature]\n")
    run = Run("--headless", "--disc", sample)
    run.wait_for(lambda: "executing from" in run.text())
    status, seconds = run.end()
    whole = state.read_text().startswith("format_version = 2\n") and "[[feature]\n" not in state.read_text()
    entry("a slip in mods/state.toml", f"told, moved aside and written again, status {status}", seconds, 1.5,
          "Mod selection ignored" in run.text() and whole and state.with_name("state.toml.bad").exists())
    run = Run("--headless", "--disc", sample)
    run.wait_for(lambda: "executing from" in run.text())
    status, seconds = run.end(signal.SIGSEGV)
    entry("a crash", f"report written, status {status}", seconds, 6, status == -signal.SIGSEGV and run.frames() >= 0)

    (game / "settings.toml").write_text("[video\n")
    run = Run("--disc", sample, DISPLAY=display.name, SDL_AUDIO_DRIVER="dummy")
    shown = run.wait_for(lambda: "Settings file ignored" in run.text() and any(display.grab(out / "message.png")))
    status, seconds = run.end()
    entry("signal while a message waits", f"status {status}", seconds, 1.5, shown and status == 0)

    # Without a terminal every refusal is a window.
    messages = out / "messages"
    (game / "game.toml").rename(out / "game.toml")
    (game / "game.toml").write_text("[game\n")
    run = Run(DISPLAY=display.name, SDL_AUDIO_DRIVER="dummy", LD_PRELOAD=str(rig), HOST_RIG_MESSAGES=str(messages))
    status, seconds = run.end(None)
    (out / "game.toml").rename(game / "game.toml")
    shown = messages.exists() and "failed to load" in messages.read_text()
    entry("a broken game description", f"said in a window, status {status}", seconds, 5, shown and status == 1)


    # Closed with a card that can't be written: the player learns of it before the program is gone.
    folder, script = out / "lost cards", out / "script"
    card = folder / "card1.mcd"
    messages.unlink()
    script.write_text("")
    run = Run("--disc", troubles / "saves.cue", "--memcard-dir", folder, DISPLAY=display.name, SDL_AUDIO_DRIVER="dummy",
              LD_PRELOAD=str(rig), HOST_RIG_MESSAGES=str(messages), HOST_RIG_SCRIPT=str(script))
    run.wait_for(card.exists)
    card.unlink()
    (card / "in the way").mkdir(parents=True)
    failed = run.wait_for(lambda: "could not be saved" in run.text())
    start = time.monotonic()
    script.write_text("0 quit\n")
    status, _ = run.end(None)
    told = failed and messages.exists() and "could not be saved to" in messages.read_text()
    entry("window closed with an unsaved card", f"said in a window, status {status}", time.monotonic() - start, 5,
          told and status == 1)

    def printed(*command):
        return subprocess.run(command, capture_output=True, env=os.environ | {"DISPLAY": display.name}).stdout

    description = (game / "game.toml").read_text()
    (game / "game.toml").write_text(re.sub("(?m)^id = .*", 'id = ""', description))  # no question about the disc before
    run = Run("--disc", troubles / "program_that_ends.cue", DISPLAY=display.name, SDL_AUDIO_DRIVER="dummy")
    # xdotool doesn't find every message, as it has no class.
    told = run.wait_for(lambda: b"IsViewable" in printed("xwininfo", "-name", "The game has ended"))
    # Some window managers would keep a full-screen game above it.
    alone = not printed("xdotool", "search", "--onlyvisible", "--name", "Pindle Dashmire")
    status, seconds = run.end()
    (game / "game.toml").write_text(description)
    entry("a game that ends by itself", f"said in a window{' alone' if alone else ''}, status {status}", seconds, 1.5,
          told and alone and status == 0)


def break_modules():
    start = time.monotonic()
    test = "BiosModules.a_damaged_cache_is_built_again"
    done = subprocess.run([bios_tests, f"--gtest_filter={test}"], capture_output=True, text=True, cwd=out,
                          env=os.environ | {"MODULES_FOLDER": str(out / "modules")})
    entry("damaged modules in the cache", "built again", time.monotonic() - start, 60, done.returncode == 0)


break_discs()
break_guests()
break_cards()
break_modules()
with Display(1024, 768) as screen:
    lose_the_disk(screen)
    send_signals(screen)

widths = [max(len(row[column]) for row in rows) for column in range(3)]
table = "\n".join(f"{name:{widths[0]}}  {what:{widths[1]}}  {seconds:>{widths[2]}}" for name, what, seconds in rows)
(out / "table.txt").write_text(table + "\n")
print(table)
sys.exit("\n".join(["", *faults]) if faults else 0)
