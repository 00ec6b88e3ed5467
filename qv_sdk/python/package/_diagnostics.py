"""The package's own lines in the diagnostic log."""


def logger(name):
    import logging  # takes as long as the worker's whole start

    return logging.getLogger(name)
