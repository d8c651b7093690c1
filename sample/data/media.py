"""What is heard, and the intro."""

import io
import math
import struct
import subprocess
import wave

import make_movie

RATE = 22050


def wav(samples):
    file = io.BytesIO()
    with wave.open(file, "wb") as out:
        out.setparams((1, 2, RATE, 0, "NONE", ""))
        out.writeframes(struct.pack(f"<{len(samples)}h", *(round(32767 * s) for s in samples)))
    return file.getvalue()


def pluck(hertz, seconds, volume):
    count = int(RATE * seconds)
    return [volume * min(i / 100, 1) * (1 - i / count) ** 2 * math.sin(2 * math.pi * hertz * i / RATE)
            for i in range(count)]


def click():
    return wav(pluck(1760, 0.06, 0.4))


def music():
    """Four broken chords as MP3, made to be looped."""
    chords = [(0, 4, 7, 12), (-3, 0, 4, 9), (-7, -3, 0, 5), (-5, -1, 2, 7)]
    notes = [note for chord in chords for note in (*chord, chord[2], chord[1])]
    samples = [s for note in notes for s in pluck(330 * 2 ** (note / 12), 0.4, 0.2)]
    return subprocess.run("ffmpeg -v error -f wav -i - -b:a 32k -bitexact -f mp3 -".split(),
                          input=wav(samples), check=True, stdout=subprocess.PIPE).stdout


def intro():
    """The sun rises behind hills."""
    width, height, frames = 160, 96, 30

    def picture(frame, x, y):
        day = frame / frames
        if y > 66 + 6 * math.sin(x / 19) + 3 * math.sin(x / 7):
            return 30 + int(50 * day), 120, 116
        sun = max(0.0, min(1.0, 14 - math.hypot(x - 80, y - 80 + 46 * day)))
        sky = 40 + 70 * day + y * 0.9, 160 - y * 0.7, 116 + y * 0.4
        return tuple(int(a + (b - a) * sun) for a, b in zip(sky, (228, 84, 140)))

    return make_movie.movie(width, height, frames, tracks=[0], picture=picture)
