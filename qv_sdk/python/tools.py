"""What a plug-in offers to AI agents."""

from qv_sdk._tools import Tools


class ToolError(Exception):
    """A refusal that a tool expects: a `code` in capitals to branch on, a `message`, and a `hint` how to call better."""

    def __init__(self, code, message, hint=None):
        super().__init__(f"{code}: {message}")
        self.code = code
        self.message = message
        self.hint = hint
