"""The clock of a process. A test can shorten every wait on it by one factor, which applies to its readings too."""

import time
from _collections_abc import Callable
from typing import TYPE_CHECKING, Protocol

from qv_sdk import _clock
from qv_sdk._clock import SCALE_ENV, clock_scale, parse_scale, system_monotonic

if TYPE_CHECKING:
    import threading

Monotonic = Callable[[], float]


class Clock(Protocol):
    """Time for asynchronous code. Any object with these two methods is a clock; none needs to derive from this."""

    def monotonic(self) -> float:
        """Returns the seconds since an arbitrary moment. Only the difference between two readings means anything."""
        raise NotImplementedError

    async def sleep(self, seconds: float) -> None:
        """Returns when so many seconds of this clock have passed."""
        raise NotImplementedError


class SystemClock:
    """Real time, unaffected by corrections of the wall clock."""

    def monotonic(self) -> float:
        return time.monotonic()

    async def sleep(self, seconds: float) -> None:
        await _sleep(seconds)


class ScaledClock:
    """Real time at a constant factor: at 0.01 a sleep of 8 seconds takes 80 milliseconds, which read as 8 seconds."""

    def __init__(self, scale: float) -> None:
        _clock.check_scale(scale)
        self._scale = scale

    @property
    def scale(self) -> float:
        return self._scale

    def monotonic(self) -> float:
        return time.monotonic() / self._scale

    async def sleep(self, seconds: float) -> None:
        await _sleep(seconds * self._scale)


async def _sleep(seconds):
    import asyncio  # loaded already if anything awaits; other code shouldn't have to wait for it

    await asyncio.sleep(_clock.bounded(seconds))


_SCALE = clock_scale()
_SHARED = SystemClock() if _SCALE == 1.0 else ScaledClock(_SCALE)


def system_clock() -> Clock:
    """Returns the clock of this process, at `clock_scale()`."""
    return _SHARED


def system_sleep(seconds: float) -> None:
    """Blocks this thread for so many seconds of that clock."""
    time.sleep(_clock.bounded(seconds * _SCALE))


def system_wait(flag: threading.Event, seconds: float) -> bool:
    """Blocks until the `threading.Event` is set. Returns False if so many seconds of that clock pass first."""
    return flag.wait(_clock.bounded(seconds * _SCALE))
