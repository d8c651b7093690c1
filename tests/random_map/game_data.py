"""Reads the game's resource archives (.qvr) and the footprints of its map objects.

Written from the file formats alone, so that the tests have something to hold the program's own
readers against.
"""

import os
import struct
import zlib

# The first archive that holds a name wins.
ARCHIVES = ["new", "x2_updates", "x2_override", "brenlow_updates", "brenlow_override", "updates",
            "text", "music", "movies", "x2", "brenlow", "varnholt"]


class Bytes:
    """A cursor over little-endian data that raises EOFError at the end."""

    def __init__(self, data, at=0):
        self.data = data
        self.at = at

    def take(self, n):
        part = self.data[self.at:self.at + n]
        if len(part) != n:
            raise EOFError(f"the data end at {len(self.data)}, inside a field at {self.at}")
        self.at += n
        return part

    def u8(self):
        return self.take(1)[0]

    def u16(self):
        return struct.unpack("<H", self.take(2))[0]

    def u32(self):
        return struct.unpack("<I", self.take(4))[0]

    def i32(self):
        return struct.unpack("<i", self.take(4))[0]

    def text(self):
        return self.take(self.u16()).decode("latin-1")


def gunzip(data):
    """Inflates the gzip members at the start of the data; whatever follows them is ignored."""
    out = b""
    while data[:2] == b"\x1f\x8b":
        member = zlib.decompressobj(31)
        out += member.decompress(data)
        if not member.eof:
            raise EOFError("a gzip member is cut short")
        data = member.unused_data
    return out


class GameData:
    def __init__(self, game_dir):
        self.entries = {}  # Lower-case name -> (path, offset, size, alias, name as stored).
        self.footprints = {}
        folder = next(f for f in (os.path.join(game_dir, n) for n in ("Data", "data"))
                      if os.path.isdir(f))
        for name in ARCHIVES:
            path = os.path.join(folder, name + ".qvr")
            if os.path.exists(path):
                self._read_directory(path)

    def _read_directory(self, path):
        with open(path, "rb") as f:
            data = f.read()
        if data[:4] != b"QVR\x05":
            raise ValueError(f"{path} is no archive")
        directory = Bytes(data, struct.unpack("<I", data[4:8])[0])
        for _ in range(directory.u32()):
            offset, size = directory.u32(), directory.u32()
            directory.take(8)
            name, _, alias = directory.text(), directory.text(), directory.text()
            directory.take(4)
            self.entries.setdefault(name.lower(), (path, offset, size, alias.lower(), name))

    def read(self, name):
        for _ in range(8):
            path, offset, size, alias, _ = self.entries[name.lower()]
            if not alias:
                with open(path, "rb") as f:
                    f.seek(offset)
                    data = f.read(size)
                return gunzip(data) if data[:2] == b"\x1f\x8b" else data
            name = alias
        raise KeyError(f"{name}: too many aliases")

    def footprint(self, model):
        """The footprint of an object model, or None when the game has none of that name."""
        if model not in self.footprints:
            names = (f"adv_object.{model}{end}".lower() for end in ("", ".qvd"))
            found = next((name for name in names if name in self.entries), None)
            self.footprints[model] = found and Footprint(self.read(found))
        return self.footprints[model]


class Footprint:
    """The cells of an object: (x, y) lies x rows and y columns from the object's own cell."""

    def __init__(self, data):
        r = Bytes(data)
        version = r.u16()
        r.take(1)
        has_edges = r.u16() if version >= 3 else 0
        self.w, self.h = w, h = r.u16(), r.u16()

        def bits(n):
            packed = r.take((n + 7) // 8)
            return [packed[i // 8] >> (i % 8) & 1 for i in range(n)]

        grid = bits(w * h)
        self.blocked = {(i % w, i // w) for i in range(w * h) if grid[i]}
        self.cells = {(x, y) for x in range(w) for y in range(h)}
        self.entries = set()
        if has_edges:
            across, along = bits(w * (h + 1)), bits((w + 1) * h)
            for x, y in self.cells:
                # Each side: its mark, the neighbour behind it, whether it is on the outline.
                sides = [(across[y * w + x], (x, y - 1), y == 0),
                         (across[(y + 1) * w + x], (x, y + 1), y == h - 1),
                         (along[x * h + y], (x - 1, y), x == 0),
                         (along[(x + 1) * h + y], (x + 1, y), x == w - 1)]
                if any(mark and ((x, y) in self.blocked or outer) for mark, _, outer in sides):
                    self.entries |= {cell for mark, cell, _ in sides if mark}
        else:
            triggers = bits(w * h)
            for x, y in self.cells:
                if triggers[y * w + x]:
                    self.entries |= {(x, y - 1), (x, y + 1), (x - 1, y), (x + 1, y)}
        self.entries -= self.blocked
        if version >= 6:
            r.take((2 * w * (h + 1) + 7) // 8 + (2 * h * (w + 1) + 7) // 8 + (w + 1) * (h + 1))
        self.kinds = []
        if version >= 2:
            r.take(2)
            self.kinds = [(r.u16(), r.text()) for _ in range(3)]
