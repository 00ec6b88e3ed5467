"""What a plug-in is handed with each command: all that it is told, and its line to the core.

Any thread may use a context, but no forked child: there it raises RuntimeError. A dict that is to travel may hold what
JSON can: anything else raises TypeError or ValueError at the line that hands it over, and nothing of it is sent.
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
    """What a plug-in is handed outside a run: its folders, its installation-wide settings and the stop flag."""

    def __init__(
        self,
        buffer: OutboundBuffer,
        *,
        rpc_timeout: float = DEFAULT_RPC_TIMEOUT,
        home_dir: str | PathLike[str] | None = None,
        catalog_dir: str | PathLike[str] | None = None,
    ) -> None:
        self._line = self._open_line(buffer, rpc_timeout)
        self._home_dir = home_dir
        self._catalog_dir = catalog_dir

    def _open_line(self, buffer, rpc_timeout):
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
        """Whether a stop was asked for. Look between pages or files; then save your state and return, or be killed."""
        return self._line.stopping()

    def raise_if_stopping(self) -> None:
        """Raises Stopped if a stop was asked for."""
        self._line.raise_if_stopping()

    def call(self, method: str, params: Mapping[str, Any] | None = None) -> Any:
        """Sends the core one request and waits for its result. Raises RpcError for a refusal, or after 30 seconds.

        "catalog.install" raises Stopped as soon as a stop is asked for; the recipe is installed all the same.
        """
        return self._line.call(method, params or {})

    def app_settings(self, plugin_id: str, keys: Iterable[str]) -> dict[str, Any]:
        """A dict of those `keys` that the plug-in declares in `global_settings`, with the values in force.

        One that has no value yet is missing.
        """
        return self._line.app_settings(plugin_id, list(keys))

    def remember_app_settings(self, values: Mapping[str, Any]) -> list[str]:
        """Stores a dict of this plug-in's own `global_settings`, and answers with the keys that have changed."""
        return self._line.remember_app_settings(values)


