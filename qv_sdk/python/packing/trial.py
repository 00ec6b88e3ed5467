"""Tries out an engine that `pack.py` has packed, in a process as fresh as a worker's.

An engine may work only because other code has imported a module that it forgets to import, and it may bring modules of
its own by any name. So nothing is imported here that isn't there in every worker.
"""

import os
import sys

from _qv_packaging import refusal_line
from qv_sdk.engine import mount


def search_like_a_worker(plugin_dir):
    sys.path.insert(0, plugin_dir)
    mount(os.path.join(plugin_dir, "libs"))


def why_refused(name, copy):
    """Returns what is wrong with the module of this name, or None."""
    try:
        module = __import__(name)
    except Exception as error:
        return f"{name}: {type(error).__name__}: {error}"
    places = origins(module)
    if any(place.startswith(copy) for place in places):
        return None
    return f"{name} came from {places or 'nowhere on disk'}, not from the new copy"


def origins(module):
    file = getattr(module, "__file__", None)
    if isinstance(file, str):
        return [file]
    return [str(place) for place in getattr(module, "__path__", None) or ()]


def main(refused, archive, plugin_dir, *modules):
    """Ends the process: with 0 if the engine works, and otherwise with `refused`, after a line on standard output.

    It ends with 1 if the trial itself went wrong, which decides nothing about the engine.
    """
    # The engine may print what it likes, from native code too. The answer has standard output for itself.
    answers = os.dup(1)
    os.dup2(2, 1)
    code = 1
    try:
        os.chdir(os.path.dirname(archive))  # what the engine writes here goes with it
        sys.argv = [os.path.join(plugin_dir, "worker.py")]  # some look at the program that they are part of
        sys.modules["__main__"].__file__ = sys.argv[0]
        search_like_a_worker(plugin_dir)
        copy = archive.removesuffix(".zip") + os.sep  # the folder that `mount` takes in the archive's place
        reasons = (why_refused(name, copy) for name in modules)
        if reason := next(filter(None, reasons), None):
            os.write(answers, f"{refusal_line('import', reason)}\n".encode())
            code = int(refused)
        else:
            # Without the archive, 0 is the exit code of an engine that has ended the process.
            os.rename(archive + ".part", archive)
            code = 0
    except BaseException:  # an engine that calls `sys.exit` has decided nothing
        sys.stderr = sys.__stderr__
        sys.__excepthook__(*sys.exc_info())
    finally:
        # The engine may have started threads that never end, and exit handlers of its own have no say in the answer.
        os._exit(code)
