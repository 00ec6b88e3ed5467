"""What a plug-in builds its answers with."""

import unittest

from qv_sdk import AskAbout, Phrase, Plugin, Probe, Searches, SearchOffer, Verdict, sift
from qv_sdk.tools import ToolError, Tools


class Answers(unittest.TestCase):
    def test_a_verdict_leaves_out_only_what_is_absent(self):
        probe = Probe("u", Verdict.NOT_MINE, "", 0, "t", 0, "k", {}, "p", 0.0, {"size": ["s"]}, {})
        self.assertIs(probe.verdict, Verdict.NOT_MINE)
        self.assertEqual(
            repr(probe.to_dict()),
            "{'url': 'u', 'verdict': 'not_mine', 'suggested_name': '', 'item_count': 0, 'content_type': 't', "
            "'size': 0, 'error_key': 'k', 'params': {}, 'preview_url': 'p', 'available_values': {'size': ['s']}, "
            "'weight': 0.0, 'catalog': {}}",
        )

    def test_what_cannot_travel_is_refused_where_the_answer_is_built(self):
        self.assertRaisesRegex(TypeError, "type set", Probe, "u", "mine", params={"a": set()})
        self.assertRaisesRegex(TypeError, r"^Searches\(\) doesn't take \[None\] for 'offers'$", Searches, [None])
        name = "caf\udce9"
        for answer, *fields in (Probe, "u", "mine", name), (Searches, [SearchOffer("i", name)]), (AskAbout, name):
            self.assertRaisesRegex(ValueError, "lone surrogate", answer, *fields)

    def test_a_tile_leaves_out_an_empty_entry_but_no_empty_label(self):
        self.assertEqual(SearchOffer("i", "h").to_dict(), {"id": "i", "home": "h", "label": ""})
        self.assertEqual(
            SearchOffer("i", "h", "l", Phrase("p"), "e").to_dict(),
            {"id": "i", "home": "h", "label": "l", "phrase": {"pattern": "p", "space": ""}, "catalog_entry": "e"},
        )

    def test_metadata_is_sifted_by_its_shape(self):
        shown = {"ISO": 1, "exposure_time_": 0, "fNumber": False, "iso": [" ", 1e16, True], "ǆ": "x" * 200}
        dropped = {"_id": 1, "ours": 1, "a": None, "b": "", "c": [], "d": {"k": 1}, "e": [None], "f": ["x" * 100] * 2}
        self.assertEqual(
            list(sift(shown | dropped, {"ours"}).items()),
            [("Iso", " , 1e+16, True"), ("Exposure time", "0"), ("Fnumber", "False"), ("ǅ", "x" * 200)],
        )

    def test_a_plugin_has_no_tools_of_itself(self):
        self.assertEqual(Plugin().tools(None), Tools())
        with self.assertRaisesRegex(ToolError, "^UNKNOWN_TOOL: this plugin has no tool named 'x'$") as caught:
            Plugin().call_tool(None, "x", {})
        self.assertEqual(caught.exception.hint, "See tools/list.")


unittest.main()
