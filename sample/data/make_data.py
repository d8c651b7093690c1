#!/usr/bin/env python3
"""Makes the sample title's folder around its executable.

    make_data.py GAME_FOLDER PACK_FOLDER MAKE_MAP

PACK_FOLDER gets Polish and Russian translation packs. MAKE_MAP is the program of tools/make_map.
"""

import pathlib
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "tools"))

import art
import catalogue
import fonts
import formats
import media
from translation_pack import make_pack

MAPS = {"Meadows": "seed=2 size=76 water=1", "Shores": "seed=8 size=76 water=1"}

CODE_PAGES = {"en": 1252, "pl": 1250, "ru": 1251}
PHRASES = [
    ("A sample title", "Gra przykładowa", "Пробная игра"),
    ("It stands in for the game.", "Zastępuje prawdziwą grę.", "Она заменяет настоящую."),
    ("New game", "Nowa gra", "Новая игра"),
    ("Load", "Wczytaj", "Загрузить"),
    ("Join", "Dołącz", "Подключиться"),
    ("Options", "Opcje", "Настройки"),
    ("Scene", "Scena", "Сцена"),
    ("Quit", "Wyjdź", "Выход"),
    ("Choose a map", "Wybierz mapę", "Выберите карту"),
    ("Start", "Start", "Начать"),
    ("Back", "Wróć", "Назад")]


def texts(language):
    """What a translation replaces."""
    code_page, column = CODE_PAGES[language], list(CODE_PAGES).index(language)
    rows = [[row[0], row[column].encode(f"cp{code_page}").decode("latin-1")] for row in PHRASES]
    return {"table.phrases.qvd": formats.table(rows)} | fonts.resources(code_page)


def write(path, contents):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(contents)


def main():
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    game, packs, make_map = map(pathlib.Path, sys.argv[1:])

    with ThreadPoolExecutor() as pool:
        languages = {language: pool.submit(texts, language) for language in CODE_PAGES}
        write(game / "Data/varnholt.qvr", formats.archive(catalogue.resources() | art.resources()))
    write(game / "Data/updates.qvr", formats.archive(catalogue.updates()))
    write(game / "Data/text.qvr", formats.archive(languages.pop("en").result()))
    for language, resources in languages.items():
        write(packs / f"{language}.qvp", make_pack(game, {"text.qvr": resources.result()}))

    write(game / "sounds/click.wav", media.click())
    write(game / "sounds/menu.mp3", media.music())
    write(game / "movies/intro.bik", media.intro())

    (game / "maps").mkdir(exist_ok=True)
    for name, settings in MAPS.items():
        subprocess.run([make_map, game, game / f"maps/{name}.qvc", f"title={name}", *settings.split()],
                       check=True, stdout=subprocess.DEVNULL)


if __name__ == "__main__":
    main()
