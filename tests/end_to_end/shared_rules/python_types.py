"""What only a plug-in sees of the modules with shared rules: types, errors and waits. The clock is at a hundredth."""

import asyncio
import copy
import email.utils
import json
import pathlib
import pickle
import pydoc
import sys
import tempfile
import threading
import time
import unittest

from qv_sdk import AskAbout, ManifestError, Menu, Offer, SettingField, SettingSection
from qv_sdk import body, categories, clock, engine, headers, manifest, manners, messages, metrics, paths, refusals
from qv_sdk import sections
from qv_sdk.categories import FileCategory
from qv_sdk.refusals import GiveUp, HoldHost, RefusalView, RetryLater, decided
from qv_sdk.transfer import RetryPolicy
from qv_sdk.transfer.settings import HTTP_SETTINGS, DownloadSettings


class SharedRules(unittest.TestCase):
    def test_relative_path_error(self):
        self.assertIs(paths.PathEscapeError, paths.RelativePathError)
        self.assertEqual(paths.PathEscapeError.__bases__, (Exception,))
        self.assertEqual(paths.resolve_within(pathlib.Path("/"), "not/there"), pathlib.Path("/not/there"))
        self.assertRaises(TypeError, paths.ensure_relative, b"bytes", field="entry")

    def test_form_from_constructors_and_dict(self):
        field = SettingField("size", "choice", "s", "size.label", options=[{"value": "s"}], min=1)
        section = SettingSection("pictures", "pictures.label", fields=[field])
        asked = AskAbout("café", [section], Menu("pictures", "size", [Offer("s")]), {"en": {"size.label": "Size"}})
        self.assertEqual(manifest.parse_sections(asked.to_dict()["settings_schema"]), (section,))
        self.assertEqual(pickle.loads(pickle.dumps(asked)), asked)
        self.assertEqual([field.options, field.is_secret, field.remember], [({"value": "s"},), False, True])
        self.assertNotEqual(copy.replace(field, remember=False), field)
        self.assertEqual(copy.replace(field, type="secret").label, "size.label")
        self.assertRaisesRegex(TypeError, "'colour' for 'type'", SettingField, "id", "colour")
        self.assertRaisesRegex(TypeError, "for 'ops'", manifest.RuleSubject, "id", ops="eq")
        self.assertRaisesRegex(ValueError, "i18n .'en'. must map", AskAbout, "u", i18n={"en": "Size"})

    def test_help_of_fields(self):
        self.assertIn("pattern: a regular expression", pydoc.render_doc(SettingField))

    def test_parse_manifest_without_file(self):
        raw = {"id": "a", "version": "1", "protocol": 2, "entry": "w.py", "addresses": ["*"]}
        read = manifest.parse_manifest(raw, "plugins/a/")
        self.assertEqual(read.entry_path, pathlib.Path("plugins/a/w.py"))
        manifest.check_protocol(read, expected=2)
        with self.assertRaisesRegex(ManifestError, "^a: plugin speaks protocol 2, this core speaks 1$"):
            manifest.check_protocol(read)
        with self.assertRaisesRegex(ManifestError, "^/not/there/plugin.json: no manifest$"):
            manifest.load_manifest("/not/there")
        with self.assertRaisesRegex(ManifestError, "^here: global_settings must be a list$"):
            manifest.parse_sections({}, pathlib.Path("here"), basket="global_settings")
        self.assertTrue(manifest.PACKAGE_NAME_PATTERN.match("a.B") and not manifest.PLUGIN_ID_PATTERN.match("a.B"))
        self.assertEqual(sections.expanded([5, {"use": "sdk:transfer"}]), [5, sections.SHIPPED["transfer"]])
        self.assertRaises(ValueError, sections.expanded, [{"use": "sdk:"}])

    def test_enumerations_equal_their_texts(self):
        video = categories.category_of_name("a.mp4")
        for same in FileCategory.VIDEO, FileCategory("video"), FileCategory["VIDEO"], pickle.loads(pickle.dumps(video)):
            self.assertIs(same, video)
        self.assertEqual([video, f"{video}", video.value, json.loads(json.dumps(video))], ["video"] * 4)
        self.assertEqual((video.name, repr(video)), ("VIDEO", "<FileCategory.VIDEO: 'video'>"))
        self.assertEqual(list(metrics.Unit), ["bytes", "pixels", "seconds", "items"])
        self.assertRaises(ValueError, FileCategory, "VIDEO")

    def test_message_classes(self):
        self.assertEqual(messages.MESSAGE_CLASSES, {"state", "progress", "log", "rpc", "relay", "control"})
        self.assertEqual(messages.DURABLE_CLASSES, {messages.STATE, messages.LOG, messages.RPC})
        frame = messages.envelope(messages.RELAY, more=1)
        self.assertEqual(list(frame.items()), [("class", "relay"), ("to", "core"), ("more", 1)])
        self.assertIs(messages.class_of(frame), messages.RELAY)

    def test_category_of_each_extension(self):
        listed = [(extension, category) for category, extensions in categories.CATEGORIES for extension in extensions]
        self.assertEqual(len(listed), 73)
        for extension, category in listed:
            self.assertIs(categories.category_of_name("a." + extension), category)
        self.assertEqual(dict(categories.GROUPS)["documents"], {"pdf", "spreadsheet", "document"})

    def test_tables_are_immutable(self):
        for table in headers.EXTENSIONS, metrics.METRICS, categories.CATEGORIES, manners.RATE_LIMIT_RESET_HEADERS:
            with self.assertRaises(TypeError):
                table[0] = None
        for members in headers.KNOWN_EXTENSIONS, paths.WINDOWS_DEVICE_NAMES, manners.WORTH_RETRYING:
            self.assertIsInstance(members, frozenset)

    def test_hook_views(self):
        own_mapping = email.message_from_string("Content-Type: image/png")
        view = headers.HeadersView("key", "url", "caf\udce9", 200, own_mapping, None, "image/png")
        self.assertIs(view.headers, own_mapping)
        self.assertEqual((view.relative_path, view.content_length, view.known), ("caf\udce9", None, {}))
        self.assertEqual(body.BodyView("key", "url", pathlib.Path("a"), 2**40).path, pathlib.Path("a"))

        RefusalView("url", 429).known["left"] = "behind"
        self.assertEqual(RefusalView("url", 429), RefusalView("url", 429, {}, None, 1, True, False, "", {}))

    def test_hook_verdicts(self):
        self.assertIsInstance(headers.Abort("too.small"), headers.HeadersVerdict)
        self.assertIsInstance(body.Keep(), body.BodyVerdict)
        self.assertNotIsInstance(body.Drop(), headers.HeadersVerdict)
        self.assertIsNone(headers.Download().relative_path)
        self.assertEqual(pickle.loads(pickle.dumps(HoldHost(5))), copy.deepcopy(HoldHost(5.0)))
        self.assertEqual(HoldHost.__module__, "qv_sdk.refusals")
        for endless in float("inf"), float("nan"):
            self.assertRaisesRegex(ValueError, "a hold must be finite", HoldHost, endless)
        for module in body, categories, refusals:
            self.assertLessEqual(set(module.__all__), set(vars(module)))

    def test_on_refusal_hook_and_fallback(self):
        class OwnVerdict(RetryLater):
            pass

        view = RefusalView("url", 429)
        with self.assertNoLogs("qv_sdk.verdicts"):
            self.assertEqual(decided(None, view), HoldHost(60))
            self.assertEqual(decided(lambda _: None, view, fallback=lambda _: RetryLater(1)), RetryLater(1))
            for verdict in GiveUp(), OwnVerdict(9):
                self.assertIs(decided(lambda _: verdict, view), verdict)
            self.assertEqual(decided(lambda _: GiveUp, view), GiveUp())

    def test_on_refusal_hook_that_fails(self):
        for rule, message, has_trace in [
            (lambda _: HoldHost(-1), "on_refusal failed for url; reading the refusal the standard way", True),
            (lambda _: HoldHost, "on_refusal failed for url; reading the refusal the standard way", True),
            (
                lambda _: 0,
                "on_refusal answered 0 for url, which is not a verdict (HoldHost | RetryLater | GiveUp | None); "
                "reading the refusal the standard way",
                False,
            ),
        ]:
            with self.assertLogs("qv_sdk.verdicts", "ERROR") as log:
                self.assertEqual(decided(rule, RefusalView("url", 503)), RetryLater())
            self.assertEqual([(line.getMessage(), bool(line.exc_info)) for line in log.records], [(message, has_trace)])

    def test_jitter_of_retries(self):
        delays = {RetryPolicy().delay_before(2) for _ in range(100)}
        self.assertGreater(len(delays), 90)
        self.assertTrue(0.75 <= min(delays) < max(delays) <= 1.25, delays)
        self.assertEqual(RetryPolicy(jitter=0).delay_before(4, jitter=self.fail), 4)

    def test_download_settings(self):
        standard = DownloadSettings()
        self.assertEqual(
            repr(standard),
            "DownloadSettings(connect_timeout=15.0, read_timeout=60.0, chunk_size=65536, max_redirects=5, "
            "retry=RetryPolicy(attempts=5, base_delay=1.0, factor=2.0, max_delay=60.0, jitter=0.25, "
            "max_retry_after=None))",
        )
        (section,) = HTTP_SETTINGS
        self.assertEqual([field.id for field in section.fields], ["connect_timeout", "read_timeout"])
        for field in section.fields:
            self.assertEqual(field.default, getattr(standard, field.id))
        self.assertEqual(DownloadSettings(0.5, max_redirects=0).connect_timeout, 0.5)
        for refused, words in [
            (dict(chunk_size=0, max_redirects=-1), "chunk size must be positive, got 0"),
            (dict(max_redirects=-1), "redirect budget must not be negative, got -1"),
        ]:
            with self.assertRaisesRegex(ValueError, f"^{words}$"):
                DownloadSettings(**refused)

    def test_pause_until_a_date(self):
        soon = time.time() + 900
        for asked in {"retry-after": email.utils.formatdate(soon, usegmt=True)}, {"ratelimit-reset": str(soon)}:
            self.assertAlmostEqual(manners.server_pause(asked), 900, delta=60)

    def test_mount_twice(self):
        before = list(sys.path)
        self.addCleanup(setattr, sys, "path", before)
        with tempfile.TemporaryDirectory() as libs:
            sys.path.append(libs)
            engine.mount(libs)
            engine.mount(libs)
            self.assertEqual(sys.path, [libs, *before])

    def test_scaled_waits(self):
        self.assertIs(clock.system_clock(), clock.system_clock())
        for wait in [
            lambda: asyncio.run(clock.system_clock().sleep(8)),
            lambda: clock.system_sleep(8),
            lambda: self.assertFalse(clock.system_wait(threading.Event(), 8)),
        ]:
            real, own, shared = time.monotonic(), clock.system_monotonic(), clock.system_clock().monotonic()
            wait()
            self.assertGreater(min(clock.system_monotonic() - own, clock.system_clock().monotonic() - shared), 7.99)
            self.assertLess(time.monotonic() - real, 7)

    def test_endless_wait_ends_with_its_event(self):
        flag = threading.Event()
        threading.Timer(0.01, flag.set).start()
        self.assertTrue(clock.system_wait(flag, 1e300))


unittest.main()
