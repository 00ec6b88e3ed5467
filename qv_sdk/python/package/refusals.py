"""What to do when a server refuses a request. One status means different things on different sites."""

from _collections_abc import Callable

from qv_sdk._refusals import GiveUp, HoldHost, RefusalView, RetryLater, standard
from qv_sdk._verdicts import verdict_of

__all__ = ["GiveUp", "HoldHost", "OnRefusal", "RefusalVerdict", "RefusalView", "RetryLater", "decided", "standard"]

RefusalVerdict = HoldHost | RetryLater | GiveUp
OnRefusal = Callable[[RefusalView], RefusalVerdict | type[RetryLater | GiveUp] | None]


def decided(
    on_refusal: OnRefusal | None, view: RefusalView, *, fallback: Callable[[RefusalView], RefusalVerdict] = standard
) -> RefusalVerdict:
    """Returns the verdict of the plug-in's rule, or that of `fallback` if there is no rule or it returns None.

    A rule that is at fault is logged and counts as None: it must neither fail the file nor switch the manners off.
    """
    verdict = None
    if on_refusal is not None:
        instead = "reading the refusal the standard way"
        verdict = verdict_of("on_refusal", on_refusal, view, RefusalVerdict, instead)
    return fallback(view) if verdict is None else verdict
