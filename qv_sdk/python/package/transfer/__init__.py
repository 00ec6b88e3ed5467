"""How files are fetched: hand them to a `Pump`. What else is here tells on which terms that happens.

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
