"""The kit that Quivane's plug-ins are written with.

This is a whole plug-in, beside its plugin.json:

    from qv_sdk import Plugin, serve
    from qv_sdk.transfer import Pump, Wanted

    class Pages(Plugin):
        def discover(self, ctx):
            with Pump(ctx) as pump:
                for number, source in enumerate(ctx.sources, 1):
                    pump.submit(Wanted(key=source, url=source, relative_path=f"{number}.html"))

    if __name__ == "__main__":
        serve(Pages())

Read on at `Plugin` and `RunContext`. These modules are imported by their own names:

    qv_sdk.transfer   fetching files: read on at its `Pump`
    qv_sdk.patterns   addresses that stand for many, like photo[1-50].jpg
    qv_sdk.headers    deciding on a file from the headers of its answer
    qv_sdk.work       one attempt at one address, and its errors
    qv_sdk.tools      what a plug-in offers to AI agents
"""

from qv_sdk.ask_about import AskAbout, Menu, Offer
from qv_sdk.board import Board, BoardError, Row
from qv_sdk.context import NoAnswer, ProbeContext, RpcError, RunContext, Stopped
from qv_sdk.manifest import Manifest, ManifestError, SettingField, SettingSection, load_manifest
from qv_sdk.meta import sift
from qv_sdk.plugin import Plugin, serve
from qv_sdk.probe import Probe, Verdict
from qv_sdk.protocol import PROTOCOL_VERSION
from qv_sdk.records import Checkpoint, Group, Item, ItemResult, Outcome, RecordError, Resolution, Result, Transport, utc
from qv_sdk.searches import Phrase, Searches, SearchOffer
from qv_sdk.transport import RESERVED_HEADERS, HttpTransport
from qv_sdk.version import __version__

__all__ = [
    "AskAbout", "Menu", "Offer",
    "Board", "BoardError", "Row",
    "NoAnswer", "ProbeContext", "RpcError", "RunContext", "Stopped",
    "Manifest", "ManifestError", "SettingField", "SettingSection", "load_manifest",
    "sift",
    "Plugin", "serve",
    "Probe", "Verdict",
    "PROTOCOL_VERSION",
    "Checkpoint", "Group", "Item", "ItemResult", "Outcome",
    "RecordError", "Resolution", "Result", "Transport", "utc",
    "Phrase", "Searches", "SearchOffer",
    "RESERVED_HEADERS", "HttpTransport",
    "__version__",
]
