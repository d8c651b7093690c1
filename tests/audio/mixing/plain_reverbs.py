"""Both reverbs once more, as their formulas stand: in doubles, a frame at a time, with lists that
only grow in place of rings. Floats come in on standard input, and stereo floats go out.

    plain_reverbs.py digital RATE TIME PREDELAY DAMPING   (mono input)
    plain_reverbs.py room RATE CHUNK CHANGE_AT ROOM ROOM  (stereo input; a ROOM is FIELDS, with commas)
"""
import array
import sys
from math import cos, exp, floor, log, log10, pi, sin, sqrt, tan
from types import SimpleNamespace

FIELDS = """size gain gain_lf decay hf_ratio lf_ratio refl_gain refl_delay refl_pan late_gain
    late_delay late_pan diffusion echo_time echo_depth mod_time mod_depth air hf lf limit""".split()


def ago(line, frames):
    """1 is the newest."""
    return line[-frames] if frames <= len(line) else 0


def digital(rate, time, predelay, damping, signal):
    a = 1 / tan(damping * pi / 8)
    b = 1 / (a * a + sqrt(2) * a + 1)
    b1, b2 = 2 * (1 - a * a) * b, (1 - sqrt(2) * a + a * a) * b
    g1, g2 = 0.7000465, 0.6999996
    combs = {delay: [] for delay in (0.0297, 0.0371, 0.0411, 0.0437)}
    xs, ys, first, second = [], [], [], []
    for x in ([0] * round(rate * predelay) + list(signal))[:len(signal)]:
        y = b * (x + 2 * ago(xs, 1) + ago(xs, 2)) - b1 * ago(ys, 1) - b2 * ago(ys, 2)
        xs.append(x)
        ys.append(y)
        total = 0
        for delay, line in combs.items():
            c = ago(line, round(delay * rate))
            line.append(c * 0.001 ** (delay / time) + y)
            total += c
        v1, v2 = ago(first, round(0.005 * rate)), ago(second, round(0.0017 * rate))
        first.append(g1 * v1 + total)
        m = v1 - g1 * first[-1]
        second.append(0.25 * m + g2 * v2)
        yield v2 - g2 * second[-1]
        yield v2 - g2 * (0.15 * m + g2 * v2)


def db(level):
    return 10 ** (level / 20)


def onset(text):
    taps = (tap.split("/") for tap in text.split())
    return [(float(ms), float(sign + "1") * db(float(level))) for ms, level, sign in taps]


FIRST = [(0, 0, None, -18), (0, 1, -18, -18), (2.67, 0, -21.1, -21.1), (0, 1.657, -18, None),
         (0, 2.29, -21.1, -21.1)]
LATER = [
    (5.31, 5.31, 2.93, 0, +1), (6.17, 4.27, 3.618, 0, +1), (10.21, 10.21, 1.989, -3, +1),
    (9.02, 9.02, 4.29, -3, +1), (10.6, 10.6, 4.87, -8, -1), (12.33, 11.88, 5.58, -8, -1),
    (17.73, 17.73, 3.98, -11, -1), (18.06, 18.06, 6.29, -11, -1), (15.91, 15.91, 6.8, -16, +1),
    (18.5, 19.48, 7.54, -16, +1), (22.1, 22.1, 7.53, -19, +1), (22.7, 22.7, 8.0, -24, -1)]
BURST_L = onset("""
    1.312/-26.4/+ 1.75/-26.5/+ 2.229/-23.3/+ 3.5/-23.4/+ 3.771/-26.8/+ 4.208/-26.7/-
    4.687/-24.1/+ 5.958/-23.9/- 6.937/-28.3/+ 7.375/-28.0/- 7.854/-25.1/- 9.125/-25.2/+
    10.958/-28.7/+ 11.375/-28.8/+ 11.875/-25.6/- 13.125/-25.6/- 16.042/-26.0/+ 16.479/-26.1/+
    16.958/-22.9/+ 18.229/-23.0/+ 22.521/-26.1/+ 22.958/-25.9/- 23.437/-23.2/+ 24.708/-23.0/-
    30.792/-25.6/+ 31.229/-25.5/- 31.708/-22.6/- 32.979/-22.6/+ 41.312/-26.4/+ 41.75/-26.3/+
    42.229/-23.2/- 43.5/-23.2/-""")
BURST_R = onset("""
    0.021/-23.3/+ 1.312/-26.4/+ 1.75/-26.5/+ 2.229/-23.3/+ 2.479/-24.1/+ 3.771/-27.0/+
    4.208/-26.7/- 4.687/-24.0/+ 5.646/-25.3/+ 6.937/-28.4/+ 7.375/-27.9/- 7.854/-25.0/-
    9.646/-25.8/+ 10.958/-28.8/+ 11.375/-28.9/+ 11.875/-25.5/- 14.75/-23.0/+ 16.042/-26.1/+
    16.479/-26.2/+ 16.958/-23.0/+ 21.229/-23.2/+ 22.521/-26.2/+ 22.958/-25.8/- 23.437/-23.2/+
    29.5/-22.7/+ 30.792/-25.7/+ 31.229/-25.4/- 31.708/-22.5/- 40.021/-23.3/+ 41.312/-26.5/+
    41.75/-26.4/+ 42.229/-23.2/-""")
