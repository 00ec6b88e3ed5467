"""Work orders, what comes of them, and the errors of a transfer."""

import copy
import unittest
from pathlib import Path

from qv_sdk.work import AttemptOutcome, Completed, Filtered, PermanentError, Redirected, TransferError, TransientError
from qv_sdk.work import WorkOrder, failure_from_wire, failure_to_wire, in_short, outcome_from_wire, outcome_to_wire


class Work(unittest.TestCase):
    def test_work_order_round_trip(self):
        order = WorkOrder("k", "u", Path("/d"), "r")
        form = dict(key="k", url="u", destination_root="/d", relative_path="r")
        self.assertEqual(repr(order.to_wire()), repr(dict(form, transport={}, known={}, part_path=None, resume=None)))
        read = WorkOrder.from_wire(dict(form, transport=None, resume=[1], part_path=5))
        self.assertEqual(read, copy.replace(order, part_path="5"))
        full = WorkOrder("k", "u", Path("/caf\udce9"), "r", {"a": 1}, {"b": 2}, "p", {})
        self.assertEqual(WorkOrder.from_wire(full.to_wire()), full)
        self.assertRaisesRegex(KeyError, "'url'", WorkOrder.from_wire, {"key": "k"})

    def test_outcome_round_trip(self):
        completed = dict(outcome="completed", key="k", path="/f", size=12, resumed=True, resume=None, recognised=False)
        for outcome, form in [
            (Completed("k", Path("/f"), 12, True), completed),
            (Filtered("k"), dict(outcome="filtered", key="k", reason=None)),
            (Redirected("k", "u", True), dict(outcome="redirected", key="k", url="u", drop_cookies=True)),
        ]:
            self.assertIsInstance(outcome, AttemptOutcome)
            self.assertEqual(repr(outcome_to_wire(outcome)), repr(form))
            self.assertEqual(outcome_from_wire(form), outcome)
        self.assertEqual(outcome_from_wire(dict(completed, size=12.9, resumed="no")), outcome_from_wire(completed))
        self.assertRaises(ValueError, outcome_from_wire, dict(completed, size=None))
        self.assertRaisesRegex(ValueError, "^unknown outcome tag: None$", outcome_from_wire, {})

    def test_transfer_errors(self):
        error = TransientError("down", retry_after=3, headers={"X-A": 1, "x-a": 7}, key="k", detail="timed out")
        self.assertEqual([str(error), str(TransferError("down"))], ["down(key='k', detail='timed out')", "down"])
        self.assertEqual([error.retry_after, error.headers], [3, {"x-a": "7"}])
        self.assertEqual(vars(copy.copy(error)), vars(error))
        errors = error, PermanentError("down", detail=404, cause=object()), OSError("refused"), TimeoutError()
        self.assertEqual(list(map(in_short, errors)), ["timed out", "down", "refused", "TimeoutError"])

    def test_failure_round_trip(self):
        for error, form, kind in [
            (TransientError("k", retry_after=2.5, n=1), ["k", {"n": 1}, True, 2.5], TransientError),
            (PermanentError("k", retry_after=5), ["k", {"retry_after": 5}, False, None], PermanentError),
            (TransferError("k"), ["k", {}, False, None], PermanentError),
        ]:
            written = failure_to_wire(error)
            self.assertEqual(list(written.items()), list(zip(["key", "params", "transient", "retry_after"], form)))
            self.assertIs(type(failure_from_wire(written)), kind)
            self.assertEqual(failure_to_wire(failure_from_wire(written)), written)
        read = failure_from_wire({"key": "", "transient": 1, "retry_after": "2.5"})
        self.assertEqual(vars(read), {"key": "download.failed", "params": {}, "retry_after": 2.5, "headers": {}})
        self.assertRaises(ValueError, failure_from_wire, {"transient": True, "retry_after": "soon"})


unittest.main()
