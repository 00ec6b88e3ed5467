// The core's side of the pipe, with real workers of the shipped program at the other end.

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <array>
#include <boost/asio/ip/tcp.hpp>
#include <csignal>
#include <fstream>

#include "qv_core/ipc/start_slot.hpp"
#include "qv_core/logs.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/version.hpp"
#include "tests/end_to_end/scripted_workers.hpp"
#include "tests/end_to_end/worker_fixture.hpp"
#include "tests/refusal.hpp"

namespace qv_core::ipc {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using namespace std::chrono_literals;
using qv_sdk::MAX_MESSAGE_SIZE;
using qv_sdk::ProtocolError;
using qv_sdk::messages::HandshakeError;
using testing::HasSubstr;

/// Returns the next frame as Python shows it, without its sender.
awaitable<std::string> next(WorkerSession& session) {
  std::optional<qv_sdk::Message> message = co_await session.receive(TEST_TIMEOUT);
  // An ended stream gives no message, and the empty optional is then shown as "None", so tests
  // compare against that text to check for the end.
  if (message) {
    message->erase("from");
  }
  co_return text::repr(std::move(message));
}

/// Waits until the child has ended, and returns whether SIGKILL ended it.
bool was_killed(pid_t child) {
  // The status means something only if waitpid returned a pid, hence the order of the checks. The
  // call blocks, so a child that nobody kills has to end by itself for the test to fail instead of
  // hanging.
  int status = 0;
  return waitpid(child, &status, 0) > 0 && WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL;
}

// Gives each worker opened through options_with_lease() a lease of its own, so a test can tell
// from released_leases whether the session has run its on_close, and how often.
class Session : public WorkerFixture {
 protected:
  SessionOptions options_with_lease(Environment environment = {}) {
    const engines::Lease lease = make_lease(std::move(environment));
    // The closure holds its own copy of the lease, because the local one is gone when this method
    // returns while the session may close much later.
    return {.env_extra = lease.env(), .on_close = [lease] { lease.release(); }};
  }

  // This is no coroutine: the script file is written and the lease is made at the call, before
  // anyone awaits the result. EndsWorkerWithoutAwait depends on that.
  awaitable<WorkerSession> open(const std::string& script) { return workers.open(script, options_with_lease()); }