PRIMARY_L = onset("""
    1.75/-17.3/+ 4.687/-14.9/+ 9.125/-16.2/+ 10.937/-19.8/+""")
PRIMARY_R = onset("""
    1.75/-17.3/+ 4.687/-14.9/+ 9.646/-16.7/+ 10.937/-19.8/+""")
DECAY = log(1e6)


def clamp(x, low, high):
    return max(low, min(high, x))


def nearest(x):
    return floor(x + 0.5)


def pole(t, w):
    if t >= 1:
        return 0
    t = max(t, 1e-4)
    e, d = 1 - t * t * cos(w), 1 - t * t
    return (e - sqrt(max(e * e - d * d, 0))) / d


def high_pass(g, w):
    if g >= 1:
        return 1
    low, high = -1, 1
    for _ in range(60):
        a = (low + high) / 2
        if g * g <= ((1 + a) / 2) ** 2 * 2 * (1 - cos(w)) / (1 - 2 * a * cos(w) + a * a):
            high = a
        else:
            low = a
    return (low + high) / 2


def shelf(a, w, t):
    h = (1 - a) / (1 - a * complex(cos(w), -sin(w)))
    m = abs(h) ** 2
    disc = h.real ** 2 - (1 - t * t) * m
    return max(0, 1 - h.real / m if disc < 0 else 1 + (sqrt(disc) - h.real) / m)


def pans(x):
    return sqrt(1 - clamp(x, -1, 1)), sqrt(1 + clamp(x, -1, 1))


def design(fs, text):
    p = SimpleNamespace(**dict(zip(FIELDS, map(float, text.split(",")))))
    s = SimpleNamespace(reflections=[], burst=[], feed=[])
    w_hf = 2 * pi * clamp(p.hf, 1000, min(0.45 * fs, 20000)) / fs
    w_lf = 2 * pi * clamp(p.lf, 20, 1000) / fs
    s.lf_a = high_pass(clamp(p.gain_lf, 1e-5, 1), w_lf)
    refl_ms, rev_ms = clamp(p.refl_delay, 0, 0.3) * 1000, clamp(p.late_delay, 0, 0.1) * 1000

    left, right = (side * p.refl_gain * p.gain * db(2.45) for side in pans(p.refl_pan))
    at = lambda ms, x: nearest((ms + refl_ms + x * (0.974 + 0.0951 * rev_ms)) * fs / 1000)
    for ms, x, l, r in FIRST:
        s.reflections.append((at(ms, x), left * db(l) if l else 0, right * db(r) if r else 0))
    for l_ms, r_ms, x, level, sign in LATER:
        g = sign * db(level - 11.6)
        s.reflections += [(at(l_ms, x), g * left, 0), (at(r_ms, x), 0, g * right)]

    decay, hf = clamp(p.decay, 0.1, 20), clamp(p.hf_ratio, 0.1, 2)
    if p.limit and 0 < p.air < 1:
        hf = min(hf, 60 / (-20 * log10(p.air) * 343.3) / decay)
    hf = clamp(hf, 0.1, 1)
    lf = (1 + 0.12 * exp(-decay / 3)) * clamp(p.lf_ratio, 0.1, 2)
    d = clamp(p.diffusion, 0, 1)

    taps = {}
    for table, side, weight in ((BURST_L, 0, sqrt(d)), (BURST_R, 1, sqrt(d)),
                                (PRIMARY_L, 0, sqrt(1 - d * d)), (PRIMARY_R, 1, sqrt(1 - d * d))):
        for ms, g in table:
            taps.setdefault(nearest(ms * fs / 1000), [0, 0])[side] += g * weight
    e_burst = sum(l * l + r * r for l, r in taps.values()) / 2
    e_left = sum(l * l for l, _ in taps.values())
    e_ref = sum(g * g for _, g in BURST_L + BURST_R) / 2
    tail_delay, line_scale = (1 - d) * 0.08, clamp(p.size / 3, 0.1, 1)
    s.lengths = [max(2, nearest(ms * line_scale * fs / 1000))
                 for ms in (53.1, 58.7, 64.3, 69.9, 76.1, 82.9, 91.3, 100.7)]
    t0 = -DECAY * (0.0531 + tail_delay) / decay
    scale = sqrt(e_ref * 1.6441835124318303 /
                 (e_burst * (0.43 * decay / 0.607882464550428 * exp(t0) + 1)))
    pre, lg = nearest((refl_ms + rev_ms) * fs / 1000), p.late_gain * p.gain * db(4.45) * scale
    s.late = pans(p.late_pan)
    for delay, (l, r) in taps.items():
        s.feed.append((delay + pre + nearest(tail_delay * fs), l * lg, 0))
        s.burst.append((delay + pre, l * lg * s.late[0], r * lg * s.late[1]))
    s.burst_a = pole(db(-60 * 0.08 * (1 / (decay * hf) - 1 / decay)), w_hf)

    s.lfs_a = exp(-3 * w_lf) if lf < 1 else exp(-w_lf)
    es = clamp(p.echo_depth, 0, 1) * 0.5
    bi = exp(-DECAY * (tail_delay + 0.03 - (1 - line_scale) * 0.0531) / decay)
    s.tail_in = sqrt((1 - es) * 0.125 * e_burst / (0.044 * fs) * 0.43 * sum(s.lengths) / e_left * bi)
    losses = [-60 * length / (decay * fs) for length in s.lengths]
    s.line_g = [db(loss) for loss in losses]
    s.hf_a = [pole(db((1 / hf - 1) * loss), w_hf) for loss in losses]
    s.lfs_gain = [shelf(s.lfs_a, w_lf, db((1 / lf - 1) * loss)) for loss in losses]
    s.rot = cos(d * pi / 4), sin(d * pi / 4)

    et = clamp(p.echo_time, 0.075, 0.25)
    s.echo_delay, s.ge = nearest(et * fs), 10 ** (-3 * et / decay)
    s.echo_a = pole(10 ** ((1 / hf - 1) * (-3 * et / decay)), w_hf)
    s.echo_gain = s.ge * sqrt(0.43 * e_burst / 0.044 * decay / DECAY * exp(t0) * es /
                              (e_left * s.ge ** 2 / (1 - s.ge ** 2)))
    mt = clamp(p.mod_time, 0.04, 4)
    s.mod_depth = min(s.lengths[0] * 0.5, 0.004 * fs,
                      clamp(p.mod_depth, 0, 1) * 0.01 * mt / (2 * pi) * fs)
    s.mod_step = 2 * pi / (fs * mt)
    return s


