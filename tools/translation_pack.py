#!/usr/bin/env python3
"""Write a translation pack (.qvp) for a game folder. Also a module: see make_pack.

    translation_pack.py GAME TRANSLATION PACK

GAME holds the English game. In the folder TRANSLATION, archives/ARCHIVE/RESOURCE replaces that
resource of GAME/Data/ARCHIVE, and what lies below files/ becomes the pack's loose files.
"""

import gzip
import pathlib
import struct
import sys


def counted(text):
    data = text.encode("utf-8")
    return struct.pack("<H", len(data)) + data


def entry_positions(archive):
    """Where each entry of an archive's directory begins, by the resource's name in lower case."""
    if archive[:4] != b"QVR\x05":
        raise ValueError("not an archive")
    (at,) = struct.unpack_from("<I", archive, 4)
    (count,) = struct.unpack_from("<I", archive, at)
    at += 4
    positions = {}
    for _ in range(count):
        start, texts = at, []
        at += 16
        for _ in range(3):
            (length,) = struct.unpack_from("<H", archive, at)
            texts.append(archive[at + 2:at + 2 + length])
            at += 2 + length
        at += 4
        positions.setdefault(texts[0].lower(), start)
    return positions


def archive_record(name, english, resources):
    """A resource is stored compressed where the English one is."""
    positions = entry_positions(english)
    entries, data = bytearray(), bytearray()
    for resource, contents in resources.items():
        position = positions.get(resource.encode("latin-1").lower())
        if position is None:
            raise ValueError(f"{name} holds no {resource}")
        (offset,) = struct.unpack_from("<I", english, position)
        compressed = english[offset:offset + 2] == b"\x1f\x8b"
        stored = gzip.compress(contents, mtime=0) if compressed else contents
        entries += struct.pack("<I", position) + english[position:position + 12]
        entries += struct.pack("<III", len(english) + len(data), len(stored), len(contents))
        data += stored
    sizes = struct.pack("<QQI", len(english), len(data), len(resources))
    return counted(name) + sizes + entries + data


def make_pack(game, archives, files=None):
    """The bytes of a pack for the English game in the folder `game`.

    archives: {archive's file name: {resource's name: bytes}}
    files:    {path below the game's folder: bytes}
    """
    pack = [b"QVP1", struct.pack("<I", len(archives))]
    for name, resources in archives.items():
        pack.append(archive_record(name, pathlib.Path(game, "Data", name).read_bytes(), resources))
    if files:
        pack += [b"QVPF", struct.pack("<I", len(files))]
        for path, contents in files.items():
            pack += [counted(path), struct.pack("<Q", len(contents)), contents]
    return b"".join(pack)


def files_below(folder):
    return {path.relative_to(folder).as_posix(): path.read_bytes()
            for path in sorted(folder.rglob("*")) if path.is_file()}


def main():
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    game, translation, pack = map(pathlib.Path, sys.argv[1:])
    archives = {folder.name: files_below(folder) for folder in sorted(translation.glob("archives/*"))}
    try:
        pack.write_bytes(make_pack(game, archives, files_below(translation / "files")))
    except (OSError, ValueError) as error:
        sys.exit(f"translation_pack.py: {error}")


if __name__ == "__main__":
    main()
