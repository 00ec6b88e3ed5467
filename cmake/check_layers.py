"""Checks the #include lines of the libraries and the executable against `layers.txt`."""

import pathlib
import re
import sys

TABLE = pathlib.Path(__file__).with_name("layers.txt")
ROOT = TABLE.parent.parent


def read_table():
    """Returns a dict from each name in the table to the names that it may include."""
    allowed = {}
    for line in TABLE.read_text().splitlines():
        names, _, below = (part.split() for part in line.partition("#")[0].partition(":"))
        if unknown := [name for name in below if name not in allowed]:
            sys.exit(f"cmake/layers.txt: {unknown[0]} has no earlier line")
        allowed |= dict.fromkeys(names, set(names).union(*(allowed[name] for name in below)))
    return allowed


def layer_of(file, allowed):
    module = file.with_suffix("")
    is_alone = str(module) in allowed and not (ROOT / module).is_dir()
    return str(module if is_alone else file.parent)


def faults(allowed):
    for folder in "qv_sdk", "qv_core", "main":
        for path in sorted((ROOT / folder).rglob("*.[ch]pp")):
            file = path.relative_to(ROOT)
            layer = layer_of(file, allowed)
            if layer not in allowed:
                yield f"{file}: {layer} has no line in cmake/layers.txt"
                continue
            for included in re.findall(r'^#include "(.+)"', path.read_text(encoding="utf-8"), re.MULTILINE):
                if layer_of(pathlib.Path(included), allowed) not in allowed[layer]:
                    yield f"{file}: {layer} may not include {included}; see cmake/layers.txt"


sys.exit("\n".join(faults(read_table())) or 0)
