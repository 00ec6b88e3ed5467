"""A run's context and its board, with the test in the core's place. The clock runs a thousand times faster."""

import os
import threading
import time
import unittest

from qv_sdk import BoardError, Item, NoAnswer, Plugin, RecordError, Row, RpcError, RunContext, messages, serve
from qv_sdk.channel import OutboundBuffer
from qv_sdk.worker import WorkerConnection


class Context(unittest.TestCase):
    def setUp(self):
        self.buffer = OutboundBuffer()
        folders = dict.fromkeys(["project_dir", "state_dir", "destination_root"])
        self.ctx = RunContext(buffer=self.buffer, run_id="7", sources=(), settings={}, rpc_timeout=0.1, **folders)

    def test_order_and_errors_of_board_rows(self):
        board = self.ctx.board
        for name in "p10", "p2", "p3":
            board.set(Row(name, "page", 0, params={}))
        board.set(Row("p10", "page", 1, "bytes", 0, {"n": float("nan")}))
        board.remove("p2")
        board.remove("p2")
        board.set(Row("p2", "page", 2, max=5))
        board.update("p2", id="other", value=float("inf"), label="last")
        for refused, words in [
            (lambda: Row(" ", "", 0), "row id must not be empty — it is what keeps the row still between ticks"),
            (lambda: board.update("p3", value=9, label=" "), "row 'p3': label must be an i18n key, not empty"),
            (
                lambda: board.update("p3", unit="items"),
                "row 'p3': unit must be one of ['bytes', 'count', 'percent', 'seconds'], got 'items'",
            ),
            (lambda: board.update("p4"), "no row 'p4' to update"),
            (lambda: board.update("p3", value=b""), "row 'p3' can't be sent: Object of type bytes"),
            (lambda: Row("p", "l", 0, params={"name": "caf\udce9"}), "row 'p' can't be sent: a text holds the lone"),
        ]:
            with self.assertRaises(BoardError) as caught:
                refused()
            self.assertEqual(str(caught.exception)[: len(words)], words)
        self.assertEqual(
            board.snapshot(),
            [
                {"id": "p10", "label": "page", "value": 1, "unit": "bytes", "max": 0, "params": {"n": None}},
                {"id": "p3", "label": "page", "value": 0, "unit": "count"},
                {"id": "p2", "label": "last", "value": None, "unit": "count", "max": 5},
            ],
        )
        board.clear()
        self.assertEqual(len(board), 0)

    def test_progress_frames(self):
        ctx = self.ctx
        bare = {"class": "progress", "to": "core", "rows": []}
        for source in None, list, lambda: 1 / 0, lambda: None, lambda: [b""], lambda: ["\ud800"]:
            ctx.watch_waiting(source)
            self.assertEqual(ctx.frame(), bare)
        ctx.watch_waiting(exit)
        self.assertRaises(SystemExit, ctx.tick)

        ctx.watch_waiting(lambda: [{"seconds": float("inf"), "asked": len(ctx.transfers())}])
        ctx.still_finding("yes")
        for key, downloaded, total in ("gone", 0, 0), ("a", 10, 50), ("b", 5.9, 100.0), ("a", 20, None):
            ctx.transfer(key, downloaded=downloaded, total=total)
        ctx.transfer_done("gone")
        ctx.tick()
        transfers = [{"key": "a", "downloaded": 20}, {"key": "b", "downloaded": 5, "total": 100}]
        waiting = [{"seconds": None, "asked": 2}]
        self.assertEqual(self.buffer.take(), [dict(bare, transfers=transfers, waiting=waiting, finding=True)])

    def test_values_without_json_form(self):
        ctx = self.ctx
        for error, value in (TypeError, b""), (ValueError, "caf\udce9"), (ValueError, "x" * 11_000_000):
            self.assertRaises(error, ctx.log, "k", {"v": value})
            self.assertRaises(error, ctx.call, "m", {"v": value})
            self.assertRaises(error, ctx.relay, {"v": value})
            payload = type("Payload", (), {"to_transport": lambda self: {"v": value}})
            self.assertRaises(RecordError, ctx.emit, Item("k", "u", transport=payload()))
        self.assertRaises(ValueError, ctx.transfer, "caf\udce9", downloaded=1)
        self.assertRaises(RecordError, ctx.finish, "failed")
        self.assertTrue(ctx.finished)
        self.buffer.close()
        self.assertEqual(self.buffer.take(), [])

    def test_errors_for_wrong_arguments(self):
        ctx = self.ctx
        for call, words in [
            (
                lambda: ctx.log("k", "text"),
                "RunContext.log() takes (key: str, params: dict, category: Optional[str]), "
                "but was given (str, str, None)",
            ),
            (lambda: ctx.relay([]), "RunContext.relay() takes (payload: dict), but was given (list)"),
            (lambda: ctx.emit("url"), "RunContext.emit() takes an Item, a Group or a Resolution, not str"),
            (lambda: ctx.board.remove(id=5), "Board.remove() takes (row_id: str), but was given (id=int)"),
            (lambda: messages.run_address(), "run_address() takes (run_id: str), but was given ()"),
        ]:
            with self.assertRaises(TypeError) as caught:
                call()
            self.assertEqual(str(caught.exception), words)

    def test_forked_child_cannot_send(self):
        ctx = self.ctx
        if (child := os.fork()) == 0:
            try:
                for call in ctx.checkpoint, ctx.query_skip, ctx.tick, lambda: ctx.transfer("k", downloaded=1):
                    self.assertRaisesRegex(RuntimeError, "^a forked child can't reach the core", call)
                os._exit(0)
            finally:
                os._exit(1)
        self.assertEqual(os.waitpid(child, 0)[1], 0)

    def test_request_timeout_is_real_time(self):
        began = time.monotonic()
        self.assertRaisesRegex(RpcError, r"^the core did not answer items.skip within 0.1s$", self.ctx.query_skip)
        self.assertGreaterEqual(time.monotonic() - began, 0.1)

    def test_question_without_viewers_is_closed(self):
        with self.assertRaisesRegex(NoAnswer, "^nothing is watching run 7; nobody to ask$") as caught:
            self.ctx.ask_person({}, patience=100)
        self.assertEqual(caught.exception.reason, "nobody")
        self.assertEqual([frame["payload"] for frame in self.buffer.take()], [{"event": "asked", "ask_id": "q-1"}])

    def test_full_queue_blocks_only_its_thread(self):
        crawler = threading.Thread(target=self.ctx.emit_many, args=[[Item("k", "u")] * 20_000])
        crawler.start()
        received = 0
        while received < 20_000:
            time.sleep(0.05)
            received += sum(len(frame["records"]) for frame in self.buffer.take())
        crawler.join()

    def test_relay_handler_is_restored(self):
        self.assertEqual([self.ctx.on_relay(handler) for handler in (print, len, None)], [None, print, len])


