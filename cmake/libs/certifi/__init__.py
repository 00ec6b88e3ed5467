"""Root certificates, under the name by which HTTP clients written in Python ask for them."""

import os


def where():
    """The path of a file with every root certificate, in PEM form."""
    return os.path.join(os.path.dirname(os.path.abspath(__file__)), "cacert.pem")


def contents():
    """The text of that file."""
    with open(where(), encoding="ascii") as file:
        return file.read()
