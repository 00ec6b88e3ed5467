"""Fetches the very addresses that a person typed, and all that a pattern like photo[1-50].jpg stands for."""

import re
import string
from os.path import splitext
from urllib.parse import quote, unquote

from qv_sdk import Plugin, Probe, Verdict, headers, patterns, serve
from qv_sdk.categories import FileCategory, category_of_name
from qv_sdk.domains import host_of
from qv_sdk.paths import WINDOWS_DEVICE_NAMES
from qv_sdk.transfer import Pump, Wanted


class DirectLinks(Plugin):
    def discover(self, ctx):
        requested = set()
        with Pump(ctx, on_headers=name_by_answer) as pump:
            for _, addresses in patterns.expanded(ctx):
                names = [file_name(url) for url in addresses]
                known = {"is_told_apart": len({*names}) > 1}
                for url, name in zip(addresses, names, strict=True):
                    if (request := as_requested(url)) not in requested:
                        requested.add(request)
                        pump.submit(Wanted(key=url, url=url, relative_path=name, known=known))

    def probe(self, ctx, urls):
        return map(judge, urls)


def judge(url):
    """Any web address may lead to a file, so whoever knows the site goes first."""
    if not url.lower().startswith(("http://", "https://")):
        return Probe(url, Verdict.NOT_MINE)
    try:
        patterns.size(url)
    except patterns.PatternError as error:
        return Probe(url, Verdict.NOT_MINE, error_key="probe.bad_pattern", params={"detail": str(error)})
    return Probe(url, Verdict.MINE, weight=-1)


def as_requested(url):
    """The same for "a b.jpg", "a%20b.jpg" and "a%20b.jpg#top", which people paste from different places."""
    return quote(url.partition("#")[0], safe=string.punctuation)


def file_name(url):
    """The last step of the address, or its host."""
    steps = re.split("[?#]", url)[0].rstrip("/").split("/")
    return clean(readable(steps[-1]) if len(steps) > 3 else host_of(url) or "") or "file"


def readable(step):
    """The step without its escapes, if they are UTF-8. Nobody knows what other bytes stand for."""
    try:
        return unquote(step, errors="strict")
    except UnicodeDecodeError:
        return step


def clean(name):
    """The name in a form that every system allows, or "" if nothing is left of it."""
    name = re.sub(r'[\0-\x1f\x7f-\x9f\\/:*?"<>|]', "_", name)
    name = re.sub("[\u200e\u200f\u202a-\u202e\u2066-\u2069]", "", name)  # they can make "fdp.exe" read as "exe.pdf"
    name = name.strip().rstrip(". ")
    return "_" + name if name.split(".")[0].strip().upper() in WINDOWS_DEVICE_NAMES else name


def name_by_answer(answer):
    """Takes the name that the site offers, as browsers do, unless the address has a better one.

    An address like "get.php?id=5" names a script, and not its file. But "bills/[01-12]" names each file, while the site
    may call them all "bill.pdf".
    """
    name = answer.relative_path
    disposition = answer.headers.get("content-disposition", "")
    offered = clean(re.split(r"[/\\]", headers.offered_name(disposition))[-1])
    if offered and not (answer.known.get("is_told_apart") or names_a_file(name) or is_for_the_system(offered)):
        name = offered
    kind = (answer.content_type or "").partition(";")[0].strip().lower()
    return headers.Download(headers.named_by_type(name, kind, disposition) or name)


def names_a_file(name):
    is_known = splitext(name)[1][1:].lower() in headers.KNOWN_EXTENSIONS
    return is_known or category_of_name(name) not in (FileCategory.OTHER, FileCategory.CODE)


def is_for_the_system(name):
    """Whether the file would be hidden, or start a program when it is opened."""
    return name.startswith(".") or name.lower().endswith(".desktop")


if __name__ == "__main__":
    serve(DirectLinks())
