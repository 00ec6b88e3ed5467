"""Fetches files: hand them to a `Pump`. The other names here are for its limits, its waits and its retries.

The numbers that a transfer runs on are in `qv_sdk.transfer.settings`.
"""

from qv_sdk.transfer.gates import GateSnapshot, waits_from
from qv_sdk.transfer.hosts import HostLimits, HostPolicy, HostRule, host_of
from qv_sdk.transfer.pump import Pump, TransferGates, Wanted
from qv_sdk.transfer.retry import Jitter, RetryPolicy, is_transient_status, parse_retry_after

__all__ = [
    "GateSnapshot",
    "HostLimits",
    "HostPolicy",
    "HostRule",
    "Jitter",
    "Pump",
    "RetryPolicy",
    "TransferGates",
    "Wanted",
    "host_of",
    "is_transient_status",
    "parse_retry_after",
    "waits_from",
]
