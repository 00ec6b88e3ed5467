"""Writes a C++ source file with what this interpreter knows of Unicode: unicode_tables.py OUTPUT"""

import itertools
import pathlib
import sys
import unicodedata

CHARACTERS = [chr(point) for point in range(sys.maxunicode + 1)]


def ranges(holds):
    for held, run in itertools.groupby(CHARACTERS, holds):
        if held:
            run = list(run)
            yield f"{{{ord(run[0]):#x}, {ord(run[-1]):#x}}}"


def mappings(convert):
    for character in CHARACTERS:
        if (converted := convert(character)) != character:
            yield f"{{{ord(character):#x}, {{{', '.join(hex(ord(c)) for c in converted)}}}}}"


# Python has no function for these two properties, but they decide which small letter it uses for a capital sigma.
def is_cased(character):
    return (character + "Σ").lower().endswith("ς")


def is_case_ignorable(character):
    return not is_cased(character) and ("a" + character + "Σ").lower().endswith("ς")


def is_disguised_delimiter(character):
    return not character.isascii() and not set("/?#@:").isdisjoint(unicodedata.normalize("NFKC", character))


JOINED = {parts[-1] for character in CHARACTERS if len(parts := unicodedata.normalize("NFD", character)) > 1}


def may_be_uncomposed(character):
    return (
        character in JOINED
        or unicodedata.combining(character) != 0  # of several marks, the order counts
        or unicodedata.normalize("NFC", character) != character
    )


TABLES = [
    ("Range", "SPACE", ranges(str.isspace)),
    ("Range", "PRINTABLE", ranges(str.isprintable)),
    ("Range", "ALPHANUMERIC", ranges(str.isalnum)),
    ("Range", "DECIMAL", ranges(str.isdecimal)),
    ("Range", "DISGUISED_DELIMITER", ranges(is_disguised_delimiter)),
    ("Range", "CASED", ranges(is_cased)),
    ("Range", "CASE_IGNORABLE", ranges(is_case_ignorable)),
    ("Range", "UNCOMPOSED", ranges(may_be_uncomposed)),
    ("Mapping", "LOWER", mappings(str.lower)),
    ("Mapping", "UPPER", mappings(str.upper)),
    ("Mapping", "FOLDED", mappings(str.casefold)),
]

pathlib.Path(sys.argv[1]).write_text(
    '#include "qv_sdk/text/unicode_tables.hpp"\n\nnamespace qv_sdk::text::tables {\n\n'
    + "".join(
        f"constexpr {row} {name}_ROWS[] = {{{', '.join(rows)}}};\n"
        f"constinit const std::span<const {row}> {name} = {name}_ROWS;\n\n"
        for row, name, rows in TABLES
    )
    + "}  // namespace qv_sdk::text::tables\n"
)
