#!/usr/bin/env python3
"""Writes transcendental.inc, the results of the transcendental instructions as mpmath finds them.

transcendental.py [CASES [SEED]], where CASES counts the operands of each instruction. Needs
python3-mpmath.
"""

import pathlib
import random
import sys

from mpmath import atan, cos, expm1, ln, log1p, mp, mpf, sin

BIAS = 0x3FFF
# The processors' pi, in units of 2^-64. The instructions promise results for it, not for the real one.
PI = 0x3243F6A8885A308D3


class Number:
    """sig * 2^exp; finite, not zero, with at most 64 bits."""

    def __init__(self, sig, exp, negative=False):
        shift = max(64 - sig.bit_length(), 0)
        shift = min(shift, max(exp + BIAS + 62, 0))  # Denormals stay as they are.
        self.sig, self.exp, self.negative = sig << shift, exp - shift, negative

    @property
    def mpf(self):
        return mpf(-self.sig if self.negative else self.sig) * mpf(2) ** self.exp

    def __str__(self):
        biased = self.exp + BIAS + 63 if self.sig >> 63 else 0
        return "{0x%016X, 0x%04X}" % (self.sig, self.negative << 15 | biased)


def trigonometric(x):
    """Sine and cosine."""
    quarter = mpf(PI) / 2**65
    n = int(mp.nint(x / quarter))
    r = x - n * quarter
    s, c = sin(r), cos(r)
    return [(s, c), (c, -s), (-s, -c), (-c, s)][n % 4]


def tangent(x):
    s, c = trigonometric(x)
    return s / c


def log2(x):
    mantissa, exponent = mp.frexp(x)
    return mpf(int(exponent) - 1) if mantissa == 0.5 else ln(x) / ln(2)


def angle(x, y):
    pi = mpf(PI) / 2**64
    a, b = abs(x), abs(y)
    result = atan(b / a) if b <= a else pi / 2 - atan(a / b)
    if x < 0:
        result = pi - result
    return -result if y < 0 else result


random_source = random.Random(int(sys.argv[2]) if len(sys.argv) > 2 else 1)
pick = random_source.randint


def number(low, high, signed=True):
    """A number from 2^low to below 2^(high + 1), often one of few bits."""
    bits = pick(1, 8) if pick(0, 3) == 0 else 64
    sig = 1 << 63 | pick(0, (1 << 63) - 1) >> (64 - bits) << (64 - bits)
    return Number(sig, pick(low, high) - 63, signed and pick(0, 1) == 1)


def denormal():
    return Number(pick(1, (1 << pick(1, 63)) - 1), -BIAS - 62, pick(0, 1) == 1)


def an_angle():
    kind = pick(0, 7)
    if kind == 0:
        return denormal() if pick(0, 1) else number(1 - BIAS, -60)
    if kind == 1:  # next to a multiple of pi/2
        multiple = pick(1, 1 << pick(1, 61)) * PI
        shift = multiple.bit_length() - 64
        return Number((multiple >> shift) + pick(0, 1), shift - 65)
    return number(-68, 62) if pick(0, 1) else number(-10, 10)


def a_fraction():
    return [denormal(), number(1 - BIAS, -1), number(-130, -1), number(-6, -1)][pick(0, 3)]


def a_positive():
    kind = pick(0, 5)
    if kind == 0:
        return Number(pick(1, (1 << pick(1, 63)) - 1), -BIAS - 62)
    if kind == 1:
        return Number(1, pick(-16000, 16000))
    if kind == 2:  # next to 1
        return Number((1 << 63) + pick(1, 1 << pick(1, 62)), -63)
    if kind == 3:
        return Number((1 << 64) - pick(1, 1 << pick(1, 62)), -64)
    return number(1 - BIAS, BIAS, False) if kind == 4 else number(-3, 3, False)


def above_minus_one():
    x = [denormal(), number(1 - BIAS, -1), number(-130, -1), number(-8, -1), number(0, BIAS, False)]
    return x[pick(0, 4)]


def a_factor():
    return number(-16000, 16000) if pick(0, 3) == 0 else number(-10, 10)


def a_ratio():
    """Two numbers, so often close that all methods have their turn."""
    x = number(-8000, 8000)
    if pick(0, 3) == 0:
        return x, number(1 - BIAS, BIAS)
    exponent = x.exp + 63
    return x, number(exponent - pick(1, 70), exponent + pick(1, 70))


INSTRUCTIONS = [
    ("Sin", lambda: (an_angle(), None), lambda x, _: trigonometric(x)[0]),
    ("Cos", lambda: (an_angle(), None), lambda x, _: trigonometric(x)[1]),
    ("Ptan", lambda: (an_angle(), None), lambda x, _: tangent(x)),
    ("F2xm1", lambda: (a_fraction(), None), lambda x, _: expm1(x * ln(2))),
    ("Yl2x", lambda: (a_positive(), a_factor()), lambda x, y: y * log2(x)),
    ("Yl2xp1", lambda: (above_minus_one(), a_factor()), lambda x, y: y * log1p(x) / ln(2)),
    ("Patan", a_ratio, angle),
]


def line(name, x, y, function):
    # Enough for the second term of any series beside the first.
    mp.prec = 400 + 3 * abs(x.exp - (y.exp if name == "Patan" else 0))
    exact = function(x.mpf, y.mpf if y else None)
    magnitude = abs(exact)
    exponent = max(int(mp.frexp(magnitude)[1]) - 64, -BIAS - 62)
    scaled = magnitude / mpf(2) ** exponent
    sig = int(mp.floor(scaled))
    rest = scaled - sig
    # Overflows and what rounds up to the smallest normal number have tests of their own.
    if exponent + 63 > BIAS or sig == (1 << 63) - 1 or name == "Yl2x" and exact == 0:
        return None
    # The first bit below the result, and whether there are more.
    code = 0 if rest == 0 else 2 if rest == 0.5 else 1 if rest < 0.5 else 3
    result = Number(sig, exponent, exact < 0) if sig else "{0, 0x%04X}" % (0x8000 * (exact < 0))
    return f"{{{name}, {x}, {y or '{}'}, {result}, {code}}},"


lines = ["// Written by transcendental.py."]
for name, operands, function in INSTRUCTIONS:
    written = 0
    while written < (int(sys.argv[1]) if len(sys.argv) > 1 else 100):
        text = line(name, *operands(), function)
        if text:
            lines.append(text)
            written += 1
pathlib.Path(__file__).with_suffix(".inc").write_text("\n".join(lines) + "\n")
