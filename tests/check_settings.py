"""Checks that the table of settings names the options and variables that src/ reads, and no others,
and only files that src/ knows.

usage: check_settings.py SRC TABLE
"""
import pathlib
import re
import sys

# Env("NAME") and its kin put the prefix in front; the last two are helpers around it.
PREFIXED = r'\b(?:Env|EnvInt|EnvSwitch|TwoNumbers|setting)\("([A-Z0-9_]+)"\)'
SPELLED_OUT = r'"(QV_[A-Z0-9_]+)"|\b(?:getenv|Variable|filled)\("([A-Z0-9_]+)"\)'
OPTION = r"--[a-z][a-z-]*"


def faults(src, table):
    code = "".join(file.read_text("utf-8") for file in src.rglob("*") if file.suffix in (".h", ".cpp"))
    read = {"QV_" + name for name in re.findall(PREFIXED, code)}
    read |= {ours or other for ours, other in re.findall(SPELLED_OUT, code)}
    read |= set(re.findall(f'"({OPTION})', (src / "start/start_options.cpp").read_text("utf-8")))

    told = set()
    for row in table.read_text("utf-8").splitlines():
        if not row.startswith("|"):
            continue
        options, variables, files = row.split("|")[1:4]
        told |= set(re.findall(f"`({OPTION})", options) + re.findall(r"`(\w+)`", variables))
        for file in re.findall(r"`(.+?)`", files):
            if not re.search(f'"/?{re.escape(file)}"', code):
                yield f"{table.name} names the file {file}, which src/ does not know"
    for name in sorted(read - told):
        yield f"{table.name} lacks {name}"
    for name in sorted(told - read):
        yield f"{table.name} names {name}, which nothing reads"


if __name__ == "__main__":
    sys.exit("\n".join(faults(*map(pathlib.Path, sys.argv[1:]))) or None)
