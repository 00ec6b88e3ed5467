"""Bringing files into a run's destination folder."""

from typing import TYPE_CHECKING

from qv_sdk._stops import is_stop
from qv_sdk._verdicts import verdict_of
from qv_sdk.body import BodyVerdict, BodyView, Drop
from qv_sdk.headers import Abort, HeadersVerdict, HeadersView
from qv_sdk.refusals import RefusalView, decided
from qv_sdk.transfer import _pump
from qv_sdk.transfer._pump import TransferGates, Wanted

if TYPE_CHECKING:
    from collections.abc import Callable
    from types import TracebackType

    from qv_sdk.body import OnBody
    from qv_sdk.context import RunContext
    from qv_sdk.refusals import OnRefusal

__all__ = ["Pump", "TransferGates", "Wanted"]


class Pump:
    """Fetches files while `discover` goes on looking for more, and tells the core how each has ended.

        with Pump(ctx) as pump:
            pump.submit(Wanted(key=url, url=url, relative_path="album/1.jpg"))

    Leaving the block waits for all of them. A stop ends that at once with Stopped, so what follows the block only
    happens once all files have ended. The next run goes on from there: with the files that were begun and, if it
    resumes this one, with all that was handed over. Those with a cookie or another login in their headers wait until
    you submit them again with a fresh one, or until the block ends. Once nothing more can be written, as on a full
    disk, the plug-in finds itself stopped in the same way, and the run ends as failed.

    A run has one pump at a time: opening a second one raises. Submit all files to the first, whose functions can tell
    them apart by `known`.

    A file that was in the folder before is taken for the one of that name, but only when the block ends: until then,
    others may come that are to have the same name. If the block raises, their bytes have to agree, too.

    on_headers: takes a `qv_sdk.headers.HeadersView` and returns a Download or an Abort, before the body is read;
        it isn't called if the server only says that a file hasn't changed
    on_body: takes a `qv_sdk.body.BodyView` of a whole file and returns a Keep or a Drop
    on_refusal: takes a `qv_sdk.refusals.RefusalView` and returns a verdict, or None for the usual one;
        it is called for 408, 429 and 5xx only
    connections: how many files may come at once from all hosts; without it, as many as the person has set

    These functions run on other threads than yours. `on_headers` is never called twice at the same time, nor are the
    other two, but one of those may run beside it. One that returns None decides nothing: the file is fetched and kept.
    The same happens if one fails or returns anything else, which is logged. If a stop ends one with Stopped, the next
    run asks again. While `on_headers` decides, the server waits, so it can't use the network itself. The others may,
    and one that takes minutes calls `ctx.tick()` now and then, or the run is taken to hang.
    """

    def __init__(
        self,
        ctx: RunContext,
        on_headers: Callable[[HeadersView], HeadersVerdict | type[HeadersVerdict] | None] | None = None,
        on_body: OnBody | None = None,
        on_refusal: OnRefusal | None = None,
        connections: int | None = None,
    ) -> None:
        self._ctx = ctx
        self._pump = None
        self._options = {
            "connections": connections,
            "on_headers": on_headers and _headers_hook(on_headers),
            "on_body": on_body and _body_hook(on_body),
            "on_refusal": on_refusal and (lambda **facts: decided(on_refusal, RefusalView(**facts))),
        }

    def __enter__(self) -> Pump:
        ctx = self._ctx
        self._pump = _pump.Pump(
            ctx._native,
            ctx._state_dir,
            ctx._destination_root,
            resume=ctx.resume,
            on_existing=str(ctx.settings.get("on_existing")),
            settings=ctx.transfer_settings,
            host_rules=list(ctx.host_rules),
            **self._options,
        )
        return self

    def __exit__(
        self, kind: type[BaseException] | None, error: BaseException | None, traceback: TracebackType | None
    ) -> None:
        was_stopped = error is not None and (is_stop(error) or not isinstance(error, Exception))
        self._pump.close(has_failed=error is not None, was_stopped=was_stopped)
        if error is None:
            self._ctx.raise_if_stopping()  # or the plug-in would save its progress as if all files had come

    def submit(self, wanted: Wanted) -> None:
        """Announces a Wanted and has it fetched. It doesn't wait for the file. Thread-safe.

        A file that the project has already, or that the person has thrown away, is not fetched again.
        """
        self._entered().submit(wanted)

    @property
    def gates(self) -> TransferGates:
        """The TransferGates, for requests of your own to the same hosts."""
        return self._entered().gates

    def _entered(self):
        if self._pump is None:
            raise RuntimeError("a Pump works inside its block: with Pump(ctx) as pump: ...")
        return self._pump


# The native pump calls these with the facts by name. They return whether to go on, and one text: a path or a reason.


def _headers_hook(hook):
    def ask(**facts):
        verdict = verdict_of("on_headers", hook, HeadersView(**facts), HeadersVerdict, "fetching the file")
        if isinstance(verdict, Abort):
            return False, verdict.reason_key
        return True, None if verdict is None else verdict.relative_path

    return ask


def _body_hook(hook):
    def ask(**facts):
        verdict = verdict_of("on_body", hook, BodyView(**facts), BodyVerdict, "keeping the file")
        return (False, verdict.reason_key) if isinstance(verdict, Drop) else (True, None)

    return ask
