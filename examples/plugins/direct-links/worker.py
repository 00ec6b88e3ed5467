"""Fetches the very addresses that a person typed, and all that a pattern like photo[1-50].jpg stands for."""

import re
from urllib.parse import unquote

from qv_sdk import Plugin, Probe, Verdict, headers, patterns, serve
from qv_sdk.domains import host_of
from qv_sdk.paths import WINDOWS_DEVICE_NAMES
from qv_sdk.transfer import Pump, Wanted


class DirectLinks(Plugin):
    def discover(self, ctx):
        with Pump(ctx, on_headers=add_extension) as pump:
            for url in patterns.addresses_of(ctx):
                pump.submit(Wanted(key=url, url=url, relative_path=file_name(url)))

    def probe(self, ctx, urls):
        """Any web address may lead to a file, so whoever knows the site goes first."""
        return [Probe(url, Verdict.MINE if url.startswith("http") else Verdict.NOT_MINE, weight=-1) for url in urls]


def file_name(url):
    """The last step of the address, or its host, in a form that every system allows as a name."""
    steps = re.split("[?#]", url)[0].rstrip("/").split("/")
    last_step = unquote(steps[-1]) if len(steps) > 3 else host_of(url) or ""
    name = re.sub(r'[\0-\x1f\\/:*?"<>|]', "_", last_step).strip().rstrip(". ") or "file"
    return "_" + name if name.split(".")[0].strip().upper() in WINDOWS_DEVICE_NAMES else name


def add_extension(answer):
    disposition = answer.headers.get("content-disposition", "")
    return headers.Download(headers.named_by_type(answer.relative_path, answer.content_type, disposition))


if __name__ == "__main__":
    serve(DirectLinks())