  ScriptedWorkers workers;
};

TEST_F(Session, SendReceiveAndClose) {
  run([&]() -> awaitable<void> {
    // The thousand unread frames come to about 1 MB, far more than a pipe usually holds. The
    // worker can reach its LookupError only if close() keeps emptying the pipe, otherwise it would
    // block in a write.
    WorkerSession session = co_await open(R"(
connection.send({"from": "core", "pid": 1})
connection.send(relay(connection.receive()))
print([frame["action"] for frame in connection.messages()], flush=True)
for _ in range(1000): connection.send({"nobody reads": "x" * 1000})
raise LookupError("on the way out")
)");
    EXPECT_EQ(session.handshake().sdk_version, qv_sdk::VERSION);
    EXPECT_EQ(session.handshake().pid, session.pid());
    // The worker claimed to be "core", but the session replaces the sender with the name it was
    // opened under, "run:7".
    EXPECT_EQ(text::repr(co_await session.receive(std::nullopt)), "{'from': 'run:7', 'pid': 1}");
    session.send_control("start", {{"é", 1.0}});
    // Only the outer sender is erased by next(). The relayed payload still shows the frame just as
    // send_control() built it, with its fixed keys before the extra ones.
    EXPECT_EQ(co_await next(session),
              "{'class': 'relay', 'to': 'core', 'payload': "
              "{'class': 'control', 'from': 'core', 'to': 'run:7', 'action': 'start', 'é': 1.0}}");
    EXPECT_EQ(released_leases, 0);

    // The uncaught exception makes Python exit with 1, and close() returns that code. The worker
    // left its loop over messages because close() sent it "stop", as the logged list shows.
    EXPECT_EQ(co_await session.close(TEST_TIMEOUT), 1);
    EXPECT_EQ(released_leases, 1);
    EXPECT_THAT(logged.take(), testing::AllOf(HasSubstr("worker[stdout] ['stop']\n"),
                                              HasSubstr("worker[stderr] LookupError: on the way out\n")));
    // A closed session stays usable in a defined way: receiving reports the end and sending
    // throws.
    EXPECT_EQ(co_await next(session), "None");
    EXPECT_THAT(refusal<std::system_error>([&] { session.send_control("more"); }), HasSubstr("Broken pipe"));
  });
}

TEST_F(Session, HandshakeErrors) {
  run([&]() -> awaitable<void> {
    // Each attempt gets a fresh lease and its own timeout, so one failed start can't influence the
    // next.
    const auto opening = [&](Command command, RealSeconds timeout = TEST_TIMEOUT) {
      SessionOptions options = options_with_lease();
      options.handshake_timeout = timeout;
      return open_session(std::move(command), "probe:1", std::move(options));
    };
    // The first two workers would sleep for an hour after their bad frame, so the core itself must
    // end them. The third exits by itself, and the error quotes its last stderr line that isn't
    // blank: the lines after "no such engine" are skipped.
    const std::pair<const char*, const char*> cases[] = {
        {"connection.send({'handshake': 2}); time.sleep(3600)", "protocol mismatch: worker speaks 2, core speaks 1"},
        {"connection.send(state([])); time.sleep(3600)", "first frame is not a handshake: ['class', 'records', 'to']"},
        {"print('a\\n' * 1000 + 'no such engine\\n \\n', file=sys.stderr); sys.exit(1)",
         "worker exited before saying anything: no such engine"},
    };
    for (const auto& [script, expected] : cases) {
      EXPECT_EQ(co_await failure_of<HandshakeError>(opening(workers.command(script))), expected);
      // The failure may reach the caller only after the worker has been ended and reaped.
      EXPECT_FALSE(has_children());
    }
    EXPECT_THAT(logged.take(), HasSubstr("worker[stderr] a\n"));
    EXPECT_EQ(co_await failure_of<HandshakeError>(opening(workers.command("time.sleep(3600)"), 0.05s)),
              "worker said nothing within 0.05s");
    // The first four bytes of a frame are its length, lowest byte first. The letters "text" are
    // 0x74 0x65 0x78 0x74, which read as 0x74786574 = 1954047348, so stray text on the pipe shows
    // up as an absurd size.
    EXPECT_EQ(co_await failure_of<ProtocolError>(opening(workers.command("raw(b'text'); time.sleep(3600)"))),
              "message too large: 1954047348 bytes (max 10485760)");
    // A program that can't be started is a system error, not a handshake error, as no worker
    // existed to break the protocol.
    EXPECT_EQ(co_await failure_of<std::system_error>(opening({"/no/such/program"})),
              "cannot start /no/such/program: No such file or directory");
  });
}

TEST_F(Session, MaxFrameSize) {
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await open(R"(
frame = connection.receive()
connection.send(frame)
try:
    connection.send({**frame, "action": "echo!"})
except Exception as error:
    connection.send({type(error).__name__: str(error)})
raw((10485761).to_bytes(4, "little"))
connection.receive()
)");
    // This must match byte for byte what send_control() writes for an empty "a", including spaces
    // and key order, since the size of the filling is derived from it.
    constexpr std::string_view EMPTY =
        R"({"class": "control", "from": "core", "to": "run:7", "action": "echo", "a": ""})";
    // With this filling an "echo" frame has exactly 10485760 bytes, the largest size allowed. The
    // action "echo!" is one character longer and gives 10485761, the smallest size refused, on
    // either side of the pipe.
    const std::string filling(MAX_MESSAGE_SIZE - EMPTY.size(), 'x');
    const std::string too_large = "message too large to send: 10485761 bytes (max 10485760)";

    // The refusal must come before anything is written, or the accepted frame after it would
    // arrive out of step.
    EXPECT_EQ(refusal<ProtocolError>([&] { session.send_control("echo!", {{"a", filling}}); }), too_large);
    session.send_control("echo", {{"a", filling}});
    // Compared inside EXPECT_TRUE because EXPECT_EQ would print both strings of 10 MB on a
    // mismatch.
    EXPECT_TRUE((co_await session.receive(TEST_TIMEOUT)).value()["a"] == filling);
    EXPECT_EQ(co_await next(session), "{'ProtocolError': '" + too_large + "'}");
    // The worker wrote just the four bytes of the length here. The core must refuse on those
    // alone, without waiting for a body.
    EXPECT_EQ(co_await failure_of<ProtocolError>(next(session)), "message too large: 10485761 bytes (max 10485760)");
    EXPECT_EQ(co_await session.close(TEST_TIMEOUT), 0);
  });
}

