"""The package's own lines in the diagnostic log."""


def logger(name):
    import logging  # takes as long as the worker's whole start

    return logging.getLogger(name)


def shown(url):
    """Returns an address as the log may have it: what follows the "?" can be a token."""
    return str(url).partition("?")[0]
