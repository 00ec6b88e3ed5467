"""Calls the functions by which a plug-in decides on a file, and deals with their faults."""

from qv_sdk._diagnostics import logger, shown
from qv_sdk._stops import is_stop

_MAX_FAULTS_LOGGED = 20  # for each function, which may be asked about a hundred thousand files

_faults = {}


def verdict_of(name, hook, view, verdicts, instead):
    """Returns the verdict of `hook`, the plug-in's function `name`, on `view`. None if it has none or is at fault.

    `verdicts` is the union of the records that it may return. The class of one counts as the record that it makes
    without arguments, since parentheses are easily forgotten. An exception is a fault, and so is any other result. Each
    fault is logged, with what is done `instead`. Only a stop is raised: there is no verdict yet.
    """
    try:
        answer = hook(view)
        if isinstance(answer, type) and issubclass(answer, verdicts):
            answer = answer()
    except Exception as error:
        if is_stop(error):
            raise
        _log_fault(name, "%s failed for %s; %s", name, shown(view.url), instead, exc_info=True)
        return None
    if answer is None or isinstance(answer, verdicts):
        return answer
    known = " | ".join(verdict.__name__ for verdict in verdicts.__args__)
    message = "%s answered %.200r for %s, which is not a verdict (%s | None); %s"
    _log_fault(name, message, name, answer, shown(view.url), known, instead)
    return None


def _log_fault(name, message, *values, exc_info=False):
    _faults[name] = count = _faults.get(name, 0) + 1
    if count <= _MAX_FAULTS_LOGGED:
        logger("qv_sdk.verdicts").error(message, *values, exc_info=exc_info)
    if count == _MAX_FAULTS_LOGGED:
        logger("qv_sdk.verdicts").error("no further faults of %s are logged", name)
