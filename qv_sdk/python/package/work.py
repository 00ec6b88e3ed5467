"""One address to fetch, and the ways in which one attempt at it can end."""

from qv_sdk import _work
from qv_sdk._work import AttemptOutcome, Completed, Filtered, Redirected, WorkOrder, outcome_from_wire, outcome_to_wire


class TransferObserver:
    """What a fetch reports while it runs. Any object with these two methods will do."""

    def part_started(self, key, *, part_path, resume, resumed_from):
        """The partial file exists, with `resumed_from` bytes in it, and no new byte has reached it yet."""
        raise NotImplementedError

    def progress(self, key, *, downloaded, total):
        """The file holds so many bytes, of `total` if the server has said."""
        raise NotImplementedError


class NullObserver(TransferObserver):
    """For a fetch that nobody watches."""

    def part_started(self, key, *, part_path, resume, resumed_from):
        pass

    def progress(self, key, *, downloaded, total):
        pass


class TransferError(Exception):
    """What stopped one attempt, as an i18n `key` with its `params`. Its text is a line for the log."""

    def __init__(self, key, /, **params):
        super().__init__(key)
        self.key = key
        self.params = params

    def __str__(self):
        return _work.log_line(self)


class TransientError(TransferError):
    """Worth another attempt, after `retry_after` seconds if the server has asked. `headers` are in small letters."""

    def __init__(self, key, /, *, retry_after=None, headers=None, **params):
        super().__init__(key, **params)
        self.retry_after = retry_after
        self.headers = _normalised(headers)


class PermanentError(TransferError):
    """Not worth another attempt. `headers` are those of the answer, by their names in small letters."""

    def __init__(self, key, /, *, headers=None, **params):
        super().__init__(key, **params)
        self.headers = _normalised(headers)


def in_short(error):
    """What fills the hole in "…: {detail}", for any error: its own words if it has any, else its key or its class."""
    if isinstance(error, TransferError):
        return _work.in_short(error)
    return str(error) or type(error).__name__


def failure_to_wire(error):
    """A TransferError as a dict that JSON can hold. Its headers don't travel."""
    is_transient = isinstance(error, TransientError)
    return _work.failure_to_wire(error, is_transient, error.retry_after if is_transient else None)


def failure_from_wire(payload):
    """Reads that back, as a TransientError or a PermanentError and never as anything else."""
    form = _work.well_formed(payload)
    key = form["key"]
    error = TransientError(key, retry_after=form["retry_after"]) if form["transient"] else PermanentError(key)
    error.params = form["params"]
    return error


def _normalised(headers):
    return _work.normalised({str(name): str(value) for name, value in (headers or {}).items()})