def tap_sums(s, past):
    sums = []
    for taps in (s.reflections, s.burst, s.feed):
        left = right = 0
        for delay, l, r in taps:
            left += past[-1 - delay] * l
            right += past[-1 - delay] * r
        sums += [left, right]
    return sums


def delayed(line, frames):
    whole = int(frames)
    t = frames - whole
    return (-t * (t - 1) * (t - 2) / 6 * line[1 - whole] +
            (t + 1) * (t - 1) * (t - 2) / 2 * line[-whole] -
            (t + 1) * t * (t - 2) / 2 * line[-1 - whole] +
            (t + 1) * t * (t - 1) / 6 * line[-2 - whole])


def room(fs, chunk, change_at, before, after, signal):
    past, echo, *lines = ([0] * fs for _ in range(10))
    hf_z, lfs_z, burst_z = [0] * 8, [0] * 8, [0] * 3
    last_x = last_y = echo_z = phase = 0
    a, b = ((sqrt(0.85) + sign * sqrt(0.15)) / sqrt(8) for sign in (1, -1))
    for n, (left, right) in enumerate(zip(signal[::2], signal[1::2])):
        s = before if n < change_at else after
        x = (left + right) / 2
        if s.lf_a < 1:
            last_x, last_y = x, (s.lf_a + 1) / 2 * (x - last_x) + s.lf_a * last_y
            x = last_y
        past.append(x)
        sums = tap_sums(s, past)
        if change_at <= n < change_at + chunk:
            v = (n - change_at + 1) / chunk
            sums = [old + (new - old) * v for old, new in zip(tap_sums(before, past), sums)]
        burst_z = [z + (x - z) * (1 - s.burst_a) for z, x in zip(burst_z, sums[2:])]
        feed = burst_z[2]

        o = []
        for i, line in enumerate(lines):
            y = delayed(line, s.lengths[i] + s.mod_depth * sin(phase + i * pi / 4))
            hf_z[i] += (y * s.line_g[i] - hf_z[i]) * (1 - s.hf_a[i])
            lfs_z[i] += (hf_z[i] - lfs_z[i]) * (1 - s.lfs_a)
            o.append(hf_z[i] + (s.lfs_gain[i] - 1) * lfs_z[i])
        late = b * sum(o[::2]) + a * sum(o[1::2]), a * sum(o[::2]) + b * sum(o[1::2])
        for span in (1, 2, 4):
            o = [s.rot[0] * o[i] + (-1 if i & span else 1) * s.rot[1] * o[i ^ span] for i in range(8)]
        for line, sign, back in zip(lines, (1, 1, -1, 1, -1, -1, 1, -1), o):
            line.append(s.tail_in * feed * sign + back)
        echo_z += (echo[-s.echo_delay] - echo_z) * (1 - s.echo_a)
        echo.append(s.ge * echo_z + feed)
        phase += s.mod_step
        for side in (0, 1):
            yield (echo_z * s.echo_gain + late[side]) * s.late[side] + burst_z[side] + sums[side]


def main(kind, rate, *settings):
    rate, signal = int(rate), array.array("f", sys.stdin.buffer.read())
    if kind == "digital":
        out = digital(rate, *map(float, settings), signal)
    else:
        chunk, change_at, *rooms = settings
        out = room(rate, int(chunk), int(change_at), *(design(rate, r) for r in rooms), signal)
    sys.stdout.buffer.write(array.array("f", out).tobytes())


if __name__ == "__main__":
    main(*sys.argv[1:])
