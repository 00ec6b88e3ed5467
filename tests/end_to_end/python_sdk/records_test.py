"""The records, their dates and the payload for HTTP."""

import copy
import json
import pickle
import types
import unittest
from datetime import date, datetime, timedelta, timezone

from qv_sdk import Checkpoint, Group, HttpTransport, Item, ItemResult, Outcome, RecordError, Resolution, Result
from qv_sdk import Transport, records, utc
from qv_sdk.paths import RelativePathError
from qv_sdk.transport import headers_of


def refusal(build):
    try:
        return f"not refused: {build()}"
    except RecordError as error:
        return str(error)


class Records(unittest.TestCase):
    def test_records_to_dict(self):
        whole = dict(
            key=" k ", url="u", path="a/./b", relative_path="CON", transport={"any": 1}, name_hint="", size_hint=0,
            mime_hint="m", parent="g", position=0, source_ref={}, source_page="p", description="",
            published_at="2023-11-14T22:13:20+00:00", meta={"b": [1.0], "a": None}, outside=True,
        )
        for record, form in [
            (Item(*whole.values()), dict(kind="item", **whole)),
            (Item("k", "u", outside=""), dict(kind="item", key="k", url="u")),
            (Group("g", "", ""), dict(kind="group", id="g", name="", parent="")),
            (Checkpoint(False), dict(kind="checkpoint", resumable=False)),
            (Resolution("k", ItemResult.FILTERED), dict(kind="resolution", key="k", result="filtered")),
            (Outcome("completed", "k", {}), dict(kind="outcome", result="completed", error_key="k", params={})),
        ]:
            self.assertEqual(repr(record.to_record()), repr(form))
            self.assertEqual(pickle.loads(pickle.dumps(record)), record)
            self.assertIn(form["kind"], records.RECORD_KINDS)

    def test_attributes_of_records(self):
        self.assertIs(Outcome(Result.STOPPED).result, Result.STOPPED)
        self.assertIs(type(Outcome("stopped").result), str)
        meta = {"tags": ["a"]}
        item = Item("k", "u", meta=meta, published_at=date(2024, 5, 1))
        meta["tags"].append(object())
        self.assertEqual([item.meta, item.published_at], [{"tags": ["a"]}, "2024-05-01T00:00:00+00:00"])
        self.assertEqual(copy.replace(item, path="p").meta, item.meta)

    def test_attributes_are_immutable(self):
        item = Item("k", "u", transport={"port": 21}, meta={"tags": ["a"]})
        for change in 'item.meta["x"] = 1', 'item.meta["tags"].append("b")', "item.transport.clear()":
            self.assertRaisesRegex(TypeError, "can't be changed", exec, change, {"item": item})
        self.assertEqual(json.dumps(item.meta), '{"tags": ["a"]}')
        own = copy.deepcopy(item.meta)
        own["tags"].append("b")
        self.assertEqual(copy.replace(item, meta=own | {"x": 1}).meta, {"tags": ["a", "b"], "x": 1})

    def test_errors_of_records(self):
        looped = []
        looped.append(looped)
        for build, words in [
            (lambda: Item("   ", ""), "item key must not be empty — it is the identity dedup runs on"),
            (lambda: Item("a1", " "), "item 'a1': url is required even when the plugin downloaded it itself"),
            (lambda: Item("a1", "u", "/tmp/x", ".."), "item 'a1': path must be relative, got '/tmp/x'"),
            (lambda: Item("a1", "u", None, "a/.."), "item 'a1': relative_path must not traverse upwards, got 'a/..'"),
            (lambda: Item("a1", "u", published_at=True), "item 'a1': published_at needs a date, not a boolean"),
            (lambda: Item(5, "u"), "Item() doesn't take 5 for 'key'"),
            (lambda: Item("a1", "u", "caf\udce9"), "item 'a1': path can't be sent: a text holds the lone surrogate"),
            (lambda: Item("a1", "u", source_ref=looped), "Item() doesn't take this for 'source_ref': a value holds it"),
            (lambda: Item("a1", "u", transport={"a": b""}), "item 'a1': transport can't be sent: Object of type bytes"),
            (lambda: Item("a1", "u", transport="x"), "item 'a1': transport must be a dict, or have a method"),
            (lambda: Group(" ", "n"), "group id must not be empty"),
            (lambda: Group("g", "n", "g"), "group 'g' cannot be its own parent"),
            (lambda: Group("g", "\ud800"), "group 'g': name can't be sent"),
            (lambda: Resolution("", "?"), "resolution key must not be empty — it names the item being ended"),
            (
                lambda: Resolution("k", "FAILED"),
                "unknown resolution result 'FAILED'; expected one of ['failed', 'filtered', 'cancelled']",
            ),
            (lambda: Resolution("k", "failed", ""), "resolution for 'k' is a failure and must name why (reason_key)"),
            (lambda: Outcome(None), "unknown outcome result None; expected one of ['completed', 'failed', 'stopped']"),
            (lambda: Outcome(Result.FAILED), "a failed outcome must name what went wrong (error_key)"),
            (lambda: Outcome("stopped", params={"a": "\ud800"}), "outcome: params can't be sent"),
        ]:
            self.assertEqual(refusal(build)[: len(words)], words)
        with self.assertRaises(RecordError) as caught:
            Item("k", "u", path="C:x")
        self.assertIsInstance(caught.exception.__cause__, RelativePathError)

    def test_date_formats(self):
        for value, stored in [
            (1700000000, "2023-11-14T22:13:20"),
            (0.9, "1970-01-01T00:00:00"),
            (1.9999996, "1970-01-01T00:00:02"),
            (1700000000.9999993, "2023-11-14T22:13:20"),
            (-0.5, "1969-12-31T23:59:59"),
            (" 20240501 ", "2024-05-01T00:00:00"),
            ("2024-05-01T01:30:00.999+02:00", "2024-04-30T23:30:00"),
            ("0050-06-01T12:00:00Z", "0050-06-01T12:00:00"),
            (datetime(2024, 5, 1, 12, tzinfo=timezone(timedelta(hours=5.5))), "2024-05-01T06:30:00"),
        ]:
            self.assertEqual(utc(value), stored + "+00:00")
        for bare in "2013-01-17 19:34:27", datetime(2013, 1, 17, 19, 34, 27):
            self.assertEqual(utc(bare, assume_utc=True), "2013-01-17T19:34:27+00:00")
            self.assertIn("carries no time zone, so the instant it names is unknown", refusal(lambda: utc(bare)))
        no_day = refusal(lambda: utc(" 20240230"))
        self.assertEqual(no_day, "published_at ' 20240230' looks like YYYYMMDD but is not a date")
        for unreadable in "yesterday", "", None, b"20240501":
            self.assertRegex(refusal(lambda: utc(unreadable)), "^published_at .* is not a date this can read$")
        for beyond in 1700000000000, 10**30, float("nan"), float("-inf"), "0001-01-01T00:00+01:00":
            self.assertIn("names no instant in the years 1 to 9999", refusal(lambda: utc(beyond)))


