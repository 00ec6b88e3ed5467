"""What a plug-in builds its answers with."""

import unittest

from qv_sdk import AskAbout, Phrase, Plugin, Probe, Searches, SearchOffer, Verdict, sift
from qv_sdk.tools import HINT_NAMES, Activity, Hints, Image, PointerError, ToolDeclaration, ToolError, ToolResult, Tools


class Answers(unittest.TestCase):
    def test_probe_to_dict(self):
        probe = Probe("u", Verdict.NOT_MINE, "", 0, "t", 0, "k", {}, "p", 0.0, {"size": ["s"]}, {})
        self.assertIs(probe.verdict, Verdict.NOT_MINE)
        self.assertEqual(
            repr(probe.to_dict()),
            "{'url': 'u', 'verdict': 'not_mine', 'suggested_name': '', 'item_count': 0, 'content_type': 't', "
            "'size': 0, 'error_key': 'k', 'params': {}, 'preview_url': 'p', 'available_values': {'size': ['s']}, "
            "'weight': 0.0, 'catalog': {}}",
        )

    def test_values_without_json_form(self):
        self.assertRaisesRegex(TypeError, "type set", Probe, "u", "mine", params={"a": set()})
        self.assertRaisesRegex(TypeError, r"^Searches\(\) doesn't take \[None\] for 'offers'$", Searches, [None])
        name = "caf\udce9"
        for answer, *fields in (Probe, "u", "mine", name), (Searches, [SearchOffer("i", name)]), (AskAbout, name):
            self.assertRaisesRegex(ValueError, "lone surrogate", answer, *fields)

    def test_search_offer_to_dict(self):
        self.assertEqual(SearchOffer("i", "h").to_dict(), {"id": "i", "home": "h", "label": ""})
        self.assertEqual(
            SearchOffer("i", "h", "l", Phrase("p"), "e").to_dict(),
            {"id": "i", "home": "h", "label": "l", "phrase": {"pattern": "p", "space": ""}, "catalog_entry": "e"},
        )

    def test_sift_metadata(self):
        shown = {"ISO": 1, "exposure_time_": 0, "fNumber": False, "iso": [" ", 1e16, True], "ǆ": "x" * 200}
        dropped = {"_id": 1, "ours": 1, "a": None, "b": "", "c": [], "d": {"k": 1}, "e": [None], "f": ["x" * 100] * 2}
        self.assertEqual(
            list(sift(shown | dropped, {"ours"}).items()),
            [("Iso", " , 1e+16, True"), ("Exposure time", "0"), ("Fnumber", "False"), ("ǅ", "x" * 200)],
        )

    def test_default_tools_of_plugin(self):
        self.assertEqual(Plugin().tools(None), Tools())
        with self.assertRaisesRegex(ToolError, "^UNKNOWN_TOOL: this plugin has no tool named 'x'$") as caught:
            Plugin().call_tool(None, "x", {})
        self.assertEqual(caught.exception.hint, "See tools/list.")

    def test_invalid_tool_declarations(self):
        schema = {"type": "object", "additionalProperties": False, "properties": {}}
        tool = ToolDeclaration("count", "d", schema, Hints(read_only=True), ("ui",))
        self.assertEqual((tool.audience, tool.requires, tool.timeout_s), (("ui",), (), 50.0))
        self.assertEqual([name for name in HINT_NAMES if getattr(tool.hints, name)], ["read_only"])
        for refused, words in [
            (lambda: Hints(1), "hint read_only must be true or false"),
            (lambda: ToolDeclaration("count", "d", schema, {}), "tool 'count': hints must be Hints"),
            (lambda: Tools([tool, "x"]), "tools must be ToolDeclaration, got str"),
            (lambda: Tools([tool, tool]), "tool 'count' is declared twice"),
            (lambda: Tools([tool], 5), "instructions must be a string"),
        ]:
            self.assertRaisesRegex(ValueError, f"^{words}$", refused)

    def test_tool_results(self):
        line = Activity("read", {"n": 1}, page="p")
        shown = {"key": "read", "params": {"n": 1}, "site": None, "off_site": False, "page": "p", "ask": None}
        result = ToolResult({"a": [{"b": "c"}]}, [Image("image/png", b"abcd")], line, ["/a/0/b", ""])
        self.assertEqual(
            list(result.to_dict().items()),
            [
                ("result", {"a": [{"b": "c"}]}),
                ("images", [{"mime": "image/png", "data": "YWJjZA=="}]),
                ("activity", shown),
                ("untrusted", ["/a/0/b", ""]),
            ],
        )
        self.assertEqual(ToolResult().to_dict(), {"result": {}})

        details = {"a": 1}
        refusal = ToolError("NO_PAGE", "m", "", details, activity=line, untrusted=["/a"])
        details["a"] = 2
        error = {"code": "NO_PAGE", "message": "m", "hint": "", "details": {"a": 1}, "untrusted": ["/a"]}
        self.assertEqual(list(refusal.to_answer().items()), [("error", error), ("activity", shown)])
        self.assertEqual((str(refusal), refusal.details, refusal.activity), ("NO_PAGE: m", {"a": 1}, line))
        self.assertEqual(ToolError("A", "m").to_answer(), {"error": {"code": "A", "message": "m"}})

    def test_invalid_tool_results(self):
        for refused, words in [
            (lambda: Image("text/plain", b"x"), "an image needs an image/. type, got 'text/plain'"),
            (lambda: Image("image/png", "x"), "an image needs its bytes"),
            (lambda: Activity(" "), "an activity line needs its key"),
            (lambda: Activity("k", ["x"]), "activity 'k': params must be a mapping"),
            (lambda: ToolResult(["x"]), "a tool's result must be a mapping: it travels as an object"),
            (lambda: ToolResult({"x": {1}}), "Object of type set is not JSON serializable"),
            (lambda: ToolError("no_page", "m"), "a refusal's code is UPPER_SNAKE, got 'no_page'"),
            (lambda: ToolError("A\n", "m"), r"a refusal's code is UPPER_SNAKE, got 'A\\n'"),
            (lambda: ToolError("A", " "), "refusal A: the message is required"),
            (lambda: ToolError("A", "m", untrusted=[""]), "refusal A: untrusted points into details, and there are none"),
        ]:
            self.assertRaisesRegex(ValueError, f"^{words}$", refused)
        self.assertRaisesRegex(PointerError, "^'/a/1': no index '1' here$", ToolResult, {"a": [0]}, untrusted=["/a/1"])


unittest.main()
