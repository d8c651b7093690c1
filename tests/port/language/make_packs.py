"""Writes a small English game and translations of it.

usage: make_packs.py FOLDER    (with tools/ and sample/data/ on the module path)

FOLDER/game is the game, FOLDER/NAME.qvp a pack, FOLDER/NAME/RESOURCE what the game reads with it.
"""
import pathlib
import sys

from formats import archive
from translation_pack import make_pack

ARCHIVES = {"text.qvr": ["intro", "story", "menu", "credits"], "updates.qvr": ["rules", "tips"]}
ENGLISH = {name: f"the {name}".encode() for names in ARCHIVES.values() for name in names}

RU = {"intro": b"ru intro", "story": b"ru story " * 1000, "menu": b"ru menu", "tips": b"ru tips"}
RELEASES = {
    "en": {},
    "ru": RU,
    # The same entries and the same first kilobytes, yet other data.
    "ru-mended": {**RU, "menu": b"RU MENU"},
    # All of the first release, and more behind it.
    "ru-extended": {**RU, "credits": b"ru credits"},
    # Longer than one piece of a copy.
    "ru-long": {**RU, "story": b"ru story " * 130_000},
    "uk": {"menu": b"uk menu", "credits": b"uk credits", "rules": b"uk rules"},
}
FILES = {
    "ru": {"maps/first.qvc": b"ru map", "maps/./deep/empty": b"", "readme.txt": b"ru readme"},
    "uk": {"maps/first.qvc": b"uk map"},
}


def write(path, contents):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(contents)


folder = pathlib.Path(sys.argv[1])
for file, names in ARCHIVES.items():
    write(folder / "game/Data" / file, archive({name: ENGLISH[name] for name in names}))
for release, texts in RELEASES.items():
    for name, contents in {**ENGLISH, **texts}.items():
        write(folder / release / name, contents)
    changes = {file: {name: texts[name] for name in names if name in texts}
               for file, names in ARCHIVES.items()}
    write(folder / f"{release}.qvp", make_pack(folder / "game", changes, FILES.get(release)))
