#!/usr/bin/env python3
"""Writes small Bink movies for tests and for the sample title; there is no free encoder.

As a module:

    movie(64, 48, frames=30, rate=(15, 1), tracks=[7], picture=lambda frame, x, y: (y, 128, 128))

Nothing is compressed, so a movie with a picture takes 1.5 bytes for each pixel of each frame.
"""
import argparse
import struct

SOUND_RATE = 22050
SAMPLES_PER_FRAME = 960  # one block of sound

_BLOCK = 8  # pixels along the side of a block
_RAW_BLOCK = 9
_TREES = 23  # code tables at the start of a plane; number 0 leaves every nibble as it is
_KEY_FRAME = 1
_SIXTEEN_BIT_MONO = 0x4000
_LARGEST_SOUND_PACKET = 65536
_SOUND_BLOCK_BYTES = 112
_PLANES = (0, 2, 1)  # of (Y, U, V), in the order in which they are stored


def solid_colour(frame):
    """(Y, U, V) of a frame, from 0, of a movie without a picture."""
    return (16 + 40 * frame) & 255, 200, 90


def pattern(frame, x, y):
    """A picture in which neighbours differ, and every frame from the others."""
    return 16 + (7 * x + 13 * y + 29 * frame) % 220, 64 + 5 * x % 128, 64 + (9 * y + frame) % 128


def _bits(fields):
    """(value, width) pairs, lowest bit first, padded to whole 32-bit words."""
    digits = "".join(format(value, f"0{width}b")[::-1] for value, width in fields)
    return int(digits[::-1], 2).to_bytes((len(digits) + 31) // 32 * 4, "little")


def _count(value, most):
    """How many values of one kind follow for a row of blocks, of which it can have `most`."""
    return value, (most + 511).bit_length()


def _raw_plane(width, columns, rows, sample):
    """A plane of columns x rows blocks that hold sample(x, y) as it is."""
    across = (max(width, _BLOCK) + _BLOCK - 1) // _BLOCK
    fields = [(0, 4)] * _TREES
    for row in range(rows):
        # A kind of value of which a row has none is not asked for again.
        def none(*most):
            return [_count(0, m) for m in most] if row == 0 else []

        fields += [_count(columns, across), (1, 1), (_RAW_BLOCK, 4)]  # all of one type
        fields += none(across // 2)  # types of scaled blocks
        fields += [_count(columns * _BLOCK**2, columns * _BLOCK**2), (0, 1)]
        for column in range(columns):
            for y in range(row * _BLOCK, (row + 1) * _BLOCK):
                for x in range(column * _BLOCK, (column + 1) * _BLOCK):
                    value = sample(x, y)
                    fields += [(value >> 4, 4), (value & 15, 4)]
        # Patterns, motion in x and y, two kinds of mean value, runs.
        fields += none(columns * 8, across, across, across, across, columns * 48)
    return _bits(fields)


def _video(width, height, frame, picture):
    def plane(index):
        if picture is None:
            return _bits([(1, 1), (solid_colour(frame)[index], 8)])
        step = 1 if index == 0 else 2
        columns, rows = (-(-size // (_BLOCK * step)) for size in (width, height))
        return _raw_plane(width // step, columns, rows,
                          lambda x, y: picture(frame, x * step, y * step)[index])

    return bytes(4) + b"".join(plane(index) for index in _PLANES) + bytes(8)


def _sound(position):
    """A block with only its first coefficient: an exponent, a mantissa and a sign."""
    block = _bits([(max(20 - position, 0), 5), (1 << 22, 23), (0, 1)])
    packet = struct.pack("<I", 2048) + block.ljust(_SOUND_BLOCK_BYTES, b"\0")
    return struct.pack("<I", len(packet)) + packet


def movie(width, height, frames, rate=(15, 1), tracks=(), picture=None):
    """The bytes of a movie with rate[0] / rate[1] frames a second.

    tracks: the ids of its mono sound tracks. Every sample of the first is 0.5, of the second 0.25
    and so on.
    picture(frame, x, y) gives (Y, U, V), with Y from 16 to 235; it is also asked for up to 15 pixels
    beyond the edges. Without it each frame is its solid_colour, with Y from 0 to 255.
    """
    sound = b"".join(_sound(position) for position in range(len(tracks)))
    packets = [sound + _video(width, height, frame, picture) for frame in range(frames)]

    # Only the later revision can fill a plane at once. Its header has one more word.
    signature, tables = (b"BIKk", bytes(4)) if picture is None else (b"BIKi", b"")
    tables += struct.pack("<I", _LARGEST_SOUND_PACKET) * len(tracks)
    tables += struct.pack("<HH", SOUND_RATE, _SIXTEEN_BIT_MONO) * len(tracks)
    tables += struct.pack(f"<{len(tracks)}I", *tracks)

    header = struct.Struct("<4s10I")
    offsets = [header.size + len(tables) + 4 * (frames + 1)]
    for packet in packets:
        offsets.append(offsets[-1] + len(packet))
    size = offsets[-1]
    offsets[0] |= _KEY_FRAME
    return b"".join([
        header.pack(signature, size - 8, frames, max(map(len, packets)), frames, width, height, *rate,
                    0, len(tracks)),
        tables, struct.pack(f"<{len(offsets)}I", *offsets), *packets])


def main():
    parser = argparse.ArgumentParser(description="Writes a small Bink movie.")
    parser.add_argument("out")
    for name in ("width", "height", "frames", "rate_numerator", "rate_divisor"):
        parser.add_argument(name, type=int)
    parser.add_argument("track_id", type=int, nargs="*")
    parser.add_argument("--pattern", action="store_true", help="in place of solid colours")
    args = parser.parse_args()
    with open(args.out, "wb") as out:
        out.write(movie(args.width, args.height, args.frames, (args.rate_numerator, args.rate_divisor),
                        args.track_id, pattern if args.pattern else None))


if __name__ == "__main__":
    main()
