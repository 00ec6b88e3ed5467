"""For a type checker. It must report every line that says `type: ignore`, with that complaint, and no other line."""

from collections.abc import Iterable
from typing import Any

from qv_sdk import Item, Plugin, Probe, ProbeContext, Result, RunContext, SettingField, Verdict, patterns
from qv_sdk.body import BodyView, Drop, Keep
from qv_sdk.headers import Abort, HeadersView
from qv_sdk.tools import ToolContext, ToolError, ToolResult
from qv_sdk.transfer import Pump, Wanted


class Typed(Plugin):
    def discover(self, ctx: RunContext) -> None:
        with Pump(ctx, on_headers=skip_pages, on_body=keep_large, connections=2) as pump:
            for url in patterns.addresses_of(ctx):
                pump.submit(Wanted(url, url, "a.jpg", known={"page": 1}, size_hint=10))
            with pump.gates.slot("site.example") as limits:
                ctx.log("my.limit", {"count": limits.connections + 1})
        (ctx.state_dir / "done").touch()
        ctx.finish(Result.COMPLETED)

    def probe(self, ctx: ProbeContext, urls: list[str]) -> Iterable[Probe]:
        return [Probe(url, Verdict.MINE, item_count=len(url)) for url in urls]

    def call_tool(self, ctx: ToolContext, name: str, arguments: dict[str, Any]) -> ToolResult:
        if not arguments:
            raise ToolError("NOTHING_ASKED", "say what")
        return ToolResult({"client": ctx.client})


def skip_pages(answer: HeadersView) -> type[Abort] | None:
    return Abort if answer.content_type == "text/html" else None


def keep_large(file: BodyView) -> Keep | Drop:
    return Keep() if file.size > 1000 else Drop("my.too_small")


class Wrong(Plugin):
    def discover(self, ctx: RunContext) -> int:  # type: ignore[override]
        Wanted(key="a", url="a", relative_pth="a.jpg")  # type: ignore[call-arg]
        Item("a", "a", size_hint="large")  # type: ignore[arg-type]
        SettingField("size", "strng")  # type: ignore[arg-type]
        Probe("a", Verdict.MIEN)  # type: ignore[attr-defined]
        Probe("a", Verdict.MINE).weight = 2  # type: ignore[misc]
        Pump(ctx, on_body=len)  # type: ignore[arg-type]
        ctx.emit("a")  # type: ignore[arg-type]
        ctx.surces  # type: ignore[attr-defined]
        patterns.size("a").upper()  # type: ignore[attr-defined]
        return ctx.state_dir  # type: ignore[return-value]
