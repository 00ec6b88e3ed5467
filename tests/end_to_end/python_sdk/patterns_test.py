"""Addresses that stand for many."""

import unittest

from qv_sdk.patterns import PatternError, expand, first, size

HUGE = 10**24


class Patterns(unittest.TestCase):
    def test_expand_patterns(self):
        for source, addresses in [
            (" a[1-2]b{x , y} ", [" a1bx ", " a1by ", " a2bx ", " a2by "]),
            ("[08-100:46]", ["08", "54", "100"]),
            ("[9-010]", ["9", "10"]),
            ("[٠١-٢]", ["01", "02"]),
            ("[a-z:10][Z-a:7]", ["aZ", "aa", "kZ", "ka", "uZ", "ua"]),
            ("{a,b,a}[5-9:20]", ["a5", "b5", "a5"]),
            ("[[1-2]]", ["[1]", "[2]"]),
            ("[#2]-[#01]/[01-02]{x,y}", ["x-01/01x", "y-01/01y", "x-02/02x", "y-02/02y"]),
            (f"[1-1][#0][#2][#{'9' * 5000}]", [f"1[#0][#2][#{'9' * 5000}]"]),
            (f"[{HUGE}-{HUGE + 1}]", [str(HUGE), str(HUGE + 1)]),
        ]:
            self.assertEqual([expand(source), size(source), first(source)], [addresses, len(addresses), addresses[0]])

    def test_text_without_pattern(self):
        for source in "[1 - 10]", "[1-z]", "[-5-5]", "[aa-zz]", "[1-10:]", "p[1-10.jpg", "http://[::1]/[#1]", "plain":
            self.assertEqual(expand(source, limit=0), [source])
        for source in "{red}", "{a,,b}", "{ a,b}", '?data={"a":1,"b":2}':
            self.assertEqual(expand(source), [source])

    def test_invalid_patterns(self):
        self.assertEqual(len(expand("[1-1000][1-100]")), 100_000)
        self.assertEqual(first(f"[1-{HUGE}]"), "1")
        for source, words in [
            (" ", "the address is empty"),
            ("[9-1:00]", "the step in [9-1:00] would never advance"),
            ("[1-999999][a-Z][1-2:0]", "[a-Z] counts backwards"),
            ("[0-100000]", "this pattern stands for 100001 addresses, and the limit is 100000"),
            (f"[1-{HUGE}]{{a,b}}", f"this pattern stands for {2 * HUGE} addresses, and the limit is 100000"),
            (f"[1-{'9' * 4301}]", "this pattern needs a number of more than 4300 digits"),
            (f"[1-{'9' * 3000}]" * 2, "this pattern needs a number of more than 4300 digits"),
        ]:
            for operation in expand, size:
                with self.assertRaises(PatternError) as caught:
                    operation(source)
                self.assertEqual(str(caught.exception), words)
        self.assertRaisesRegex(ValueError, "for 1 addresses, and the limit is 0", size, "plain", limit=0)


unittest.main()