TEST_F(Session, FramesFromSeveralThreads) {
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await open(R"(
import threading
def talk(letter):
    for number in range(25): connection.send({"number": number, "text": letter * 200_000})
for letter in "abcd": threading.Thread(target=talk, args=letter).start()
)");
    std::map<char, int> seen;
    // The loop ends when the worker has exited after its last thread and the stream gives no more
    // messages.
    while (const auto message = co_await session.receive(TEST_TIMEOUT)) {
      const auto& letters = (*message)["text"].as<std::string>();
      // A frame of 200,000 letters is too long for one atomic pipe write, so threads writing
      // without a lock would mix their letters or break the lengths.
      EXPECT_TRUE(letters == std::string(200'000, letters.front()));
      // Order is promised per thread only. The counter of a letter starts at 0 and goes up after
      // each comparison, so the first "b" frame must carry 0 and the next 1, whatever came from
      // the others in between.
      EXPECT_TRUE((*message)["number"] == seen[letters.front()]++);
    }
    EXPECT_EQ(seen, (std::map<char, int>{{'a', 25}, {'b', 25}, {'c', 25}, {'d', 25}}));
    EXPECT_EQ(co_await session.close(), 0);
  });
}

TEST_F(Session, OrderAndLimitOfUnreadFrames) {
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await open(R"(
*numbers, last = [frame.get("number", frame["action"]) for frame in connection.messages()]
print(numbers == list(range(len(numbers))), len(numbers), last)
)");
    const std::string megabyte(1 << 20, 'x');
    // Nothing is awaited between these sends, so about 64 MB pile up in the core before the limit
    // is tested.
    for (int number = 0; number < 64; ++number) {
      session.send_control("go", {{"number", number}, {"filling", megabyte}});
    }
    // This frame has no number. Had it been sent in spite of the refusal, the worker would find
    // "go" among its numbers and print False.
    EXPECT_THAT(refusal<std::system_error>([&] { session.send_control("go"); }), HasSubstr("doesn't read its pipe"));
    // Once the worker has read enough, sending works again. The attempts that were refused leave
    // no trace, so number 64 arrives once: 0 to 64 make 65 numbers, and "stop" from close() comes
    // last.
    co_await until([&] {
      return refusal<std::system_error>([&] { session.send_control("go", {{"number", 64}}); }) == "(not refused)";
    });
    EXPECT_EQ(co_await session.close(TEST_TIMEOUT), 0);
    EXPECT_EQ(logged.take(), "worker[stdout] True 65 stop\n");
  });
}

TEST_F(Session, TruncatedAndInvalidFrames) {
  run([&]() -> awaitable<void> {
    // Three frames in one write: a valid length with a list, an empty object, and one that
    // announces 10 bytes but brings 3 before the worker kills itself.
    WorkerSession session = co_await open(R"(
raw(b"\2\0\0\0[]" b"\2\0\0\0{}" b"\x0a\0\0\0{  ")
os.kill(os.getpid(), 9)
)");
    // A frame with the wrong content costs only itself. Its length was right, so the next frame is
    // still found.
    EXPECT_EQ(co_await failure_of<ProtocolError>(next(session)), "frame must be a JSON object, got list");
    EXPECT_EQ(co_await next(session), "{}");
    // A frame cut off by the worker's death counts as the end of the stream, not as an error. The
    // loss is only logged, and once, although the end is asked for twice.
    EXPECT_EQ(co_await next(session), "None");
    EXPECT_EQ(co_await next(session), "None");
    EXPECT_EQ(logged.take(), fmt::format("the last frame of worker pid={} is lost: {}\n", session.pid(),
                                         "stream ended mid-frame: got 3 of 10 bytes"));
    EXPECT_EQ(co_await session.close(), -SIGKILL);
  });
}

TEST_F(Session, ExitWhileForkKeepsPipeOpen) {
  run([&]() -> awaitable<void> {
    // The forked child inherits the write end, so the pipe doesn't reach its end when the worker
    // exits. It closes 1 and 2 to leave the output pipes alone, and polls for no events, which
    // still reports that the reader has gone.
    WorkerSession session = co_await open(R"(
import select
if os.fork() == 0:
    os.closerange(1, 3)
    pipe = select.poll()
    pipe.register(int(os.environ["QV_IPC_WRITE_FD"]), 0)
    pipe.poll()  # until the core closes its end
    os._exit(0)
connection.send({"last": True})
)");
    EXPECT_EQ(co_await next(session), "{'last': True}");
    // The end must therefore come from the exit of the worker itself. Waiting for the end of the
    // pipe would wait for the child, which in turn waits for the core.
    EXPECT_EQ(co_await next(session), "None");
    EXPECT_EQ(co_await session.close(), 0);
  });
}

