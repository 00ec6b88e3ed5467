#pragma once

#include <string>

#include "qv_core/ipc/session.hpp"
#include "tests/end_to_end/program.hpp"

/// Workers of the shipped program that run a few lines of Python in place of a plug-in.
class ScriptedWorkers {
 public:
  /// A script can use `os`, `sys`, `time`, the functions that make frames, its `connection`, and `greet()`, which sends
  /// the handshake. `raw(bytes)` writes any bytes to the pipe.
  static inline const std::string PRELUDE = R"(import os, sys, time
from qv_sdk import __version__
from qv_sdk.messages import *
from qv_sdk.worker import WorkerConnection
connection = WorkerConnection.from_env()
def greet(): connection.send(handshake(__version__, os.getpid()))
def raw(data): os.write(int(os.environ["QV_IPC_WRITE_FD"]), data)
)";

  qv_core::ipc::Command command(const std::string& script) {
    return qv_core::ipc::python_worker_command(folder_.write(std::to_string(++count_) + ".py", PRELUDE + script));
  }

  /// Starts a worker that runs the script after the handshake.
  qv_core::awaitable<qv_core::ipc::WorkerSession> open(const std::string& script,
                                                       qv_core::ipc::SessionOptions options = {}) {
    return open_session(command("greet()\n" + script), "run:7", std::move(options));
  }

 private:
  TemporaryFolder folder_;
  int count_ = 0;
};
