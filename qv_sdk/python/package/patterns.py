"""One address that stands for many.

    photo[1-50].jpg   [001-010]   [a-z]   [0-50:5]    a range; the low end says how many zeros pad a number
    {red,green,blue}                                  a list of words
    x[1-3]/[#1].jpg                                   what the first range or list is in this very address

Whatever is none of these is plain text. The core never expands an address: a plug-in whose site has a use for brackets
simply doesn't call this module.
"""

import itertools
import sys
from typing import TYPE_CHECKING

if TYPE_CHECKING:
    from collections.abc import Iterator

    from qv_sdk.context import RunContext

__all__ = ["MAX_ADDRESSES", "PatternError", "addresses_of", "expand", "expanded", "first", "size"]

MAX_ADDRESSES = 100_000

# These are compiled only when an address has a bracket. Few have one, and importing `re` would slow down every probe.
_WORD = r"""[^{}\[\]"':,\s]+"""
_SPAN = (
    r"\[(?:(?P<low>\d+)-(?P<high>\d+)|(?P<first>[a-zA-Z])-(?P<last>[a-zA-Z]))(?::(?P<step>\d+))?\]"
    rf"|\{{(?P<words>{_WORD}(?:\s*,\s*{_WORD})+)\}}"
)
_BACK_REFERENCE = r"\[#(\d+)\]"


class PatternError(ValueError):
    """An address looks like a pattern and isn't a usable one. Log that in the journal: it is no reason to end a run."""


def expand(source: str, *, limit: int = MAX_ADDRESSES) -> list[str]:
    """Returns the list of the addresses that `source` stands for. The rightmost range changes fastest.

    Raises PatternError, also for more than `limit` of them, before any is built.
    """
    chunks, spans = _parse(source)
    if not spans:
        return [source]
    _count(spans, limit)
    return [_assemble(chunks, values) for values in itertools.product(*(span.values for span in spans))]


def size(source: str, *, limit: int = MAX_ADDRESSES) -> int:
    """Returns how many addresses `source` stands for, without building one.

    Raises PatternError whenever `expand` would, so that a probe can tell the person in time.
    """
    return _count(_parse(source)[1], limit)


def first(source: str) -> str:
    """Returns the first address that `source` stands for, however many there are, so that a probe can look at one."""
    chunks, spans = _parse(source)
    return _assemble(chunks, [next(span.values) for span in spans])


def expanded(ctx: RunContext, *, category: str | None = "discovery") -> Iterator[tuple[str, list[str]]]:
    """Yields a pair of each of `ctx.sources` and the list of its addresses.

    Each pattern is noted in the journal. An unusable one raises nothing, and has no addresses.
    """
    for source in ctx.sources:
        try:
            addresses = expand(source)
        except PatternError as error:
            ctx.log("pattern.unusable", {"source": source, "detail": str(error)}, category=category)
            addresses = []
        if len(addresses) > 1:
            ctx.log("pattern.expanded", {"source": source, "count": len(addresses)}, category=category)
        yield source, addresses


def addresses_of(ctx: RunContext, *, category: str | None = "discovery") -> Iterator[str]:
    """Yields all those addresses, one after the other. Iterate over this in the place of `ctx.sources`."""
    for _, addresses in expanded(ctx, category=category):
        yield from addresses


class _Span:
    """A range or a list. `values` is an iterator, so they can be read only once."""

    def __init__(self, match):
        if match["words"]:
            words = [word.strip() for word in match["words"].split(",")]
            self.count, self.values = len(words), iter(words)
            return
        step = _convert(int, match["step"] or "1")
        if step < 1:
            raise PatternError(f"the step in {match[0]} would never advance")
        if match["low"]:
            low, high, width = _convert(int, match["low"]), _convert(int, match["high"]), len(match["low"])
            self.values = (str(number).zfill(width) for number in range(low, high + 1, step))
        else:
            low, high = ord(match["first"]), ord(match["last"])
            self.values = map(chr, range(low, high + 1, step))
        if high < low:
            raise PatternError(f"{match[0]} counts backwards")
        self.count = (high - low) // step + 1


def _parse(source):
    """Returns the plain pieces, and the spans between them."""
    if not source.strip():
        raise PatternError("the address is empty")
    chunks, spans, position = [], [], 0
    if "[" in source or "{" in source:
        import re

        for match in re.finditer(_SPAN, source):
            chunks.append(source[position : match.start()])
            spans.append(_Span(match))
            position = match.end()
    return [*chunks, source[position:]], spans


def _count(spans, limit):
    count = 1
    for span in spans:
        count *= span.count
    if count > limit:
        raise PatternError(f"this pattern stands for {_convert(str, count)} addresses, and the limit is {limit}")
    return count


def _convert(kind, number):
    try:
        return kind(number)
    except ValueError:
        raise PatternError(f"this pattern needs a number of more than {sys.get_int_max_str_digits()} digits") from None


def _assemble(chunks, values):
    address = "".join(chunk + value for chunk, value in zip(chunks, values)) + chunks[-1]
    return _dereference(address, values) if "[#" in address else address


def _dereference(address, values):
    import re

    def value_of(reference):
        level = float(reference[1])  # unlike `int`, it reads any number of digits
        return values[int(level) - 1] if 1 <= level <= len(values) else reference[0]

    return re.sub(_BACK_REFERENCE, value_of, address)
