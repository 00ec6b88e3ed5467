"""Writes a C++ source file with the characters that can hide or imitate a tag: disguise_tables.py OUTPUT"""

import itertools
import pathlib
import sys
import unicodedata

CHARACTERS = [chr(point) for point in range(sys.maxunicode + 1)]

# Besides format characters and control characters that aren't white space, these show nothing.
INVISIBLE = [
    (0x034F, 0x034F),  # combining grapheme joiner
    (0x115F, 0x1160),  # Hangul fillers
    (0x17B4, 0x17B5),  # Khmer inherent vowels
    (0x180B, 0x180F),  # Mongolian variation selectors and vowel separator
    (0x2065, 0x2065),  # reserved for a format character
    (0x3164, 0x3164),  # Hangul filler
    (0xFE00, 0xFE0F),  # variation selectors
    (0xFFA0, 0xFFA0),  # half-width Hangul filler
    (0xFFF0, 0xFFF8),  # reserved for format characters
    (0x1BCA0, 0x1BCA3),  # shorthand format controls
    (0xE0000, 0xE0FFF),  # tag characters, and more variation selectors
]

# Characters that look like another one without being related to it. A capital is looked up as itself, and then as its
# small letter.
LOOK_ALIKE = {
    **dict.fromkeys("˂‹⟨〈ᐸ", "<"),
    **dict.fromkeys("∕⁄⧸", "/"),
    **dict(zip("аеорсѕԁтухі", "aeopcsdtyxi")),  # Cyrillic
    **dict(zip("αεορτυνΝ", "aeoptuvn")),  # Greek
    **dict(zip("ռոս", "nnu")),  # Armenian
}

# The characters that a tag's beginning is made of.
OF_TAGS = set("</_ untrusted_data")


def is_invisible(character):
    category = unicodedata.category(character)
    return (
        category == "Cf"
        or (category == "Cc" and not character.isspace())
        or any(first <= ord(character) <= last for first, last in INVISIBLE)
    )


def looks(character):
    """Returns what a reader sees of it in a tag: small letters without their marks."""
    if character.isspace():
        return " "
    seen = ""
    for part in unicodedata.normalize("NFKD", character):
        if not unicodedata.category(part).startswith("M"):
            seen += LOOK_ALIKE.get(part) or LOOK_ALIKE.get(part.lower()) or part.lower()
    return seen


def of_tags(character):
    """Returns what `looks` returns, or None for a character that can't be in a tag's beginning."""
    seen = "" if character.isascii() else looks(character)
    if character.isascii() or (seen and seen[0] not in OF_TAGS):
        return None
    assert seen == "<" or "<" not in seen, "the one who looks for tags takes an opening for a character of its own"
    return seen


def runs(key):
    for held, run in itertools.groupby(CHARACTERS, key):
        if held not in (None, False):
            run = list(run)
            yield ord(run[0]), ord(run[-1]), held


def row(first, last, *more):
    return f"{{{', '.join([hex(first), hex(last), *more])}}}"


invisible = [row(first, last) for first, last, _ in runs(is_invisible)]
disguises = [row(first, last, f'"{seen.encode("ascii", "replace").decode()}"') for first, last, seen in runs(of_tags)]

pathlib.Path(sys.argv[1]).write_text(
    '#include "qv_core/mcp/disguises.hpp"\n\nnamespace qv_core::mcp {\n\n'
    f"constexpr Invisible INVISIBLE_ROWS[] = {{{', '.join(invisible)}}};\n"
    "constinit const std::span<const Invisible> INVISIBLE = INVISIBLE_ROWS;\n\n"
    f"constexpr Disguise DISGUISE_ROWS[] = {{{', '.join(disguises)}}};\n"
    "constinit const std::span<const Disguise> DISGUISES = DISGUISE_ROWS;\n\n"
    "}  // namespace qv_core::mcp\n"
)
