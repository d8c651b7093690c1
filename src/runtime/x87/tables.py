#!/usr/bin/env python3
"""Writes tables.h, the constants of exponentials, logarithms and arctangents. Needs python3-mpmath."""

import pathlib

from mpmath import atan, ln, mp, mpf

mp.prec = 400

# Name, number of entries, text and value of entry k.
TABLES = [
    ("kAtanTable", 17, "atan(k/16)", lambda k: atan(mpf(k) / 16)),
    ("kExp2Table", 32, "2^(k/32)", lambda k: mpf(2) ** (mpf(k) / 32)),
    ("kLnTable", 46, "ln((45 + k)/64)", lambda k: ln(mpf(45 + k) / 64)),
]
CONSTANTS = [("kLn2", ln(2)), ("kLog2E", 1 / ln(2))]


def quad(value):
    """The nearest 128-bit float, as the initialiser of a Q."""
    word = 0
    if value != 0:
        with mp.workprec(113):
            sign, mantissa, exponent, bits = (+value)._mpf_
        biased = 0x3FFF + exponent + bits - 1
        fraction = (mantissa << (113 - bits)) - (1 << 112)
        word = sign << 127 | biased << 112 | fraction
    return "{{0x%016X, 0x%016X}}" % (word & (1 << 64) - 1, word >> 64)


lines = [
    "// The constants of exponentials, logarithms and arctangents. Written by tables.py.",
    "#pragma once",
    "",
    '#include "runtime/x87/quad.h"',
    "",
    "namespace recomp::x87 {",
    "",
]
lines += [f"inline constexpr Q {name} = {quad(value)};" for name, value in CONSTANTS]
for name, count, text, entry in TABLES:
    entries = [f"{quad(entry(k))}," for k in range(count)]
    lines += ["", f"// Entry k is {text}.", f"inline constexpr Q {name}[] = {{"]
    lines += ["    " + " ".join(entries[k : k + 2]) for k in range(0, count, 2)]
    lines += ["};"]
lines += ["", "}  // namespace recomp::x87", ""]
pathlib.Path(__file__).with_suffix(".h").write_text("\n".join(lines))
