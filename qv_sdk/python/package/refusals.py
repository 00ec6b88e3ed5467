"""The words in which a server's refusal becomes a decision. One status means different things on different sites."""

from _collections_abc import Callable

from qv_sdk._diagnostics import logger
from qv_sdk._refusals import GiveUp, HoldHost, RefusalView, RetryLater, standard

__all__ = ["GiveUp", "HoldHost", "OnRefusal", "RefusalVerdict", "RefusalView", "RetryLater", "decided", "standard"]

RefusalVerdict = HoldHost | RetryLater | GiveUp
OnRefusal = Callable[[RefusalView], RefusalVerdict | None]


def decided(
    on_refusal: OnRefusal | None, view: RefusalView, *, fallback: Callable[[RefusalView], RefusalVerdict] = standard
) -> RefusalVerdict:
    """The verdict of the plug-in's rule, or that of `fallback` when there is no rule or it answers None.

    A rule that is at fault costs a line in the log: it must neither fail the file nor switch the manners off.
    """
    try:
        verdict = None if on_refusal is None else on_refusal(view)
    except Exception:
        logger(__name__).exception("on_refusal failed for %s; reading the refusal the standard way", view.url)
        verdict = None
    if isinstance(verdict, RefusalVerdict):
        return verdict
    if verdict is not None:
        logger(__name__).error(
            "on_refusal answered %r for %s, which is not a verdict; reading it the standard way", verdict, view.url
        )
    return fallback(view)
