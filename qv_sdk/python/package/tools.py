"""What a plug-in offers to AI agents, to the interface and to the core."""

from typing import TYPE_CHECKING, Any

from qv_sdk._tools import (
    AUDIENCES,
    CODE_PATTERN,
    DEFAULT_TIMEOUT_S,
    HINT_NAMES,
    INTERNAL_CODE,
    MAX_TIMEOUT_S,
    NAME_PATTERN,
    REQUIREMENTS,
    STOPPED_CODE,
    Activity,
    Hints,
    Image,
    PointerError,
    Refusal,
    ToolDeclaration,
    ToolDeclarationError,
    ToolResult,
    Tools,
    parse_tool,
    parse_tools,
    resolve_pointer,
)
from qv_sdk.context import DEFAULT_RPC_TIMEOUT, ProbeContext

if TYPE_CHECKING:
    from collections.abc import Iterable, Mapping
    from os import PathLike

    from qv_sdk.channel import OutboundBuffer


class ToolError(Exception):
    """An expected refusal: the agent reads it, and may call again.

    code: what to branch on, in capitals, such as "NO_SUCH_PAGE"
    message: what is wrong
    hint: how to call better
    details: a dict of the specifics, such as which step or which value
    activity: an Activity, since a person sees refused calls too
    untrusted: JSON Pointers into `details`, as in a ToolResult
    """

    def __init__(
        self,
        code: str,
        message: str,
        hint: str | None = None,
        details: Mapping[str, Any] | None = None,
        *,
        activity: Activity | None = None,
        untrusted: Iterable[str] = (),
    ) -> None:
        self._refusal = Refusal(code, message, hint, details, activity, untrusted)
        super().__init__(f"{code}: {message}")
        self.code: str = code
        self.message: str = message
        self.hint: str | None = hint
        self.details: dict[str, Any] | None = None if details is None else dict(details)
        self.activity: Activity | None = activity
        self.untrusted: tuple[str, ...] = tuple(untrusted)

    def to_dict(self) -> dict[str, Any]:
        """Returns the refusal as it is sent to the core: a new dict."""
        return self._refusal.to_dict()

    def to_answer(self) -> dict[str, Any]:
        """Returns the whole answer to the call, which also has the activity."""
        return self._refusal.to_answer()


class ToolContext(ProbeContext):
    """The context of `Plugin.call_tool`. It reaches the core only until the call is answered.

    locale: the language in which the call's words will be read
    client: the name of the AI app that calls; empty for the interface and the core
    """

    def __init__(
        self,
        buffer: OutboundBuffer,
        *,
        home_dir: str | PathLike[str],
        catalog_dir: str | PathLike[str] | None = None,
        locale: str = "en",
        client: str = "",
        rpc_timeout: float = DEFAULT_RPC_TIMEOUT,
    ) -> None:
        super().__init__(buffer, rpc_timeout=rpc_timeout, home_dir=home_dir, catalog_dir=catalog_dir)
        self.locale: str = locale
        self.client: str = client
