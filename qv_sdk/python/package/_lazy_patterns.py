"""Regular expressions of a native module that are compiled when they are first used.

This isn't C++, because each `from module import name` looks for a `__path__` that isn't there. In C++, saying so would
throw an exception, and the first of those is slow enough to show in a worker's start.
"""


def finder(module, patterns):
    """Returns a `__getattr__` for the module, and adds the patterns to its `dir()`.

    `patterns` has the expression and its flag by each name.
    """

    def find(name):
        if name not in patterns:
            raise AttributeError(f"module {module.__name__!r} has no attribute {name!r}")
        import re

        expression, flag = patterns[name]
        setattr(module, name, re.compile(expression, getattr(re, flag)))
        return getattr(module, name)

    module.__dir__ = lambda: [*vars(module), *patterns]
    return find
