"""What a plug-in tells the core about a project, to be kept after the run. Each record is checked when it is built."""

from typing import Any, Protocol

from qv_sdk._records import CHECKPOINT, GROUP, ITEM, OUTCOME, RECORD_KINDS, RESOLUTION
from qv_sdk._records import Checkpoint, Group, Item, ItemResult, Outcome, RecordError, Resolution, Result, utc


class Transport(Protocol):
    """What it takes to fetch an Item, beyond its address. HttpTransport is the one for http and https.

    Any object with this one method will do; none needs to derive from this.
    """

    def to_transport(self) -> dict[str, Any]:
        """The payload as a dict of what JSON can hold. This is the place to refuse one, with RecordError."""
        raise NotImplementedError
