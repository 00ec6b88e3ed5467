"""What a plug-in offers to AI agents, to the interface and to the core."""

from qv_sdk._tools import (
    AUDIENCES,
    CODE_PATTERN,
    DEFAULT_TIMEOUT_S,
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


class ToolError(Exception):
    """An expected refusal: the agent reads it, and may call again.

    code: what to branch on, in capitals, such as "NO_SUCH_PAGE"
    message: what is wrong
    hint: how to call better
    details: a dict of the specifics, such as which step or which value
    activity: an Activity, since a person sees refused calls too
    untrusted: JSON Pointers into `details`, as in a ToolResult
    """

    def __init__(self, code, message, hint=None, details=None, *, activity=None, untrusted=()):
        self._refusal = Refusal(code, message, hint, details, activity, untrusted)
        super().__init__(f"{code}: {message}")
        self.code = code
        self.message = message
        self.hint = hint
        self.details = None if details is None else dict(details)
        self.activity = activity
        self.untrusted = tuple(untrusted)

    def to_dict(self):
        """The refusal as it travels to the core: a new dict."""
        return self._refusal.to_dict()

    def to_answer(self):
        """The whole answer to the call, which also has the activity."""
        return self._refusal.to_answer()


class ToolContext(ProbeContext):
    """What `Plugin.call_tool` is handed. It reaches the core only until the call is answered.

    locale: the language in which the call's words will be read
    client: the name of the AI app that calls; empty for the interface and the core
    """

    def __init__(
        self, buffer, *, home_dir, catalog_dir=None, locale="en", client="", rpc_timeout=DEFAULT_RPC_TIMEOUT
    ):
        super().__init__(buffer, rpc_timeout=rpc_timeout, home_dir=home_dir, catalog_dir=catalog_dir)
        self.locale = locale
        self.client = client
