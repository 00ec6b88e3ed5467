"""What a plug-in offers to AI agents."""

from qv_sdk._tools import Tools


class ToolError(Exception):
    """An expected refusal: a `code` in capitals to branch on, a `message`, and a `hint` on how to call better."""

    def __init__(self, code, message, hint=None):
        super().__init__(f"{code}: {message}")
        self.code = code
        self.message = message
        self.hint = hint
