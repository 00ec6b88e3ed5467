"""The kit that Quivane's plug-ins are written with."""

from qv_sdk.ask_about import AskAbout, Menu, Offer
from qv_sdk.manifest import Manifest, ManifestError, SettingField, SettingSection, load_manifest
from qv_sdk.version import __version__
