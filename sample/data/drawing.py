"""Shapes for ImageMagick's -draw, and the layers that are drawn from them."""

import math
import subprocess

import formats


def convert(*arguments):
    return subprocess.run(["convert", *map(str, arguments)], check=True, stdout=subprocess.PIPE).stdout


def box(colour, left, top, right, bottom):
    return f"fill {colour} rectangle {left},{top} {right - 1},{bottom - 1} "


def plate(colour, left, top, right, bottom, radius):
    return f"fill {colour} roundrectangle {left},{top} {right - 1},{bottom - 1} {radius},{radius} "


def oval(colour, x, y, rx, ry=None):
    return f"fill {colour} ellipse {x},{y} {rx},{ry or rx} 0,360 "


def shape(colour, *corners):
    return f"fill {colour} polygon " + " ".join(f"{x:.1f},{y:.1f}" for x, y in corners) + " "


def star(colour, x, y, points, outer, inner):
    angles = [math.pi * i / points for i in range(2 * points)]
    radii = [outer, inner] * points
    return shape(colour, *((x + r * math.sin(a), y - r * math.cos(a)) for a, r in zip(angles, radii)))


def outlined(colour, shapes):
    return f"stroke {colour} {shapes} stroke none "


def draw(name, area, shapes):
    """A layer: what the shapes show of the area (left, top, right, bottom) of its sheet."""
    left, top, right, bottom = area
    rgba = convert("-size", f"{right - left}x{bottom - top}", "xc:none",
                   "-draw", f"translate {-left},{-top} {shapes}",
                   "+dither", "-colors", 255, "-depth", 8, "rgba:-")
    return formats.layer(name, left, top, right - left, rgba)
