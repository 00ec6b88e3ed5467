"""What a plug-in is given with each command: all that the core tells it, and its connection to the core.

Contexts are thread-safe, but a forked child can't use one: there it raises RuntimeError. A dict that is sent may hold
what JSON can. Anything else in it raises TypeError or ValueError at the line that passes it, and nothing is sent.
"""

from typing import TYPE_CHECKING, Any

from qv_sdk import _context
from qv_sdk._context import ASK_CEILING, ASK_PATIENCE, ASK_REPEAT, DEFAULT_RPC_TIMEOUT, PLUGIN_OWNER, RpcError, Stopped
from qv_sdk.records import Outcome, Result

if TYPE_CHECKING:
    from collections.abc import Callable, Iterable, Mapping
    from os import PathLike
    from pathlib import Path

    from qv_sdk.board import Board
    from qv_sdk.channel import OutboundBuffer
    from qv_sdk.records import Group, Item, Resolution


class NoAnswer(Exception):
    """A question to a person has ended without an answer.

    `reason` is "nobody" when nobody was watching, as in a run at night, and "timeout" when they have walked away.
    """

    def __init__(self, reason: str, detail: str = "") -> None:
        super().__init__(detail or reason)
        self.reason: str = reason


class ProbeContext:
    """The context outside a run: the plug-in's folders, its installation-wide settings and the stop flag."""

    def __init__(
        self,
        buffer: OutboundBuffer,
        *,
        rpc_timeout: float = DEFAULT_RPC_TIMEOUT,
        home_dir: str | PathLike[str] | None = None,
        catalog_dir: str | PathLike[str] | None = None,
    ) -> None:
        self._native = self._open_native(buffer, rpc_timeout)
        self._home_dir = home_dir
        self._catalog_dir = catalog_dir

    def _open_native(self, buffer, rpc_timeout):
        return _context.ProbeContext(buffer, rpc_timeout)

    @property
    def home_dir(self) -> Path | None:
        """The Path of the plug-in's own folder, which is the same for all projects, or None."""
        return _path(self._home_dir)

    @property
    def catalog_dir(self) -> Path | None:
        """The Path of its part of the recipe catalogue, or None. It is only for reading, and may not exist yet."""
        return _path(self._catalog_dir)

    @property
    def stopping(self) -> bool:
        """Whether a stop was asked for. Check it between pages or files.

        Once it is true, save your state and return within seconds, or the process is killed.
        """
        return self._native.stopping()

    def raise_if_stopping(self) -> None:
        """Raises Stopped if a stop was asked for."""
        self._native.raise_if_stopping()

    def call(self, method: str, params: Mapping[str, Any] | None = None) -> Any:
        """Sends the core one request and returns its result. Raises RpcError for a refusal, or after 30 seconds.

        "catalog.install" raises Stopped as soon as a stop is asked for; the recipe is installed all the same.
        """
        return self._native.call(method, params or {})

    def app_settings(self, plugin_id: str, keys: Iterable[str]) -> dict[str, Any]:
        """Returns a dict with the values in force of those `keys` that the plug-in declares in `global_settings`.

        A key that has no value yet is missing.
        """
        return self._native.app_settings(plugin_id, list(keys))

    def remember_app_settings(self, values: Mapping[str, Any]) -> list[str]:
        """Stores a dict of this plug-in's own `global_settings`, and returns the keys whose values have changed."""
        return self._native.remember_app_settings(values)


