"""Checks what the folders of src/ include, and that the document lists them in their order.

usage: check_includes.py SRC DOCUMENT FOLDER=USED,USED...=LAYER,LAYER... ...    (from the ground up)
"""
import pathlib
import re
import sys

SYSTEM_HEADER = re.compile(
    r"(sys|linux|net|netinet|arpa|curl|openssl)/"
    r"|(unistd|fcntl|pthread|signal|dirent|poll|netdb|ifaddrs|spawn|dlfcn|pwd|strings)\.h")


def layer_of(path):
    """The folder in its top folder; empty for a file beside those."""
    parts = path.split("/")
    return parts[1] if len(parts) > 2 else ""


def faults(src, folders):
    below = set()
    for folder, used, layers in folders:
        for other in sorted(used - below):
            yield f"{folder}/ uses {other}/, which does not lie below it"
        below.add(folder)
        order = ["", *layers]
        for file in sorted((src / folder).rglob("*")):
            if file.suffix not in (".h", ".cpp", ".inc"):
                continue
            text = file.read_text(encoding="utf-8")
            name = file.relative_to(src).as_posix()
            layer = layer_of(name)
            if layers and layer not in order:
                yield f"{name} lies in none of the LAYERS of {folder}/"
            above = order[order.index(layer) + 1:] if layer in order else []
            for header in re.findall(r'^#include "([^"]+)"', text, re.M):
                owner = header.split("/")[0]
                if (src / owner).is_dir() and owner != folder and owner not in used:
                    yield f"{name} includes {header}; {folder}/ does not use {owner}/"
                if owner == folder and layer_of(header) in above:
                    yield f"{name} includes {header}, which lies above it"
            for header in re.findall(r"^#include <([^>]+)>", text, re.M):
                if folder != "platform" and SYSTEM_HEADER.match(header):
                    yield f"{name} includes <{header}>; only platform/ may"


def listed(document, heading):
    """The folders in the first column of the table with that heading."""
    table = re.search(rf"^\| {re.escape(heading)} \|.*\n((?:\|.*\n)+)", document, re.M)
    cells = re.findall(r"^\|(.*?)\|", table[1], re.M) if table else []
    return re.findall(r"`(\w+)/`", " ".join(cells))


def document_faults(document, folders):
    tables = {"folder": [folder for folder, _, _ in folders]}
    tables |= {f"in `{folder}/`": layers for folder, _, layers in folders if layers}
    for heading, order in tables.items():
        if listed(document, heading) != order:
            yield f'the table "{heading}" of the document has to list {", ".join(order)}'


def main():
    src, document = map(pathlib.Path, sys.argv[1:3])
    rules = ([part.split(",") if part else [] for part in rule.split("=")] for rule in sys.argv[3:])
    folders = [(name, set(used), layers) for [name], used, layers in rules]
    text = document.read_text(encoding="utf-8")
    return "\n".join([*faults(src, folders), *document_faults(text, folders)]) or None


sys.exit(main())
