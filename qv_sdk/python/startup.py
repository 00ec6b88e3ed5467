"""Makes the embedded interpreter behave like a plain one, just before a plug-in's script runs.

`interpreter.cpp` adds the native names that are used here.
"""

import builtins
import marshal
import sys
from _frozen_importlib import ModuleSpec, _call_with_frames_removed
from _sitebuiltins import Quitter, _Helper


class LaidOutModules:
    """Finds the standard library in the archive that ships beside the program.

    The interpreter asks it for full names, after all other finders. The archive can't simply be on the search path: a
    package that is partly built into the program looks for its other modules in a folder that doesn't exist.
    """

    def __init__(self, archive):
        self._archive = archive

    def find_spec(self, fullname, path=None, target=None):
        stem = fullname.replace(".", "/")
        for entry, is_package in ((stem + "/__init__.pyc", True), (stem + ".pyc", False)):
            if entry in self._archive:
                loader = ArchivedModule(self._archive, entry, is_package)
                return ModuleSpec(fullname, loader, is_package=is_package)
        return None


class ArchivedModule:
    """Loads one module from the archive, which has it as the `.pyc` file that Python would cache."""

    HEADER = 16

    def __init__(self, archive, entry, is_package):
        self._archive = archive
        self._entry = entry
        self._is_package = is_package

    def create_module(self, spec):
        return None

    def exec_module(self, module):
        _call_with_frames_removed(exec, self.get_code(module.__name__), module.__dict__)
        if adapt := ADAPTATIONS.get(module.__name__):
            adapt(module)

    def get_code(self, fullname):
        return marshal.loads(memoryview(self._archive.read(self._entry))[self.HEADER :])

    def get_source(self, fullname):
        return None

    def is_package(self, fullname):
        return self._is_package


def adapt_logging(logging):
    import atexit

    route_log_lines()
    atexit.register(stop_routing_log_lines)  # registered later, so it runs before `logging` closes its handlers


def adapt_multiprocessing(context):
    """Refuses "spawn" and "forkserver", which run `sys.executable` as an interpreter.

    It isn't one, and a pool would try again for ever.
    """

    def refuse(self):
        raise ValueError(f"a worker can't start processes by {self._name!r}; use get_context('fork'), or threads")

    context.SpawnContext._check_available = context.ForkServerContext._check_available = refuse


# Changes that modules of the standard library need in a worker, made right after their import.
ADAPTATIONS = {"logging": adapt_logging, "multiprocessing.context": adapt_multiprocessing}


def prepare(archive):
    sys.meta_path.append(LaidOutModules(archive))

    # What a plug-in has printed is needed most when its worker is killed, and a buffer would die with it.
    if sys.stdout is not None:
        sys.stdout.reconfigure(line_buffering=True)

    # Scripts are used to these names. A plain interpreter has them from `site`, which takes longer to import than all
    # the rest here and searches the machine for packages.
    builtins.exit = Quitter("exit", "Ctrl-D (i.e. EOF)")
    builtins.quit = Quitter("quit", "Ctrl-D (i.e. EOF)")
    builtins.help = _Helper()