class RunContext(ProbeContext):
    """The context of `Plugin.discover`. It has all that a run needs to know, and sends all that the run says.

    sources: a tuple of the addresses, as the person typed them
    settings: a dict of the project's settings, by the ids of their fields; one that has no value yet is missing
    section_settings: by a section's id, a dict of the answers to the forms of `Plugin.ask_about`
    resume: whether to go on from what an earlier run saved in `state_dir`
    run_id: names this run
    locale: "en"; what a run says is put into the language of whoever reads it
    transfer_settings, host_rules: how patiently and how politely files are to be fetched
    board: the Board on which to show how the work goes
    """

    def __init__(
        self,
        *,
        buffer: OutboundBuffer,
        run_id: str,
        project_dir: str | PathLike[str],
        state_dir: str | PathLike[str],
        destination_root: str | PathLike[str],
        sources: tuple[str, ...],
        settings: dict[str, Any],
        section_settings: Mapping[str, Mapping[str, Any]] | None = None,
        transfer_settings: dict[str, Any] | None = None,
        host_rules: Iterable[dict[str, Any]] | None = None,
        resume: bool = False,
        locale: str = "en",
        home_dir: str | PathLike[str] | None = None,
        catalog_dir: str | PathLike[str] | None = None,
        rpc_timeout: float = DEFAULT_RPC_TIMEOUT,
    ) -> None:
        self.run_id: str = run_id
        self._project_dir = project_dir
        self._state_dir = state_dir
        self._destination_root = destination_root
        self.sources: tuple[str, ...] = sources
        self.settings: dict[str, Any] = settings
        self.section_settings: dict[str, dict[str, Any]] = {
            str(section): dict(values) for section, values in (section_settings or {}).items()
        }
        self.transfer_settings: dict[str, Any] = transfer_settings or {}
        self.host_rules: tuple[dict[str, Any], ...] = tuple(host_rules or ())
        self.resume: bool = resume
        self.locale: str = locale
        super().__init__(buffer, rpc_timeout=rpc_timeout, home_dir=home_dir, catalog_dir=catalog_dir)
        self.board: Board = self._native.board()
        self._on_relay = None
        self._finished = False

    def _open_native(self, buffer, rpc_timeout):
        return _context.RunContext(buffer, self.run_id, rpc_timeout)

    @property
    def state_dir(self) -> Path:
        """The Path of the plug-in's own folder in this project, which exists."""
        return _path(self._state_dir)

    @property
    def destination_root(self) -> Path:
        """The Path of the folder that the files go to."""
        return _path(self._destination_root)

    @property
    def project_dir(self) -> Path:
        """The Path of the project's own folder."""
        return _path(self._project_dir)

    def emit(self, record: Item | Group | Resolution) -> None:
        """Sends the core an Item, a Group or a Resolution. Blocks while the core is behind, so that none is lost."""
        try:
            form = record.to_record()
        except AttributeError:
            if hasattr(record, "to_record"):
                raise
            kind = type(record).__name__
            raise TypeError(f"RunContext.emit() takes an Item, a Group or a Resolution, not {kind}") from None
        self._native.emit(form)

    def emit_many(self, records: Iterable[Item | Group | Resolution]) -> None:
        """Emits each of them in turn."""
        for record in records:
            self.emit(record)

    def checkpoint(self, *, resumable: bool = True) -> None:
        """Says that your state is saved in `state_dir`, and whether a later run can go on from it.

        If you fetch files yourself, call `query_items(limit=1)` before you save how far you are. Once it has returned,
        the core has stored all that you have emitted. Otherwise a kill can lose records that the next run won't emit
        again.
        """
        self._native.checkpoint(bool(resumable))

    def log(self, key: str, params: Mapping[str, Any] | None = None, *, category: str | None = None) -> None:
        """Writes a line in the project's journal: an i18n key with a dict of its parameters, and never a sentence."""
        self._native.log(key, params or {}, category)

    def finish(self, result: Result = Result.COMPLETED, *, error_key: str | None = None, **params: Any) -> None:
        """Says how the run has ended. You need it only if returning from `discover` would say it wrong.

        A failure names an i18n key, whose parameters follow: `ctx.finish(Result.FAILED, error_key="my.gone", count=3)`
        """
        self._finished = True  # also if the outcome is refused, or the run would end as completed
        self.emit(Outcome(result, error_key, params or None))

    @property
    def finished(self) -> bool:
        """Whether `finish` was called."""
        return self._finished

    def still_finding(self, more: bool) -> None:
        """Says whether more files may turn up, so that the total isn't shown as final.

        Until it is called, more may turn up as long as a pump's block goes on.
        """
        self._native.still_finding(bool(more))

    def transfer(self, key: str, *, downloaded: int, total: int | None = None) -> None:
        """Shows how many bytes have come of a file that you fetch yourself. It is cheap enough for every chunk."""
        self._native.transfer(key, int(downloaded), None if total is None else int(total))

    def transfer_done(self, key: str) -> None:
        """Says that such a file has ended, whether well or badly. Until then, its bytes count as being in flight."""
        self._native.transfer_done(key)

    def transfers(self) -> list[dict[str, Any]]:
        """A dict for each file that is in flight."""
        return self._native.transfers()

    def watch_waiting(self, source: Callable[[], list[dict[str, Any]]] | None) -> None:
        """Sets the function that tells why nothing moves, as a list of dicts, or None. Another thread calls it."""
        self._native.watch_waiting(source)

    def waiting(self) -> list[dict[str, Any]]:
        """Returns what that function returns now, or an empty list if there is none or if it fails."""
        return self._native.waiting()

    def frame(self) -> dict[str, Any]:
        """Returns the whole progress as it would be sent now."""
        return self._native.frame()

    def tick(self) -> None:
        """Sends the progress now, changed or not. Changes go out by themselves, four times a second.

        A run that says nothing for minutes is taken to hang, and ended: call this while you wait for something long.
        """
        self._native.tick()

    @property
    def viewers(self) -> int:
        """How many people are watching the run."""
        return self._native.viewers()

    def relay(self, payload: Mapping[str, Any]) -> None:
        """Sends the viewers a dict. Never blocks, and may drop the dict: it is for what would be worthless late."""
        self._native.relay(payload)

    def on_relay(
        self, handler: Callable[[dict[str, Any]], object] | None
    ) -> Callable[[dict[str, Any]], object] | None:
        """Sets the function that gets each dict which the viewers send, or None. Returns the one that it replaces.

        The thread that reads from the core calls it. Be quick, and make no requests there: no answer could come in.
        """
        self._native.on_relay(handler)
        previous, self._on_relay = self._on_relay, handler
        return previous

    def ask_person(
        self, question: Mapping[str, Any], *, patience: float = ASK_PATIENCE, ceiling: float = ASK_CEILING
    ) -> dict[str, Any]:
        """Shows the viewers a question, and returns the answer. Both are dicts, as agreed with the interface.

        Raises NoAnswer if nobody watches within `patience` seconds or answers within `ceiling`, and Stopped on a stop.
        """
        return self._native.ask_person(question, patience, ceiling)

    def query_items(
        self,
        *,
        state: str | None = None,
        keys: Iterable[str] | None = None,
        paths: Iterable[str] | None = None,
        cursor: str | None = None,
        limit: int | None = None,
    ) -> dict[str, Any]:
        """Returns one page of this plug-in's items that match all arguments, in the order of their keys.

        The page has "items", each with "key", "state", "path" and "size", and the "cursor" for the next page, which is
        None after the last.
        """
        params = _given(state=state, keys=_listed(keys), paths=_listed(paths), cursor=cursor, limit=limit)
        return self.call(_context.ITEMS_QUERY, params)

    def query_skip(self, *, cursor: str | None = None, limit: int | None = None) -> dict[str, Any]:
        """Returns one page of the "keys" that this run must not fetch, with a "cursor" as `query_items` has."""
        return self.call(_context.ITEMS_SKIP, _given(cursor=cursor, limit=limit))

    def describe(self, description: str) -> bool:
        """Sets the project's description, unless it is set already. Returns whether it did."""
        return bool(self.call(_context.PROJECT_DESCRIBE, {"description": description}))

    def cancel_items(self, keys: Iterable[str]) -> dict[str, str]:
        """Withdraws items. Returns "cancelled", "already_finished" or "unknown" for each key.

        An item that the person has thrown away can be withdrawn, too. Then `query_skip` leaves it out, and the next run
        may fetch it again.
        """
        return self.call(_context.ITEMS_CANCEL, {"keys": list(keys)})

    def delete_items(self, keys: Iterable[str], *, reason_key: str, params: Mapping[str, Any] | None = None) -> Any:
        """Asks for items to be deleted, which this version of the core refuses with RpcError."""
        return self.call(
            _context.ITEMS_DELETE, {"keys": list(keys), "reason_key": reason_key, "params": dict(params or {})}
        )


def _given(**params):
    return {name: value for name, value in params.items() if value is not None}


def _listed(values):
    return None if values is None else list(values)


def _path(folder):
    if folder is None:
        return None
    import pathlib  # takes half as long as the worker's whole start, and few probes need it

    return pathlib.Path(folder)