TEST_F(Session, ReceiveTimeoutKillsWorker) {
  run([&]() -> awaitable<void> {
    // The length is 0xffff = 65535 bytes, and one byte follows every 10 ms, so the frame would
    // take over ten minutes.
    WorkerSession session = co_await open(R"(
raw(b"\xff\xff\0\0")
while True: raw(b" "); time.sleep(0.01)
)");
    // The timeout covers the whole frame. If each arriving byte started it anew, this worker would
    // never count as silent.
    EXPECT_EQ(co_await failure_of<WorkerSilent>(session.receive(0.2s)),
              fmt::format("worker pid={} said nothing within 0.2s and was killed", session.pid()));
    // The worker is already reaped when the exception arrives, so its exit status is known without
    // waiting.
    EXPECT_EQ(session.worker().process.poll(), -SIGTERM);
    EXPECT_EQ(co_await next(session), "None");
    EXPECT_EQ(co_await session.close(), -SIGTERM);
  });
}

TEST_F(Session, KillsWorkerThatIgnoresSigterm) {
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await open(R"(
import signal
signal.signal(signal.SIGTERM, signal.SIG_IGN)
connection.send({})
time.sleep(3600)
)");
    // The worker sends this frame after it has set SIGTERM to be ignored. Without waiting for it,
    // the signal could come too early and end the worker the easy way.
    co_await next(session);
    const loop::Deadline kill_time = loop::now();
    co_await force_kill_process(session.worker().process, 0.1s);
    // SIGKILL may follow only after the grace time of 0.1 s has been used up.
    EXPECT_GE(loop::now() - kill_time, 100ms);
    EXPECT_EQ(co_await session.close(), -SIGKILL);
  });
}

TEST_F(Session, LoopRunsBetweenFrames) {
  run([&]() -> awaitable<void> {
    int iterations = 0;
    // The counter is a parameter, not a capture: the lambda is a temporary that is gone after this
    // statement, while its coroutine runs on and may touch only what is stored in its own frame.
    loop::Task counting = start([](int& count) -> awaitable<void> {
      for (;; ++count) {
        co_await loop::yield();
      }
    }(iterations));

    // All 100 frames, 600 bytes together, are written at once, so later ones are probably in the
    // core already when the first is returned.
    WorkerSession session = co_await open(R"(raw(b"\2\0\0\0{}" * 100))");
    co_await next(session);
    const int at_first_frame = iterations;
    for (int i = 0; i < 99; ++i) {
      co_await next(session);
    }
    // Each of the 99 further receives must let other tasks run at least once, even if its frame
    // needs no waiting. Otherwise a talkative worker could starve the loop.
    EXPECT_GE(iterations - at_first_frame, 99);
    co_await session.close();

    counting.cancel();
    // The task refers to the local counter, so it must have ended before this coroutine returns.
    co_await counting.wait();
  });
}

TEST_F(Session, LimitOfConcurrentStarts) {
  run([&]() -> awaitable<void> {
    const auto hang = [&]() -> awaitable<void> { co_await open_session(workers.command("time.sleep(3600)"), ""); };
    const loop::Deadline start_time = loop::now();
    loop::TaskGroup hanging(co_await boost::asio::this_coro::executor, "hanging");
    // These workers never send a handshake, and there are as many as there are slots, so the next
    // start finds none free.
    for (std::size_t i = 0; i < StartSlot::count(); ++i) {
      hanging.start(hang());
    }
    co_await until(has_children);

    WorkerSession session = co_await open("");
    // A start holds its slot for MAX_TIME at the longest. The session must wait that long, but not
    // until the hanging starts are over.
    EXPECT_GE(loop::now() - start_time, StartSlot::MAX_TIME);
    EXPECT_LT(loop::now() - start_time, 20s);
    co_await session.close();
    hanging.cancel();
    co_await hanging.wait();
  });
}

