"""What Python makes of the inputs of `like_python_test.cpp`, in the form that our own results have there."""

import json
import math
import sys
import unicodedata

sys.set_int_max_str_digits(0)

FORMS = [
    {"separators": (",", ":"), "ensure_ascii": False},
    {"ensure_ascii": False},
    {},
    {"indent": 2, "ensure_ascii": False},
    {"indent": 2},
]


def unique(pairs):
    members = {}
    for name, value in pairs:
        if name in members:
            raise ValueError(f"the key {name!r} twice")
        members[name] = value
    return members


def finite(literal):
    if not math.isfinite(number := float(literal)):
        raise ValueError(f"{literal} is not JSON")
    return number


def written(value, form):
    try:
        return json.dumps(value, **form).encode().decode()
    except UnicodeEncodeError:
        return "not written"


def about_json(data, strict):
    rules = {"object_pairs_hook": unique, "parse_constant": finite, "parse_float": finite} if strict else {}
    try:
        value = json.loads(data.decode(), **rules)
    except UnicodeDecodeError as error:
        return [f"byte {data[error.start]:#04x} in position {error.start} is not UTF-8"]
    except ValueError as error:
        return [str(error).replace("UTF-8 BOM (decode using utf-8-sig)", "byte-order mark")]
    return [repr(value), type(value).__name__, str(bool(value)), *(written(value, form) for form in FORMS)]


def about_text(text):
    shown = [repr(text), text.lower(), text.upper(), text.casefold(), text.strip(), "|".join(text.split()), text[:3]]
    return [*shown, str(len(text))]


def composed(text):
    return [unicodedata.normalize("NFC", text)]


def about_real(text):
    try:
        return repr(float(text))
    except ValueError:
        return "not read"
