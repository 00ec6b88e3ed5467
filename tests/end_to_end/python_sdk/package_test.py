"""The root of the package, and what `help()` finds there."""

import importlib
import inspect
import sys
import unittest

import qv_sdk

PUBLIC = {
    "ask_about": "AskAbout Menu Offer",
    "board": "Board BoardError Row",
    "context": "NoAnswer ProbeContext RpcError RunContext Stopped",
    "manifest": "Manifest ManifestError SettingField SettingSection load_manifest",
    "meta": "sift",
    "plugin": "Plugin serve",
    "probe": "Probe Verdict",
    "protocol": "PROTOCOL_VERSION",
    "records": "Checkpoint Group Item ItemResult Outcome RecordError Resolution Result Transport utc",
    "searches": "Phrase SearchOffer Searches",
    "transport": "HttpTransport RESERVED_HEADERS",
    "version": "__version__",
}


class Package(unittest.TestCase):
    def test_public_names(self):
        self.assertCountEqual(qv_sdk.__all__, " ".join(PUBLIC.values()).split())
        for module, names in PUBLIC.items():
            for name in names.split():
                self.assertIs(getattr(qv_sdk, name), getattr(sys.modules["qv_sdk." + module], name))

    def test_docstrings(self):
        named = {name: value for name in qv_sdk.__all__ if callable(value := getattr(qv_sdk, name))}
        for owner, value in list(named.items()):
            for name, member in vars(value).items() if isinstance(value, type) else ():
                if not name.startswith("_") and (inspect.isroutine(member) or isinstance(member, property)):
                    named[f"{owner}.{name}"] = getattr(value, name)
        for name, value in named.items():
            sentences = [line for line in (value.__doc__ or "").splitlines() if line and ") -> " not in line]
            self.assertTrue(sentences, name)

    def test_native_classes_without_init(self):
        for name in sys.builtin_module_names:
            if name.startswith("qv_sdk."):
                importlib.import_module(name)
        natives = qv_sdk.Item.__base__.__subclasses__()
        self.assertIn(qv_sdk.Board, natives)
        for native in natives:
            if getattr(native, "__match_args__", None) == ():
                continue  # a record without fields has nothing to read
            for name, member in vars(native).items():
                if isinstance(member, property):
                    use = member.fget
                elif type(member).__name__ == "instancemethod" and name not in ("__init__", "__iter__"):
                    use = getattr(native, name)
                else:
                    continue
                for unfit in None, native.__new__(native):
                    with self.subTest(f"{native.__name__}.{name}"):
                        self.assertRaises((TypeError, RuntimeError), use, unfit)

    def test_subclass_that_reads_before_init(self):
        class Early(qv_sdk.Item):
            def __init__(self):
                super().__init__("k", "u", transport=self.transport)

        self.assertRaisesRegex(TypeError, r"call super\(\).__init__\(\) before", Early)
        self.assertRaises(TypeError, qv_sdk.Board().set, qv_sdk.Row.__new__(qv_sdk.Row))


unittest.main()
