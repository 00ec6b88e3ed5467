"""How files are fetched. The numbers that a transfer runs on are in `qv_sdk.transfer.settings`."""

from qv_sdk.transfer.retry import Jitter, RetryPolicy, is_transient_status, parse_retry_after

__all__ = ["Jitter", "RetryPolicy", "is_transient_status", "parse_retry_after"]
