"""The order to fetch one address, and the outcomes of one attempt at it."""

from typing import TYPE_CHECKING, Any, Protocol

from qv_sdk import _work
from qv_sdk._work import AttemptOutcome, Completed, Filtered, Redirected, WorkOrder, outcome_from_wire, outcome_to_wire

if TYPE_CHECKING:
    from collections.abc import Mapping
    from pathlib import Path


class TransferObserver(Protocol):
    """What a fetch reports while it runs. Any object with these two methods will do."""

    def part_started(
        self, key: str, *, part_path: Path, resume: dict[str, Any] | None, resumed_from: int
    ) -> None:
        """The partial file exists, with `resumed_from` bytes in it, and no new byte has reached it yet."""
        raise NotImplementedError

    def progress(self, key: str, *, downloaded: int, total: int | None) -> None:
        """The file holds so many bytes, of `total` if the server has said."""
        raise NotImplementedError


class NullObserver(TransferObserver):
    """For a fetch that nobody watches."""

    def part_started(
        self, key: str, *, part_path: Path, resume: dict[str, Any] | None, resumed_from: int
    ) -> None:
        pass

    def progress(self, key: str, *, downloaded: int, total: int | None) -> None:
        pass


class TransferError(Exception):
    """What stopped one attempt, as an i18n `key` with its `params`. Its text is a line for the log."""

    def __init__(self, key: str, /, **params: Any) -> None:
        super().__init__(key)
        self.key: str = key
        self.params: dict[str, Any] = params

    def __str__(self) -> str:
        return _work.log_line(self)


class TransientError(TransferError):
    """A failure that is worth another attempt, after `retry_after` seconds if the server has asked for that.

    `headers` are those of the answer, by their names in lower case.
    """

    def __init__(
        self,
        key: str,
        /,
        *,
        retry_after: float | None = None,
        headers: Mapping[str, str] | None = None,
        **params: Any,
    ) -> None:
        super().__init__(key, **params)
        self.retry_after: float | None = retry_after
        self.headers: dict[str, str] = _normalised(headers)


class PermanentError(TransferError):
    """A failure that isn't worth another attempt. `headers` are those of the answer, by their names in lower case."""

    def __init__(self, key: str, /, *, headers: Mapping[str, str] | None = None, **params: Any) -> None:
        super().__init__(key, **params)
        self.headers: dict[str, str] = _normalised(headers)


def in_short(error: BaseException) -> str:
    """Returns the text for "…: {detail}" from any error: its own words if it has any, otherwise its key or class."""
    if isinstance(error, TransferError):
        return _work.in_short(error)
    return str(error) or type(error).__name__


def failure_to_wire(error: TransferError) -> dict[str, Any]:
    """Returns a TransferError as a dict that JSON can hold, without its headers."""
    is_transient = isinstance(error, TransientError)
    return _work.failure_to_wire(error, is_transient, error.retry_after if is_transient else None)


def failure_from_wire(payload: Mapping[str, Any]) -> TransientError | PermanentError:
    """Returns the error in a dict of `failure_to_wire`, always as a TransientError or a PermanentError."""
    form = _work.well_formed(payload)
    key = form["key"]
    error = TransientError(key, retry_after=form["retry_after"]) if form["transient"] else PermanentError(key)
    error.params = form["params"]
    return error


def _normalised(headers):
    return _work.normalised({str(name): str(value) for name, value in (headers or {}).items()})
