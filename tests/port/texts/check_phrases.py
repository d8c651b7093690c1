"""Checks the phrase files against each other, their keys and the texts in the code.

usage: check_phrases.py SRC/PORT
"""
import ast
import json
import pathlib
import re
import sys

# What asks for a phrase, or hands its text on to what does. Texts that come from a table are not found.
ASKS = "T|TrIn|Text|Words|DrawLabel|DrawHeading|DrawNote|ShowNotice|button|say|stat"
STRING = r'"(?:[^"\\]|\\.)*"'
CALL = re.compile(rf'\b(?:{ASKS})(?=\(\{{?((?:{STRING}|[^"(){{}};]|\([^"()]*\))*))')
TEXT = re.compile(rf"(?:{STRING}\s*)+")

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
        for call in CALL.findall(file.read_text(encoding="utf-8")):
            for text in TEXT.findall(call):
                if (english := ast.literal_eval(f"({text})")) not in keys:
                    yield f"{file.name}: {english!r} is in no phrase file"


sys.exit("\n".join(faults(pathlib.Path(sys.argv[1]))) or None)
