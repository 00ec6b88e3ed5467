"""Regular expressions of a native module that are compiled when they are first asked for.

This isn't C++ because each `from module import name` asks for a `__path__` that isn't there. A native refusal would be
an exception, and the first of those is slow enough to show in a worker's start.
"""


def finder(module, patterns):
    """The module's `__getattr__`, which `dir` is told of. `patterns` has, by each name, the expression and its flag."""

    def find(name):
        if name not in patterns:
            raise AttributeError(f"module {module.__name__!r} has no attribute {name!r}")
        import re

        expression, flag = patterns[name]
        setattr(module, name, re.compile(expression, getattr(re, flag)))
        return getattr(module, name)

    module.__dir__ = lambda: [*vars(module), *patterns]
    return find