TEST_F(Session, CancellationCleansUpFirst) {
  run([&]() -> awaitable<void> {
    const auto opening = [&]() -> awaitable<void> {
      co_await open_session(workers.command("time.sleep(3600)"), "", options_with_lease());
    };
    const auto closing = [&](WorkerSession& session) -> awaitable<void> {
      co_await session.close(0.1s);
      // Reached only if close() returns normally, which would mean that it swallowed the
      // cancellation.
      ADD_FAILURE() << "the cancelling is lost";
    };
    const auto cancel_again_and_again = [&](awaitable<void> work) -> awaitable<void> {
      const int before = released_leases;
      loop::Task task = start(std::move(work));
      co_await loop::sleep(10ms);
      EXPECT_TRUE(has_children());
      // Cancels about once per millisecond until the task has ended, so that the cancellations
      // also hit the cleanup itself. It must still finish: no child left, and the lease released
      // exactly once.
      do {
        task.cancel();
      } while (!co_await task.wait(loop::now() + 1ms));
      EXPECT_FALSE(task.failure());
      EXPECT_FALSE(has_children());
      EXPECT_EQ(released_leases, before + 1);
    };
    co_await cancel_again_and_again(opening());
    WorkerSession session = co_await open("time.sleep(3600)");
    co_await cancel_again_and_again(closing(session));
  });
}

TEST_F(Session, EndsWorkerWithoutAwait) {
  run([&]() -> awaitable<void> {
    // A task that was cancelled before does the same: it calls, and fails to await.
    std::ignore = open("");
    EXPECT_EQ(released_leases, 1);
    // Here close() is called but not awaited, and the session dies with the statement. The worker
    // still gets its "stop" and the time to print it.
    std::ignore = (co_await open("print(connection.receive()['action'])")).close(TEST_TIMEOUT);
    co_await until([&] { return released_leases == 2; });
    EXPECT_EQ(logged.take(), "worker[stdout] stop\n");

    // The session is destroyed at once without close(), and the worker, which would sleep for an
    // hour, must be ended all the same.
    co_await open("time.sleep(3600)");
    co_await until([] { return !has_children(); });
    co_await loop::yield();
  });
}

TEST_F(Session, CallsOnCloseOnceAlthoughItFails) {
  run([&]() -> awaitable<void> {
    int calls = 0;
    const SessionOptions failing{.on_close = [&] { throw std::range_error(fmt::format("call {}", ++calls)); }};
    {
      WorkerSession session = co_await workers.open("", failing);
      EXPECT_EQ(co_await failure_of<std::range_error>(session.close(TEST_TIMEOUT)), "call 1");
      // The first close() passed on the exception but did finish its work, so the second returns
      // the exit code and doesn't call on_close again.
      EXPECT_EQ(co_await session.close(), 0);
    }
    // The caller gets the reason why the start failed. The exception of on_close would hide it and
    // goes to the log instead.
    EXPECT_EQ(co_await failure_of<HandshakeError>(open_session(workers.command(""), "", failing)),
              "worker exited before saying anything");
    EXPECT_THAT(logged.take(), HasSubstr("call 2"));
    // Two calls for two workers: neither the second close() nor the destructor of the session
    // added one.
    EXPECT_EQ(calls, 2);

    std::ignore = (co_await workers.open("", failing)).close(TEST_TIMEOUT);  // and no caller gets the exception
    co_await until([&] { return calls == 3; });
    co_await loop::yield();
    EXPECT_THAT(logged.take(), HasSubstr("call 3"));
  });
}

TEST_F(Session, EnvironmentAndDescriptorsOfWorker) {
  run([&]() -> awaitable<void> {
    // A socket of Asio's isn't closed on exec by itself.
    const boost::asio::ip::tcp::socket socket(co_await boost::asio::this_coro::executor, boost::asio::ip::tcp::v4());
    setenv("OF_THE_CORE", "a=b", 1);
    setenv("OF_BOTH", "core", 1);
    // Each entry tests a rule: the lease wins over the core's environment, PATH is put after the
    // shipped bin folder, and the encoding and the pipe's number can't be overridden.
    const Environment extra{
        {"OF_BOTH", "lease"}, {"PATH", "/a"}, {"PYTHONIOENCODING", "ascii"}, {"QV_IPC_READ_FD", "0"}};
    WorkerSession session = co_await workers.open(R"(
from qv_sdk.protocol import read_ipc_fds_from_env
ends = read_ipc_fds_from_env()
connection.send({"ends": ends})
connection.send({"inheritable": [os.get_inheritable(end) for end in ends], "input": sys.stdin.read()})
connection.send({"": [os.environ[name] for name in ("OF_THE_CORE", "OF_BOTH", "PYTHONIOENCODING", "PATH")]})
connection.receive()
)",
                                                  options_with_lease(extra));
    // The whole table of the worker is compared, so any descriptor leaked from the core, such as
    // the socket above, fails the test.
    std::map<int, std::string> expected{{0, "/dev/null"}, {1, "pipe"}, {2, "pipe"}};
    const text::Json first = co_await session.receive(TEST_TIMEOUT);
    for (const text::Json& end : first["ends"].as<text::JsonArray>()) {
      expected[static_cast<int>(end.as<std::int64_t>())] = "pipe";
    }
    EXPECT_EQ(co_await next(session), "{'inheritable': [False, False], 'input': ''}");
    EXPECT_EQ(co_await next(session),
              "{'': ['a=b', 'lease', 'utf-8', '" + (SHIPPED_FOLDER / "bin").string() + ":/a']}");
    // The worker waits in its last receive(), so it is still alive while its descriptors are
    // listed. Closing first would leave nothing to look at.
    EXPECT_EQ(descriptors_of(session.pid()), expected);
    co_await session.close();
  });
}