class Embedded(unittest.TestCase):
    """`serve` returns to a caller who has a connection of their own."""

    def setUp(self):
        (from_core, self.to_worker), (from_worker, to_core) = os.pipe(), os.pipe()
        self.worker = WorkerConnection(open(from_core, "rb"), open(to_core, "wb"))
        self.core = WorkerConnection(open(from_worker, "rb"), open(self.to_worker, "wb", closefd=False))
        for step in self.worker.close, self.core.close, lambda: os.close(self.to_worker):
            self.addCleanup(step)

    def answers_of(self, plugin):
        self.assertEqual(serve(plugin, connection=self.worker), 0)
        self.worker.send({"the end": True})
        return list(iter(self.core.receive, {"the end": True}))[1:]

    def test_invalid_frame_ends_serve(self):
        self.core.send(messages.control("searches", "probe:7", request_id="before"))
        os.write(self.to_worker, b"\1\0\0\0?")
        self.core.send(messages.control("searches", "probe:7", request_id="after"))
        self.assertEqual([frame["request_id"] for frame in self.answers_of(Plugin())], ["before"])

    def test_question_is_repeated_until_timeout(self):
        class Asking(Plugin):
            def discover(self, ctx):
                try:
                    ctx.ask_person({"event": "mine"}, ceiling=10.0)
                except NoAnswer as error:
                    self.answer = error.reason, str(error)

        self.core.send(messages.control("viewers", "run:7", count=1))
        self.core.send(messages.control("start", "run:7", project_dir=".", state_dir=".", destination_root="."))
        plugin = Asking()
        events = [frame["payload"]["event"] for frame in self.answers_of(plugin) if "payload" in frame]
        self.assertEqual(events, ["mine"] * 4 + ["asked"])
        self.assertEqual(plugin.answer, ("timeout", "nobody answered within 10s"))


unittest.main()
