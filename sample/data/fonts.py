"""Bitmap fonts, drawn from DejaVu."""

import formats
from drawing import convert

FACE = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
SIZES = [16, *range(20, 37, 2)]
FIRST = 32


def font(size, code_page):
    letters = bytes(range(FIRST, 256)).decode(f"cp{code_page}", "replace").replace("\ufffd", " ")
    cell = 2 * size
    places = []
    for i, letter in enumerate(letters):
        escaped = {"\\": "\\\\", "%": "%%", "@": "\\@", "\x7f": " "}.get(letter, letter)
        places += ["-annotate", f"+{size // 2}+{i * size + round(0.78 * size)}", escaped]
    ink = convert("-size", f"{cell}x{size * len(letters)}", "xc:black", "-fill", "white", "-font", FACE,
                  "-pointsize", round(0.76 * size), *places, "-depth", 8, "gray:-")

    glyphs = []
    for i in range(len(letters)):
        pixels = ink[i * cell * size:(i + 1) * cell * size]
        inked = [x for x in range(cell) if max(pixels[x::cell]) > 40]
        if not inked:
            glyphs.append((0, size // 4, b""))
            continue
        left, right = inked[0], inked[-1] + 1
        rows = (pixels[y * cell + left:y * cell + right] for y in range(size))
        glyphs.append((right - left, 1 + size // 30, b"".join(rows)))
    return formats.font(size, FIRST, glyphs)


def resources(code_page):
    return {f"font.prose.{size}.qvd": font(size, code_page) for size in SIZES}