TEST_F(Session, PipesWithoutStandardInput) {
  run([&]() -> awaitable<void> {
    const qv_sdk::platform::Descriptor input = qv_sdk::platform::duplicate(STDIN_FILENO);
    // A new descriptor gets the lowest free number, so a pipe opened for the worker can now be
    // number 0, the very number that becomes the worker's standard input.
    close(STDIN_FILENO);
    WorkerSession session = co_await open("print(connection.receive()['action'])");
    EXPECT_EQ(co_await session.close(TEST_TIMEOUT), 0);
    EXPECT_EQ(logged.take(), "worker[stdout] stop\n");
    dup2(input.number(), STDIN_FILENO);
  });
}

TEST_F(Session, SignalDispositionsOfChild) {
  run([&]() -> awaitable<void> {
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    // A blocked signal stays blocked across fork and exec, so a child would inherit this unless
    // its start resets the mask.
    pthread_sigmask(SIG_BLOCK, &blocked, nullptr);
    // While SIGCHLD is ignored, the kernel reaps children by itself and their exit status is lost.
    std::signal(SIGCHLD, SIG_IGN);  // as the program that started the core may have left it

    for (const int number : {SIGPIPE, SIGTERM}) {  // no worker: Python ignores the first by itself
      ChildProcess shell(
          co_await boost::asio::this_coro::executor,
          {.command = {"/bin/sh", "-c", fmt::format("echo unheard; kill -{} $$", number)}, .environment = {}});
      co_await shell.wait(loop::after(TEST_TIMEOUT));
      // The shell signals itself. It dies of the signal, giving -13 or -15, only if the signal is
      // neither ignored nor blocked in the child.
      EXPECT_EQ(shell.poll(), -number);
    }
    pthread_sigmask(SIG_UNBLOCK, &blocked, nullptr);
  });
}

TEST_F(Session, DescriptorLimitOfChild) {
  rlimit limits{};
  getrlimit(RLIMIT_NOFILE, &limits);
  // Only the soft limit is lowered, as an ordinary process can't raise its hard limit again.
  limits.rlim_cur = 100;
  setrlimit(RLIMIT_NOFILE, &limits);
  platform::raise_descriptor_limit();
  ASSERT_EQ(platform::descriptor_limit(), limits.rlim_max);
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await open("import resource; print(*resource.getrlimit(resource.RLIMIT_NOFILE))");
    co_await session.close(TEST_TIMEOUT);
    // The core raised its own soft limit to the maximum, but the worker starts with the earlier
    // 100.
    EXPECT_EQ(logged.take(), fmt::format("worker[stdout] 100 {}\n", limits.rlim_max));
  });
}

