"""Which of a site's facts about a file are worth showing beside it."""

from typing import TYPE_CHECKING, Any

if TYPE_CHECKING:
    from collections.abc import Collection, Mapping

MAX_VALUE_LENGTH = 200
JOIN = ", "


def sift(meta: Mapping[str, Any], already_ours: Collection[str] = frozenset()) -> dict[str, str]:
    """Makes a site's raw dict about a file fit for `Item.meta`: {"shutter_speed": 0.5} gives {"Shutter speed": "0.5"}.

    A value is judged by its shape alone: what is empty, a structure, or longer than 200 characters is left out. So are
    the keys that begin with "_", and those in `already_ours`, for which your Item has fields of its own.
    """
    rows = {}
    for key, value in meta.items():
        if key not in already_ours and not str(key).startswith("_") and (text := _flatten(value)) is not None:
            rows[_label(key)] = text
    return rows


def _flatten(value):
    if value is None or isinstance(value, dict) or (isinstance(value, (str, list, tuple)) and not value):
        return None
    if isinstance(value, (list, tuple)):
        if not all(isinstance(element, (str, int, float)) for element in value):
            return None
        text = JOIN.join(map(str, value))
    else:
        text = str(value)
    return text if len(text) <= MAX_VALUE_LENGTH else None


def _label(key):
    return str(key).replace("_", " ").strip().capitalize()
