"""Checks the phrase files against each other, their keys and the texts in the code.

usage: check_phrases.py SRC/PORT
"""
import ast
import json
import pathlib
import re
import sys

# The first text in each call that asks for its phrase. Tables of texts are not found.
TEXT = re.compile(r'''
    \b(?:T|TrIn|Text|Words|DrawLabel|DrawHeading|DrawNote|ShowNotice)\(
    (?:[^"()]|\([^"()]*\))*      # the language, or a condition
    ((?:"(?:[^"\\]|\\.)*"\s*)+)  # may go on over several lines
''', re.VERBOSE)

CODE_PAGES = {"pl": "cp1250", "ru": "cp1251", "uk": "cp1251"}

# What the program fills in or replaces, what the player has to type, and the layout.
VERBATIM = re.compile(r"\{\d\}|<\w+>|~/[\w./]*\w|KESTRUNE|\n")


def faults(port):
    keys = None
    for file in sorted((port / "texts/phrases").glob("*.json")):
        pairs = dict(json.loads(file.read_text(encoding="utf-8"), object_pairs_hook=list))["words"]
        keys = keys or list(dict(pairs))
        if [english for english, _ in pairs] != keys:
            yield f"{file.name} has other keys than the first file, another order, or one twice"
        for english, phrase in pairs:
            if not phrase or "|" in phrase:
                yield f"{file.name}: {english!r} is empty or shows a note"
            if sorted(VERBATIM.findall(english)) != sorted(VERBATIM.findall(phrase)):
                yield f"{file.name}: {english!r} loses or gains what has to stay as it is"
            for letter in set(phrase) - set(english):
                if not letter.encode(CODE_PAGES.get(file.stem, "cp1252"), "ignore"):
                    yield f"{file.name}: {english!r}: the game's fonts lack {letter!r}"
    if not keys:
        yield "no phrases"
        return
    for file in port.rglob("*.cpp"):
        for text in TEXT.findall(file.read_text(encoding="utf-8")):
            if (english := ast.literal_eval(f"({text})")) not in keys:
                yield f"{file.name}: {english!r} is in no phrase file"


sys.exit("\n".join(faults(pathlib.Path(sys.argv[1]))) or None)