TEST_F(Session, LimitOfLoggedLines) {
  const TemporaryFolder install;
  const fs::path log = logs::configure(install.path(), "INFO", /*console=*/false);
  const loop::Deadline start_time = loop::now();
  run([&]() -> awaitable<void> {
    WorkerSession session = co_await workers.open(R"(
for _ in range(100): print("line\n" * 10_000, end="", flush=True)
connection.send({"still": "here"})
)",
                                                  {.log_sink = worker_sink("7")});
    // The frame comes after a million printed lines, so it arrives only if the core keeps reading
    // the output even while it drops lines.
    EXPECT_EQ(co_await next(session), "{'still': 'here'}");
    co_await session.close(TEST_TIMEOUT);
  });
  const std::chrono::duration<double> taken = loop::now() - start_time;

  int passed = 0;
  int dropped = 0;
  std::ifstream lines(log);
  for (std::string line; std::getline(lines, line);) {
    // Cuts off what the log puts before the level. The view points into the current line and is
    // valid until the next one is read.
    std::string_view rest = std::string_view(line).substr(line.find("INFO"));
    if (text::consume_prefix(rest, "INFO qv_core.ipc.session [7] worker[drain] dropped ")) {
      dropped += std::stoi(std::string(rest));
    } else {
      EXPECT_EQ(rest, "INFO qv_core.ipc.session [7] worker[stdout] line");
      ++passed;
    }
  }
  EXPECT_GE(passed, 200);
  // A burst of 200 lines passes, then 100 per second. If the run took 3 s, at most 500 may pass.
  // The clock started before the worker did, which only widens the bound.
  EXPECT_LE(passed, 200 + 100 * taken.count());
  // Every line is either logged or counted as dropped: 100 prints of 10,000 lines.
  EXPECT_EQ(passed + dropped, 1'000'000);
}

TEST(EndedLoop, KillsWorkerOfAbandonedTask) {
  ScriptedWorkers workers;
  pid_t worker = 0;
  int closings = 0;
  const auto never_closes = [&]() -> awaitable<void> {
    WorkerSession session = co_await workers.open("time.sleep(20)", {.on_close = [&] { ++closings; }});
    // The worker never reads, so this megabyte can't fit into the pipe and a write is still
    // pending when the loop ends.
    session.send_control("unread", {{"filling", std::string(1 << 20, 'x')}});
    worker = static_cast<pid_t>(session.pid());
    co_await session.receive(std::nullopt);
  };
  loop::EventLoop events;
  const loop::Task task(events.executor(), "left behind", never_closes());
  // The loop stops as soon as the pid is known, with the task still waiting in receive(). The
  // session must be cleaned up although nobody closed it.
  events.run(until([&] { return worker != 0; }));
  EXPECT_EQ(closings, 1);
  EXPECT_TRUE(was_killed(worker));
}

/// A worker may end before the system ends its process group. Without a running loop, the core can't do so either.
TEST(KilledCore, EndsProcessesOfWorkers) {
  ScriptedWorkers workers;
  loop::EventLoop events;
  const std::string script = R"(
import subprocess
from qv_sdk import Plugin, serve
subprocess.Popen(["/bin/sh", "-c", "sleep 20; echo still there"])
print("started", flush=True)
serve(Plugin())
)";
  const auto worker = spawn_worker(events.executor(), workers.command(script), {});
  // Closes the core's end of the pipe, as the system does when the core dies. The plug-in's server
  // takes that as its end.
  worker->writer.close();
  std::string output;
  std::array<char, 64> room{};
  // The output ends only when every process holding the pipe is gone, including the shell and its
  // sleep. If they survived the worker, "still there" would follow after 20 s.
  for (std::string_view some; !(some = *qv_sdk::platform::read_some(worker->output.front().pipe, room)).empty();) {
    output += some;
  }
  EXPECT_EQ(output, "started\n");
  events.run(until([&] { return worker->process.poll().has_value(); }));
  EXPECT_EQ(worker->process.poll(), 0);
}

TEST(KilledCore, EndsWorkers) {
  ScriptedWorkers workers;
  ASSERT_EQ(prctl(PR_SET_CHILD_SUBREAPER, 1), 0);  // so that this test can reap the orphan
  // The child plays the core. SIGKILL lets no destructor or handler run, so its worker has to end
  // without any help from it.
  const pid_t core = fork();
  if (core == 0) {
    loop::EventLoop().run([](ScriptedWorkers& scripts) -> awaitable<void> {
      const WorkerSession session = co_await scripts.open("time.sleep(20)");
      raise(SIGKILL);
    }(workers));
    // Reached only if the loop returns or the kill fails. It keeps the child from running on into
    // the rest of the test program.
    _exit(1);
  }
  EXPECT_TRUE(was_killed(core));
  // The core is reaped first, so the one child left to wait for is its orphaned worker, now
  // adopted by this process.
  EXPECT_TRUE(was_killed(WAIT_ANY));
  prctl(PR_SET_CHILD_SUBREAPER, 0);
}

}  // namespace
}  // namespace qv_core::ipc