class RunContext(ProbeContext):
    """What `Plugin.discover` is handed. All that a run needs is in it, and all that it says goes through it.

    sources: a tuple of the addresses, as the person typed them
    settings: a dict of the project's settings, by the ids of their fields; one that has no value yet is missing
    section_settings: by a section's id, a dict of the answers to the forms of `Plugin.ask_about`
    resume: whether to go on from what an earlier run saved in `state_dir`
    run_id: names this run
    locale: the person's language, such as "en"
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
        self.board: Board = self._line.board()
        self._on_relay = None
        self._finished = False

    def _open_line(self, buffer, rpc_timeout):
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
        """Tells the core of an Item, a Group or a Resolution. It waits while the core is behind, and loses nothing."""
        try:
            form = record.to_record()
        except AttributeError:
            if hasattr(record, "to_record"):
                raise
            kind = type(record).__name__
            raise TypeError(f"RunContext.emit() takes an Item, a Group or a Resolution, not {kind}") from None
        self._line.emit(form)

    def emit_many(self, records: Iterable[Item | Group | Resolution]) -> None:
        """Emits each of them in turn."""
        for record in records:
            self.emit(record)

    def checkpoint(self, *, resumable: bool = True) -> None:
        """Says that your state is saved in `state_dir`, and whether a later run can go on from it.

        If you fetch files yourself, call `query_items(limit=1)` before you save how far you are. Its answer means that
        the core has stored all that you have emitted. Otherwise a kill can lose records that the next run won't emit again.
        """
        self._line.checkpoint(bool(resumable))

    def log(self, key: str, params: Mapping[str, Any] | None = None, *, category: str | None = None) -> None:
        """Writes a line in the project's journal: an i18n key with a dict of its parameters, and never a sentence."""
        self._line.log(key, params or {}, category)

    def finish(self, result: Result = Result.COMPLETED, *, error_key: str | None = None, **params: Any) -> None:
        """Says how the run has ended, where returning from `discover` wouldn't say it right.

        A failure names an i18n key, whose parameters follow: `ctx.finish(Result.FAILED, error_key="my.gone", count=3)`
        """
        self.emit(Outcome(result, error_key, params or None))
        self._finished = True

    @property
    def finished(self) -> bool:
        """Whether `finish` has sent an outcome."""
        return self._finished

    def still_finding(self, more: bool) -> None:
        """Says whether more files may turn up, so that the total isn't shown as final."""
        self._line.still_finding(bool(more))

    def transfer(self, key: str, *, downloaded: int, total: int | None = None) -> None:
        """Shows how many bytes have come of a file that you fetch yourself. It is cheap enough for every chunk."""
        self._line.transfer(key, int(downloaded), None if total is None else int(total))

    def transfer_done(self, key: str) -> None:
        """Ends that, however the file has ended. Until then its bytes count as being in flight."""
        self._line.transfer_done(key)

    def transfers(self) -> list[dict[str, Any]]:
        """A dict for each file that is in flight."""
        return self._line.transfers()

    def watch_waiting(self, source: Callable[[], list[dict[str, Any]]] | None) -> None:
        """Names a function that answers why nothing moves, as a list of dicts; or None. Another thread calls it."""
        self._line.watch_waiting(source)

    def waiting(self) -> list[dict[str, Any]]:
        """What that function answers now; an empty list if there is none, or if it fails."""
        return self._line.waiting()

    def frame(self) -> dict[str, Any]:
        """The whole progress as it would travel now."""
        return self._line.frame()

    def tick(self) -> None:
        """Sends the progress now, changed or not. Changes go out by themselves, four times a second.

        A run that says nothing for minutes is taken to hang, and ended: call this while you wait for something long.
        """
        self._line.tick()

    @property
    def viewers(self) -> int:
        """How many people are watching the run."""
        return self._line.viewers()

    def relay(self, payload: Mapping[str, Any]) -> None:
        """Sends them a dict. It never waits, and may be dropped: it is for what would be worthless late."""
        self._line.relay(payload)

    def on_relay(
        self, handler: Callable[[dict[str, Any]], object] | None
    ) -> Callable[[dict[str, Any]], object] | None:
        """Names a function for each dict that they send back, or None, and answers with the one that it replaces.

        Another thread calls it, and hears nothing else from the core meanwhile: be quick, and don't make requests.
        """
        self._line.on_relay(handler)
        previous, self._on_relay = self._on_relay, handler
        return previous

    def ask_person(
        self, question: Mapping[str, Any], *, patience: float = ASK_PATIENCE, ceiling: float = ASK_CEILING
    ) -> dict[str, Any]:
        """Shows the viewers a question, and waits for the answer. Both are dicts, as agreed with the interface.

        Raises NoAnswer if nobody watches within `patience` seconds or answers within `ceiling`, and Stopped on a stop.
        """
        return self._line.ask_person(question, patience, ceiling)

    def query_items(
        self,
        *,
        state: str | None = None,
        keys: Iterable[str] | None = None,
        paths: Iterable[str] | None = None,
        cursor: str | None = None,
        limit: int | None = None,
    ) -> dict[str, Any]:
        """One page of this plug-in's items that match all that is given, in the order of their keys.

        The answer has "items", each with "key", "state", "path" and "size", and the "cursor" for the next page, which
        is None after the last.
        """
        params = _given(state=state, keys=_listed(keys), paths=_listed(paths), cursor=cursor, limit=limit)
        return self.call(_context.ITEMS_QUERY, params)

    def query_skip(self, *, cursor: str | None = None, limit: int | None = None) -> dict[str, Any]:
        """One page of the "keys" that this run must not fetch, with a "cursor" as `query_items` has."""
        return self.call(_context.ITEMS_SKIP, _given(cursor=cursor, limit=limit))

    def describe(self, description: str) -> bool:
        """Offers a description of the project, and answers whether it was taken: only if there has never been one."""
        return bool(self.call(_context.PROJECT_DESCRIBE, {"description": description}))

    def cancel_items(self, keys: Iterable[str]) -> dict[str, str]:
        """Withdraws items. For each key, the answer says "cancelled", "already_finished" or "unknown"."""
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
    import pathlib  # which takes half as long as the worker's whole start, and few probes need

    return pathlib.Path(folder)
