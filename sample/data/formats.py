"""Writes the game's file formats."""

import gzip
import struct


def archive(entries):
    stored, directory = bytearray(), bytearray()
    for i, (name, data) in enumerate(entries.items()):
        alias = data if isinstance(data, str) else ""
        data = b"" if alias else data
        size = len(data)
        if i % 3 == 0 and data:
            data = gzip.compress(data, 9, mtime=0)
        directory += struct.pack("<IIII", 8 + len(stored), len(data), size, 0)
        for text in (name, "", alias):
            directory += struct.pack("<H", len(text)) + text.encode("ascii")
        directory += bytes(4)
        stored += data
    head = b"QVR\x05" + struct.pack("<I", 8 + len(stored))
    return head + bytes(stored) + struct.pack("<I", len(entries)) + bytes(directory)


def table(rows):
    out = struct.pack("<I", len(rows))
    for row in rows:
        out += struct.pack("<H", len(row))
        for cell in row:
            data = cell.encode("latin-1")
            out += struct.pack("<H", len(data)) + data
    return out


def layer(name, left, top, width, rgba):
    """A picture of at most 256 colours with its place in a sheet. Each row is one run."""
    height = len(rgba) // (4 * width)
    alphas = rgba[3::4].translate(bytes((a + 8) // 17 for a in range(256)))
    rows, colours, coverage = bytearray(), [], bytearray()
    for y in range(height):
        row = alphas[y * width:(y + 1) * width]
        end = len(row.rstrip(b"\0"))
        begin = min(width - len(row.lstrip(b"\0")), end)
        rows += struct.pack("<HHI", begin, end, len(colours))
        colours += struct.unpack_from(f"<{end - begin}I", rgba, 4 * (y * width + begin))
        coverage += row[begin:end]

    palette = {}
    pixels = bytes(palette.setdefault(colour & 0xFFFFFF, len(palette)) for colour in colours)
    coverage.append(0)
    return b"".join([
        struct.pack("<HBB", len(palette), 0, 0), *(rgb.to_bytes(3, "big") for rgb in palette),
        struct.pack("<H", len(name)), name.encode("ascii"),
        struct.pack("<B4i", 4, left, top, left + width, top + height), rows, pixels,
        bytes(low | high << 4 for low, high in zip(coverage[::2], coverage[1::2]))])


def sheet(layers):
    return struct.pack("<H", len(layers)) + b"".join(layers)


def font(height, first, glyphs):
    """glyphs: for each byte from `first` on, (width, blank pixels after it, ink from 0 to 255)."""
    out = bytes([1, 0, first, height, height, 0, len(glyphs)])
    for width, after, ink in glyphs:
        out += struct.pack("<4i", width, height, 0, after) + bytes((v + 8) // 17 << 4 for v in ink)
    return out
