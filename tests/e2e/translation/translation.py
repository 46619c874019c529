"""translation.py GAME_FOLDER SCRIPTED_GAME DISC OUT: shows the sample's Japanese scene in Japanese and in English. One of
its texts is taken out of the translation first: the game lists it as missing, and with what the list says it is translated
again, as a translator would. A broken file beside it changes nothing, and the screen names it. The title screen, whose letters
take one byte each, is shown in French."""
import concurrent.futures
import json
import re
import shutil
import sys

from game_window import Display
from scripted_game import Run, picture, prepare

MISSING = "The sea is lovely"
SCENE = ["210 shot message.png", "250 1 select", "260 1 select cross", "270 1", "400 shot texts.png", "404 quit"]
MESSAGE = 8 * b"\x20\x20\x20"  # pixels of its background
TITLE = ["150 shot texts.png", "154 quit"]
VIDEO = "[video]\nrenderer = 'software'\n"
out = prepare(sys.argv[1:])
whole = Run.source / "translations"
text = (whole / "sample.toml").read_text("utf-8")
entry = next(part for part in re.split(r"(?m)^(?=\[\[)", text) if MISSING in part)


def play(name, **more):
    run = Run(name, **{"script": SCENE} | more).play(display.name)
    shutil.copy(run.folder / "texts.png", out / f"{name}.png")
    return run


def folder(name, files):
    path = out / "files" / name
    path.mkdir(parents=True)
    for file, content in files.items():
        (path / file).write_text(content, "utf-8")
    return {"translations": path}


def translated_by_hand():
    """From the list of what is missing to the whole scene."""
    partly = {"sample.toml": text.replace(entry, ""), "broken.toml": "[[entry]\n",
              "slip.toml": '[[entry]]\nsrc_hex = "5O"\nen = "a letter for a digit"\n'}
    run = play("partly", settings=VIDEO, folders=folder("partly", partly), PSX_XLATE_CAPTURE="1")
    missing = json.loads((run.folder / "translations/untranslated.json").read_text())
    shutil.copy(run.folder / "translations/untranslated.json", out)
    assert len(missing) == 1, missing
    assert f'src_hex = "{missing[0]["hex"]}"' in entry, missing
    log = (run.folder / "mods/log.txt").read_text()
    assert "broken.toml ignored: " in log and "slip.toml: 1 row(s) left out" in log, run.log
    shutil.copy(run.folder / "message.png", out / "broken_file.png")
    assert any(MESSAGE in row for row in picture(out / "broken_file.png")[2][:60]), "no message over the picture"
    row = f'[[entry]]\nsrc_hex = "{missing[0]["hex"]}"\nen = "{MISSING}"\n'
    return play("by_hand", settings=VIDEO, folders=folder("by_hand", {"sample.toml": partly["sample.toml"], "more.toml": row}))


def french_title():
    """Accents go, for the game has plain letters only; a text with letters that are like none of them stays as it is."""
    texts = {"RACE": "Café à Noël", "TOUR": "Тур", "MEMORY CARD": "Carte mémoire"}
    rows = "".join(f'[[entry]]\nsrc_hex = "{old.encode().hex()}"\nfr = "{new}"\n' for old, new in texts.items())
    run = play("french", settings=VIDEO + "[localization]\nlanguage = 'fr'\n", script=TITLE,
               folders=folder("french", {"french.toml": rows}))
    assert run.log.count("[xlate] loaded ") == 1 and 'lacks letters of 1 text(s), as of "Тур"' in run.log, run.log
    plain = "".join(f'[[entry]]\nsrc_hex = "{old.encode().hex()}"\nfr = "{new}"\n'
                    for old, new in {"RACE": "Cafe a Noel", "MEMORY CARD": "Carte memoire"}.items())
    play("french_plain", settings=VIDEO + "[localization]\nlanguage = 'fr'\n", script=TITLE,
         folders=folder("french_plain", {"french.toml": plain}))


with Display(1280, 960) as display, concurrent.futures.ThreadPoolExecutor(3) as pool:
    by_hand = pool.submit(translated_by_hand)
    french = pool.submit(french_title)
    japanese = pool.submit(play, "japanese", folders={"translations": whole},
                           settings=VIDEO + "[localization]\nlanguage = 'jp'\n")
    plain = pool.submit(play, "without_files", settings=VIDEO)
    english = pool.submit(play, "english", folders={"translations": whole}, settings=VIDEO)
    pictures = {name: picture(out / f"{name}.png") for name, run in
                {"by_hand": by_hand, "japanese": japanese, "without_files": plain, "english": english}.items() if run.result()}
    french.result()
assert pictures["japanese"] == pictures["without_files"] != pictures["english"] == pictures["by_hand"]
assert picture(out / "french.png") == picture(out / "french_plain.png")
