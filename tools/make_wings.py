#!/usr/bin/env python3
"""Draws the pictures that fill the sides of a wide screen: hills under a sky in each faction's colour.

    make_wings.py FOLDER
"""

import math
import pathlib
import subprocess
import sys

WIDTH, HEIGHT, RANGES = 540, 1440, 5
TINTS = {"life": (232, 208, 96), "order": (80, 144, 216), "death": (138, 122, 156),
         "chaos": (216, 88, 64), "nature": (88, 168, 96), "might": (176, 120, 64)}
WHITE, BLACK = (255, 255, 255), (0, 0, 0)


def mix(a, b, share):
    return tuple(round(x + (y - x) * share) for x, y in zip(a, b))


def name_of(colour):
    return "#%02X%02X%02X" % colour


def draw(path, sky, horizon, ground):
    phase = sum(path.stem.encode("ascii"))
    shapes = f"fill {name_of(mix(horizon, WHITE, 0.6))} ellipse {150 + phase % 240},430 56,56 0,360"
    for i in range(1, RANGES + 1):
        ridge = [(x, 560 + 140 * i + 46 * math.sin(x / (70 + 22 * i) + phase * i) + 12 * math.sin(x / 31 + i))
                 for x in range(0, WIDTH + 1, 4)]
        corners = " ".join(f"{x},{y:.1f}" for x, y in [*ridge, (WIDTH, HEIGHT), (0, HEIGHT)])
        shapes += f" fill {name_of(mix(horizon, ground, i / RANGES))} polygon {corners}"
    subprocess.run(["convert", "-size", f"{WIDTH}x{HEIGHT * 5 // 8}", f"gradient:{name_of(sky)}-{name_of(horizon)}",
                    "-extent", f"{WIDTH}x{HEIGHT}", "-draw", shapes, "-quality", "92", path], check=True)


def main():
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    folder = pathlib.Path(sys.argv[1])
    folder.mkdir(parents=True, exist_ok=True)
    for faction, tint in TINTS.items():
        draw(folder / f"{faction}_light.jpg", mix(tint, WHITE, 0.3), mix(tint, WHITE, 0.85), mix(tint, BLACK, 0.3))
        draw(folder / f"{faction}_dark.jpg", mix(tint, BLACK, 0.85), mix(tint, BLACK, 0.4), mix(tint, BLACK, 0.9))
    draw(folder / "paradise.jpg", (40, 84, 130), (206, 222, 200), (24, 58, 48))
    draw(folder / "hell.jpg", (44, 28, 66), (232, 150, 104), (40, 20, 30))


if __name__ == "__main__":
    main()
