"""The kit that Quivane's plug-ins are written with."""

from qv_sdk.version import __version__
