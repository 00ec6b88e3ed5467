"""A worker's connection as its script sees it, with the test at the other end of both pipes."""

import collections
import datetime
import http
import json
import os
import sys
import threading
import time
import unittest
from unittest import mock

from qv_sdk.protocol import EndOfStream, ProtocolError
from qv_sdk.worker import WorkerConnection


def connected():
    there, back = os.pipe(), os.pipe()
    return [WorkerConnection(open(a[0], "rb"), open(b[1], "wb")) for a, b in ((there, back), (back, there))]


class Connection(unittest.TestCase):
    def test_message_round_trip(self):
        worker, core = connected()
        reordered = collections.OrderedDict(a=1, b=2)
        reordered.move_to_end("a")
        message = {
            "numbers": (1, 1.0, True, None, -(10**30), float("inf"), http.HTTPStatus.OK),
            "keys": {1: "a", 1.5: "b", None: "c", False: "d", "é\0": "\U0001f600"},
            "order": reordered,
        }
        worker.send(message)
        self.assertEqual(repr(core.receive()), repr(json.loads(json.dumps(message))))

    def test_message_without_json_form(self):
        worker, core = connected()
        endless = []
        endless.append(endless)
        for value, error, words in [
            (datetime.date.today(), TypeError, "Object of type date is not JSON serializable"),
            (b"bytes", TypeError, "Object of type bytes"),
            ({(1, 2): 3}, TypeError, "keys must be str, int, float, bool or None, not tuple"),
            ("caf\udce9", ValueError, "lone surrogate"),
            (endless, ValueError, "holds itself"),
        ]:
            self.assertRaisesRegex(error, words, worker.send, {"value": value})
        worker.send({})
        self.assertEqual(core.receive(), {})

    def test_end_of_stream(self):
        worker, core = connected()
        core.send({"n": 1})
        core.close()
        core.close()
        self.assertEqual(list(worker.messages()), [{"n": 1}])
        self.assertRaises(EndOfStream, worker.receive)
        self.assertRaises(BrokenPipeError, worker.send, {})
        self.assertRaises(ValueError, core.send, {})
        self.assertRaises(ValueError, core.receive)

    def test_first_error_ends_the_loop(self):
        reading, writing = os.pipe()
        os.write(writing, b"\1\0\0\0003" b"\2\0\0\0{}" b"\2\0\0\0{")
        os.close(writing)
        worker = WorkerConnection(open(reading, "rb"), open(os.devnull, "wb"))
        messages = worker.messages()
        self.assertRaisesRegex(ProtocolError, "got int", next, messages)
        self.assertEqual(list(messages), [])
        self.assertEqual(worker.receive(), {})
        self.assertRaisesRegex(ProtocolError, "got 1 of 2 bytes", worker.receive)

    def test_process_without_connection(self):
        for environment, error, words in [
            ({}, KeyError, "QV_IPC_READ_FD"),
            ({"QV_IPC_READ_FD": "0"}, KeyError, "QV_IPC_WRITE_FD"),
            ({"QV_IPC_READ_FD": "three", "QV_IPC_WRITE_FD": "4"}, ValueError, "'three'"),
            ({"QV_IPC_READ_FD": "998", "QV_IPC_WRITE_FD": "999"}, OSError, "Bad file descriptor"),
        ]:
            with mock.patch.dict(os.environ, environment):
                self.assertRaisesRegex(error, words, WorkerConnection.from_env)

    def test_thread_during_interpreter_shutdown(self):
        worker, core = connected()

        class SendsAtTheVeryEnd:
            def __del__(self, send=core.send, sleep=time.sleep):
                send({})
                sleep(0.1)

        threading.Thread(target=worker.receive, daemon=True).start()
        sys.last_value = SendsAtTheVeryEnd()  # harm would show in the exit code of this script


unittest.main()
