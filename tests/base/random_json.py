"""Prints random JSON texts, each followed by a line on what Python's parser finds in it."""
import json
import random
import struct

LETTERS = 'a "\\/\b\f\n\r\t\x00\x7f\x80é\u07ff\u0800Ж\uffff\U00010000😀\U0010ffff'


def text():
    return "".join(random.choices(LETTERS, k=random.randrange(6)))


def value(depth):
    return random.choice([
        lambda: random.choice([None, True, False]),
        lambda: random.randrange(-10**20, 10**20) // 10**random.randrange(20),
        lambda: random.uniform(-1, 1) * 10.0**random.randrange(-320, 308),
        text,
        lambda: [value(depth + 1) for _ in range(random.randrange(5))],
        lambda: {text(): value(depth + 1) for _ in range(random.randrange(5))},
    ][:6 if depth < 4 else 4])()


def outline(v):
    if isinstance(v, list):
        return "[" + "".join(outline(e) + "," for e in v) + "]"
    if isinstance(v, dict):
        return "{" + "".join(f"{outline(k)}:{outline(v[k])}," for k in sorted(v)) + "}"
    if isinstance(v, str):
        return "s" + v.encode().hex()
    if v is None or isinstance(v, bool):
        return str(v)
    return "n" + struct.pack("<d", v).hex()


random.seed(1)
with open(1, "w", encoding="utf-8") as out:
    for n in range(2000):
        source = json.dumps(value(0), ensure_ascii=n % 2, separators=[(",", ":"), ("\t,\r", " : ")][n % 3 == 0])
        print(source, outline(json.loads(source)), sep="\n", file=out)