class Payloads(unittest.TestCase):
    def test_transport_to_dict(self):
        class Own(Transport):
            def to_transport(self):
                return {"port": 21}

        http = HttpTransport("", "a=b", {"Referer": "x", "X-One": "1", " x-one ": "2\t"})
        for payload, flat in [
            (Own(), {"port": 21}),
            (types.SimpleNamespace(to_transport=dict), {}),
            (HttpTransport(), {"headers": {}}),
            (http, {"headers": {"referer": "", "x-one": "2\t", "cookie": "a=b"}}),
        ]:
            item = Item("k", "u", transport=payload)
            self.assertIs(item.transport, payload)
            self.assertEqual(repr(item.to_record()["transport"]), repr(flat))

    def test_forbidden_headers(self):
        reserved = "accept-encoding, connection, content-length, host, if-range, keep-alive, range, te, "
        for fields, words in [
            (
                dict(headers={" RANGE": ""}),
                "header ' RANGE' is set by the handler and cannot be supplied by a plugin "
                f"(reserved: {reserved}transfer-encoding, upgrade)",
            ),
            (dict(headers={" ": ""}), "header name must be a non-empty string, got ' '"),
            (dict(headers={5: ""}), "header name must be a non-empty string, got 5"),
            (dict(headers={5: 5}), "header 5: value must be a string, got int"),
            (dict(cookies={}), "header 'cookies': value must be a string, got dict"),
            (dict(headers={"a: b": ""}), "header 'a: b': name must be made of letters, digits and !#$%&'*+-.^_`|~"),
            (dict(referer="x\r\nhost: y"), "header 'referer': value must not hold a line break or a NUL"),
            (dict(cookies="secret\0"), "header 'cookies': value must not hold a line break or a NUL"),
        ]:
            self.assertEqual(refusal(Item("k", "u", transport=HttpTransport(**fields)).to_record), words)

    def test_invalid_stored_transport(self):
        for malformed in None, "text", {}, {"headers": ["a"]}, HttpTransport("r"):
            self.assertEqual(headers_of(malformed), {})
        sound = {"Cookie": "1", 3: 2, "d": 2.0, "e": True}
        unsound = {"b": None, "f": [], "g": b"", "h": "a\nb", "i\r": "", "": ""}
        read = headers_of({"headers": unsound | sound, "more": b""})
        self.assertEqual(read, {"Cookie": "1", "3": "2", "d": "2.0", "e": "True"})


unittest.main()
