"""Tells a stop from a failure."""

from qv_sdk.context import Stopped


def is_stop(error):
    """Returns whether this is Stopped, or a group of nothing else: `asyncio.TaskGroup` raises those."""
    return isinstance(error, Stopped) or (isinstance(error, BaseExceptionGroup) and error.split(Stopped)[1] is None)
