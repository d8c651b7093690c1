"""Checks what the folders of src/ include.

usage: check_includes.py SRC FOLDER=USED,USED... ...    (the folders from the ground up)
"""
import pathlib
import re
import sys

SYSTEM_HEADER = re.compile(
    r"(sys|linux|net|netinet|arpa|curl|openssl)/"
    r"|(unistd|fcntl|pthread|signal|dirent|poll|netdb|ifaddrs|spawn|dlfcn|pwd|strings)\.h")


def faults(src, folders):
    below = set()
    for folder, used in folders:
        for other in sorted(used - below):
            yield f"{folder}/ uses {other}/, which does not lie below it"
        below.add(folder)
        for file in sorted((src / folder).rglob("*")):
            if file.suffix not in (".h", ".cpp", ".inc"):
                continue
            text = file.read_text(encoding="utf-8")
            for header in re.findall(r'^#include "([^"]+)"', text, re.M):
                owner = header.split("/")[0]
                if (src / owner).is_dir() and owner != folder and owner not in used:
                    yield f"{file.relative_to(src)} includes {header}; {folder}/ does not use {owner}/"
            for header in re.findall(r"^#include <([^>]+)>", text, re.M):
                if folder != "platform" and SYSTEM_HEADER.match(header):
                    yield f"{file.relative_to(src)} includes <{header}>; only platform/ may"


def main():
    pairs = (argument.split("=") for argument in sys.argv[2:])
    folders = [(name, set(filter(None, used.split(",")))) for name, used in pairs]
    return "\n".join(faults(pathlib.Path(sys.argv[1]), folders)) or None


sys.exit(main())
