// Plug-ins in workers of the shipped program, as the core meets them. `python_sdk/` has the tests of the package that
// they import.

#include <gmock/gmock.h>

#include <set>

#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/version.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/end_to_end/test_plugins.hpp"
#include "tests/end_to_end/worker_fixture.hpp"
#include "tests/loopback_site.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using qv_sdk::Message;
using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;
using testing::HasSubstr;

const fs::path PLUGINS = fs::path(TESTS_DIR) / "plugins";

/// All that a worker said after a conversation, until its end: a line for each frame but the progress, then one for
/// each record. The records come last, since they are sent in batches, and it depends on the machine what overtakes
/// them.
struct Output {
  std::string text;
  // Stays -1 until the worker has ended. Afterwards it is the exit code, or the negated signal
  // number: a worker killed by signal 9 gives -9.
  int code = -1;
};

// Drops the addressing of a frame, so that expected texts hold only its content, such as
// "{'request_id': 'r-2', 'method': 'm', 'params': {}}". The frame is taken by value because the
// erasing changes it.
std::string line_of(Message frame) {
  for (const char* key : {"class", "from", "to"}) {
    frame.erase(key);
  }
  return qv_sdk::text::repr(std::move(frame)) + '\n';
}

// Frames of other classes that arrive first are dropped, so they are missing from the text of
// output_after(), too. At the end of the pipe, value() throws and the test fails instead of
// looping.
awaitable<Message> next(WorkerHarness& harness, const char* message_class) {
  while (true) {
    Message frame = (co_await harness.session().receive(TEST_TIMEOUT)).value();
    if (frame["class"] == message_class) {
      co_return frame;
    }
  }
}

awaitable<int> exit_code(WorkerHarness& harness) {
  ipc::ChildProcess& process = harness.session().worker().process;
  // The wait has a deadline. If the worker still runs then, poll() is empty and value() throws, so
  // a hanging worker fails the test.
  co_await process.wait(loop::after(TEST_TIMEOUT));
  co_return process.poll().value();
}

// Most tests write a plug-in as Python source, start it in a real worker and play the core. A
// `Conversation` is the core's part: it sends commands and may read some frames. output_after()
// then reads what is left until the worker ends, so frames that the conversation has read itself
// don't appear in the output.
class PluginWorker : public WorkerFixture {
 protected:
  using Conversation = std::function<awaitable<void>(WorkerHarness&)>;

  /// Returns what the worker says after `conversation`. It has to end by itself then.
  static awaitable<Output> output_after(TestPlugins::Plugin plugin, Conversation conversation) {
    WorkerHarness harness(std::move(plugin));
    Output output;
    // The captures are references into the frame of output_after(), which stays alive during the
    // co_await below. `plugin` and `conversation` are parameters by value for the same reason: a
    // coroutine lambda reads its captures from its closure, which has to outlive it.
    const auto whole_conversation = [&]() -> awaitable<void> {
      co_await conversation(harness);
      std::string records;
      // An empty result means that the worker has closed its side, which is the normal end of this
      // loop. The conversation therefore has to leave the worker in a state in which it ends by
      // itself.
      while (const auto frame = co_await harness.session().receive(TEST_TIMEOUT)) {
        for (const Json& record : qv_sdk::text::or_empty<JsonArray>((*frame)["records"])) {
          records += repr(record) + '\n';
        }
        // Frames with records were taken apart above, and frames with rows are the progress, whose
        // number depends on timing. Either would make the text differ from run to run.
        output.text += frame->contains("records") || frame->contains("rows") ? "" : line_of(*frame);
      }
      output.text += records;
      output.code = co_await exit_code(harness);
    };
    co_await harness.within(whole_conversation());
    co_return output;
  }

  awaitable<Output> output_of_run(TestPlugins::Plugin plugin) {
    return output_after(std::move(plugin), [this](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      co_return;
    });
  }

  // Tests rely on start_command() naming the same project directory at each call:
  // BackpressureOfSlowCore reads a file there that the plug-in has written during its run.
  TestPlugins plugins;
};

// An outcome is a record, so it stands behind the log lines in Output::text, even if it was sent
// before them.
std::string outcome(const std::string& result) { return "{'kind': 'outcome', 'result': '" + result + "'}\n"; }

// The line of a `log` frame. `params` is text that is already in the notation of repr():
// journal("status", "{'': 256}") expects a status with the number 256.
std::string journal(const std::string& key, const std::string& params = "{}") {
  return fmt::format("{{'key': '{}', 'params': {}, 'category': None, 'request_id': None}}\n", key, params);
}

/// Returns what a plug-in says that has failed after the records in `before`.
std::string crash(const std::string& error, const std::string& detail, const std::string& before = "") {
  // `detail` brings its own quotes, since repr() changes to double quotes for a text that holds an
  // apostrophe. The same parameters appear in the log line and in the outcome.
  const std::string params = fmt::format("{{'error': '{}', 'detail': {}}}", error, detail);
  // `before` follows the log line although the plug-in sent it earlier, because output_after()
  // puts records last. So `ctx.finish(); raise KeyError` gives the crash line, then the completed
  // outcome, then the failed one.
  return journal("plugin.crashed", params) + before +
         fmt::format("{{'kind': 'outcome', 'result': 'failed', 'error_key': 'plugin.crashed', 'params': {}}}\n",
                     params);
}

TEST_F(PluginWorker, RunFromHandshakeToExit) {
  // The source becomes the body of discover(). Starting with a newline, it brings its own
  // indentation of two spaces.
  const auto links = plugins.discovering(R"(
  ctx.emit(Group("all", "All links"))
  for position, source in enumerate(ctx.sources):
   ctx.emit(Item(key=source, url=source, parent="all", position=position)))");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(links, [&](WorkerHarness& harness) -> awaitable<void> {
      EXPECT_EQ(harness.session().handshake().sdk_version, qv_sdk::VERSION);
      EXPECT_EQ(harness.session().handshake().pid, harness.session().pid());
      // The "ä" has to survive the way into Python and back. The second start is sent to a worker
      // that ends after its first run, so its source must appear nowhere in the output.
      harness.start(plugins.start_command({"b", "ä"}));
      harness.start(plugins.start_command({"never read"}));
      co_return;
    });
    EXPECT_EQ(output.text,
              "{'kind': 'group', 'id': 'all', 'name': 'All links'}\n"
              "{'kind': 'item', 'key': 'b', 'url': 'b', 'parent': 'all', 'position': 0}\n"
              "{'kind': 'item', 'key': 'ä', 'url': 'ä', 'parent': 'all', 'position': 1}\n" +
                  outcome("completed"));
    EXPECT_EQ(output.code, 0);
    // An empty log shows that the unread second start doesn't cause a complaint either.
    EXPECT_EQ(logged.take(), "");
  });
}

TEST_F(PluginWorker, OutcomeOfDiscover) {
  // Shared by two cases: a coroutine and an async generator. Calling either one runs none of its
  // body, so the worker has to report it, or the run would look like an empty success.
  const char* const is_async =
      "'discover() is async, so none of it has run; make it a plain method that calls asyncio.run()'";
  // One way for discover() to end in each case, with all that the core should see of it. Each case
  // gets a worker of its own, since some of them kill theirs.
  const struct {
    // The body of discover(), on the line of its `def` unless it starts with a newline. "pass\n
    // async def discover" ends that method and defines it again, and Python keeps the later one.
    // The forking cases log the raw status of os.wait(), which has the exit code in its second
    // byte: sys.exit(3) gives 3 * 256 = 768, and the child that dies of the RuntimeError gives 1 *
    // 256 = 256.
    const char* discover;
    std::string text;
    // A failed run still ends with 0, as its outcome has told the core. 1 stands for an end that
    // no outcome explains, such as sys.exit(0) inside discover(), and for the board whose two rows
    // of 6,000,000 characters don't fit into one message, although the outcome is "completed".
    int code;
    // A part of what has to be in the log. An empty string is part of every text, so those cases
    // don't check the log.
    const char* printed;
  } cases[] = {
      {"raise ValueError('no page')", crash("ValueError", "'no page'"), 0, "worker.py\", line 3, in discover"},
      {"super().discover(ctx)", crash("NotImplementedError", "'a plugin must implement discover()'"), 0, ""},
      {"raise OSError('caf\\udce9')", crash("OSError", R"('caf\\udce9')"), 0, ""},
      {"raise Stopped", outcome("stopped"), 0, ""},
      {"ctx.finish(); raise Stopped", outcome("completed"), 0, ""},
      {"raise ExceptionGroup('a TaskGroup', [Stopped()])", outcome("stopped"), 0, ""},
      {"raise ExceptionGroup('2', [Stopped(), KeyError()])", crash("ExceptionGroup", "'2 (2 sub-exceptions)'"), 0, ""},
      {"ctx.finish('failed', error_key='gone', count=2)",
       "{'kind': 'outcome', 'result': 'failed', 'error_key': 'gone', 'params': {'count': 2}}\n", 0, ""},
      {"\n  try: ctx.finish('failed')\n  except RecordError: pass", "", 0, ""},
      {"yield Item('k', 'u')",
       crash("TypeError", "'discover() is a generator, so none of it has run; call ctx.emit() in place of yield'"), 0,
       ""},
      {"pass\n async def discover(self, ctx): pass", crash("TypeError", is_async), 0, ""},
      {"pass\n async def discover(self, ctx): yield", crash("TypeError", is_async), 0, ""},
      {"ctx.log('status', {'': os.wait()[1]}) if os.fork() else ctx.emit(Item('k', 'u'))",
       journal("status", "{'': 256}") + outcome("completed"), 0, "RuntimeError: a forked child can't reach the core"},
      {"ctx.log('status', {'': os.wait()[1]}) if os.fork() else sys.exit(3)",
       journal("status", "{'': 768}") + outcome("completed"), 0, ""},
      {"import multiprocessing; multiprocessing.get_context('spawn').Pool(1)",
       crash("ValueError", R"("a worker can't start processes by 'spawn'; use get_context('fork'), or threads")"), 0,
       ""},
      {"import multiprocessing; print(multiprocessing.Pool(1).map(abs, [-7]))", outcome("completed"), 0, "[7]"},
      {"print('last words'); os.kill(os.getpid(), 9)", "", -9, "worker[stdout] last words"},
      {"ctx.finish(); raise KeyError", crash("KeyError", "''", outcome("completed")), 0, ""},
      {"ctx.log('bye'); ctx.emit(Checkpoint()); sys.exit(0)",
       journal("bye") + "{'kind': 'checkpoint', 'resumable': True}\n", 1, "SystemExit: 0"},
      {"import threading; threading.Thread(target=time.sleep, args=[600]).start(); print(end='bye'); raise "
       "KeyboardInterrupt",
       "", 1, "worker[stdout] bye"},
      {"[ctx.board.set(Row(id, 'x' * 6_000_000, 0)) for id in 'ab']", outcome("completed"), 1, "message too large"},
  };
  run([&]() -> awaitable<void> {
    for (const auto& [discover, expected, code, printed] : cases) {
      const Output output = co_await output_of_run(plugins.discovering(discover));
      EXPECT_EQ(output.text, expected) << discover;
      EXPECT_EQ(output.code, code) << discover;
      // Taking the log in each round keeps the output of one case out of the check of the next.
      EXPECT_THAT(logged.take(), HasSubstr(printed));
    }
  });
}

TEST_F(PluginWorker, StopByCommandOrClosedPipe) {
  // discover() ends only when `stopping` becomes true, and searches() hangs in its call until the
  // core answers. So each case can place its stop at a known point.
  const auto busy = plugins.with_methods(R"(
 def searches(self, ctx):
  ctx.call("go on")
  return Searches()
 def discover(self, ctx):
  ctx.log("called")
  while not ctx.stopping: pass
)");
  const auto begin = [&](WorkerHarness& harness) -> awaitable<void> {
    harness.start(plugins.start_command());
    // Waiting for the log line proves that discover() has begun. It also consumes that line, so
    // the cases that use begin() expect the outcome alone.
    co_await next(harness, "log");
  };
  const std::pair<Conversation, std::string> cases[] = {
      {[&](WorkerHarness& harness) -> awaitable<void> {
         co_await begin(harness);
         harness.stop();
       },
       outcome("stopped")},
      {[&](WorkerHarness& harness) -> awaitable<void> {
         co_await begin(harness);
         // No stop command is sent here. The end of the command pipe has to count as one, or a
         // worker would outlive its core.
         harness.session().worker().writer.close();
       },
       outcome("stopped")},
      {[&](WorkerHarness& harness) -> awaitable<void> {
         co_await begin(harness);
         harness.session().send_control("viewers", {{"count", "many"}});  // which ends the reader
       },
       outcome("stopped")},
      {[&](WorkerHarness& harness) -> awaitable<void> {
         // A stop that comes before any run ends the worker, and the start behind it is not
         // carried out: no outcome, but exit code 0.
         harness.stop();
         harness.start(plugins.start_command());
         co_return;
       },
       ""},
      {[&](WorkerHarness& harness) -> awaitable<void> {
         // The stop follows the start at once. The run still happens, up to its first look at
         // `stopping`, so the "called" line is in the output.
         harness.start(plugins.start_command());
         harness.stop();
         co_return;
       },
       journal("called") + outcome("stopped")},
      {[&](WorkerHarness& harness) -> awaitable<void> {
         harness.session().send_control("searches");
         co_await next(harness, "rpc");
         harness.stop();  // stops that command, and not the run after it
         // Answers the call in which searches() waits, so that the command can end. The next `rpc`
         // frame is then the answer to the command itself, as discover() makes no calls.
         harness.session().send_control("rpc_result", {{"request_id", "r-1"}});
         co_await next(harness, "rpc");
         co_await begin(harness);
         co_await loop::sleep(100ms);
         // A stop left over from the earlier command would have ended the run within the 100 ms.
         EXPECT_EQ(harness.session().worker().process.poll(), std::nullopt);
         harness.stop();
       },
       outcome("stopped")},
  };
  run([&]() -> awaitable<void> {
    for (const auto& [conversation, expected] : cases) {
      const Output output = co_await output_after(busy, conversation);
      EXPECT_EQ(output.text, expected);
      EXPECT_EQ(output.code, 0);
    }
    // The log covers all the cases together, so this also shows that the other five print nothing.
    EXPECT_EQ(logged.take(), "worker[stderr] reader stopped: the count of viewers is no number: 'many'\n");
  });
}

TEST_F(PluginWorker, StopWhenNobodyReadsThePipe) {
  // The first loop ends only by a stop. The thousand lines after it go to a pipe without a reader
  // and must neither raise nor block, or "saved" would not be printed.
  const auto flooding = plugins.discovering(R"(
  while not ctx.stopping: ctx.log("again")
  for _ in range(1000): ctx.log("still")
  print("saved")
)");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(flooding, [&](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      co_await next(harness, "log");
      co_await loop::sleep(100ms);
      // Closes the core's reading end without any stop command, so it is the failed write that has
      // to set `stopping`. The pause before it lets the flood go on while nobody reads.
      harness.session().worker().reader.close();
    });
    EXPECT_EQ(output.code, 0);
    EXPECT_THAT(logged.take(), testing::AllOf(HasSubstr("nothing more reaches the core: cannot write to the pipe"),
                                              HasSubstr("worker[stdout] saved")));
  });
}

/// The plug-in waits while the core doesn't read, and nothing is lost.
TEST_F(PluginWorker, BackpressureOfSlowCore) {
  // The first log line has 24 * 10,000 = 240,000 bytes, and the loop on FIONREAD waits until some
  // of them are in the pipe, so the sending is already stuck when the items come. After each
  // emit() the plug-in writes the count to a file, which the test can read without touching the
  // pipe. PyDLL keeps the interpreter lock during pause(), so the last item has to get out while
  // no Python code can run.
  const auto crawler = plugins.discovering(R"(
  import ctypes, fcntl, termios
  ctx.log("more than the pipe holds" * 10_000)
  while fcntl.ioctl(int(os.environ["QV_IPC_WRITE_FD"]), termios.FIONREAD, bytes(4)) == bytes(4): pass
  count = os.open(ctx.project_dir / "count", os.O_WRONLY | os.O_CREAT)
  for number in range(10_000):
    ctx.emit(Item(str(number), "u"))
    os.pwrite(count, b"%d" % (number + 1), 0)
  ctx.call("wait until the core keeps up")
  ctx.emit(Item("last", "u", meta={"at": time.monotonic()}))
  ctypes.PyDLL(None).pause()
)");
  // The text is empty until the plug-in has created the file, so until() can ask from the start.
  const auto emitted = [file = plugins.start_command().project_dir / "count"] {
    return fs::exists(file) ? qv_sdk::read_file(file) : "";
  };
  run([&]() -> awaitable<void> {
    co_await output_after(crawler, [&](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      co_await until([&] { return emitted() == "6400"; });
      // The count is written after emit() returns, so a count that stands still at 6400 means that
      // the next emit() is blocked. The pause tells this apart from a count that is just passing
      // 6400.
      co_await loop::sleep(200ms);
      EXPECT_EQ(emitted(), "6400");

      // The inner loop raises `received`, and the 2 ms between frames keep the core slow. With at
      // most 100 records in a frame, the 10,000 items take at least 100 frames. Each key has to
      // equal the running number, so a lost, doubled or reordered item fails the test.
      for (int received = 0; received < 10'000; co_await loop::sleep(2ms)) {
        const auto records = (co_await next(harness, "state"))["records"].as<JsonArray>();
        EXPECT_LE(records.size(), 100);
        for (const Json& record : records) {
          EXPECT_EQ(to_text(record["key"]), std::to_string(received++));
        }
      }
      co_await next(harness, "rpc");
      // Releases the plug-in, which emits its last item only now, when nothing else is queued. The
      // check below thus measures how long a lone record waits to be sent.
      harness.session().send_control("rpc_result", {{"request_id", "r-1"}});
      const Json last = (co_await next(harness, "state"))["records"].as<JsonArray>().at(0);
      EXPECT_NEAR(qv_sdk::real_monotonic().count() - last["meta"]["at"].as<double>(), 1.0,
                  0.5);  // 0.5 seconds, or more on a busy machine
      // The plug-in is in pause() for good, and output_after() needs the worker to end.
      harness.session().worker().process.kill();
    });
  });
}

TEST_F(PluginWorker, ExitWaitsForSlowCore) {
  // Four lines of 240,000 bytes each: discover() can be done long before the core has read them,
  // so the worker has to hold its exit back until they are sent.
  const auto quick = plugins.discovering("[ctx.log('more than the pipe holds' * 10_000) for _ in range(4)]");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(quick, [&](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      for (int i = 0; i < 4; ++i) {
        // The pauses add up to 6 seconds. A worker that gave up on a slow reader in that time
        // would lose lines or the outcome.
        co_await loop::sleep(1500ms);
        co_await next(harness, "log");
      }
    });
    EXPECT_EQ(output.text, outcome("completed"));
  });
}

TEST_F(PluginWorker, InvalidValuesRaiseAtTheirLine) {
  // Three values that can't be sent: a type unknown to JSON, a text that isn't valid Unicode and
  // one above the size limit. The plug-in prints the innermost line of the traceback, which has to
  // be its own emit() and not a line of the package.
  const auto with_invalid_values = plugins.discovering(R"(
  import datetime, traceback
  for bad in datetime.date.today(), os.fsdecode(b"caf\xe9"), "x" * 11_000_000:
    try:
      ctx.emit(Item("bad", "u", meta={"value": bad}))
    except RecordError as error:
      print(traceback.extract_tb(error.__traceback__)[-1].line, error)
  ctx.emit_many(Item(key, "u", meta={"text": "x" * 4_000_000}) for key in "abc")
)");
  run([&]() -> awaitable<void> {
    WorkerHarness harness(with_invalid_values);
    const RunResult result = co_await run_to_end(harness, plugins.start_command());
    // The three items hold 4,000,000 characters each. Each fits into a message of 10,485,760
    // bytes, but all three, at 12,000,000, don't, so the worker has to split them over several.
    EXPECT_EQ(result.items.size(), 3);
    EXPECT_EQ(result.result(), "completed");
    // The traceback gives the line without its indentation, and print() puts a space between it
    // and the error, hence the space at the end.
    const std::string at = R"(worker[stdout] ctx.emit(Item("bad", "u", meta={"value": bad})) )";
    EXPECT_EQ(logged.take(),
              at + "Item() doesn't take this for 'meta': Object of type date is not JSON serializable\n" + at +
                  "item 'bad': meta can't be sent: a text holds the lone surrogate '\\udce9', which UTF-8 lacks\n" +
                  at + "item 'bad': meta can't be sent: message too large to send: 11000112 bytes (max 10485760)\n");
  });
}

TEST_F(PluginWorker, ProgressBoard) {
  // The pause of 1.1 seconds lets the first state of the board go out before the update replaces
  // it. The two rows also show two kinds of missing maximum: an infinite one arrives as None, and
  // a `max` of None is left out.
  const auto slow = plugins.discovering(R"(
  ctx.board.set(Row("pages", "pages", 1, max=float("inf")))
  time.sleep(1.1)
  ctx.board.update("pages", value=2, max=None)
  ctx.checkpoint(resumable=False)
)");
  run([&]() -> awaitable<void> {
    WorkerHarness harness(slow);
    RunResult result = co_await run_to_end(harness, plugins.start_command());
    std::erase(result.boards, JsonArray());  // on a busy machine, the first look may come before the first line
    EXPECT_EQ(repr(qv_sdk::text::array_of(result.boards)),
              "[[{'id': 'pages', 'label': 'pages', 'value': 1, 'unit': 'count', 'max': None}], "
              "[{'id': 'pages', 'label': 'pages', 'value': 2, 'unit': 'count'}]]");
    EXPECT_EQ(repr(result.checkpoints), "[{'kind': 'checkpoint', 'resumable': False}]");
  });
}

TEST_F(PluginWorker, LoggingOfSdkThreads) {
  // The filter tells the plug-in that the record has come, so it can wait for it without guessing
  // a time. `or True` is needed because set() returns None, and a filter that returns a false
  // value drops the record. The level ERROR on "qv_sdk.plugin" has to silence the reader's
  // warning.
  const auto watched = plugins.discovering(R"(
  import logging, threading
  logging.basicConfig(level=logging.DEBUG, stream=sys.stdout, format="%(levelname)s %(name)s %(message)s")
  logging.getLogger("qv_sdk.plugin").setLevel(logging.ERROR)
  received = threading.Event()
  logging.getLogger("qv_sdk.context").addFilter(lambda record: received.set() or True)
  ctx.call("send what the reader warns of")
  ctx.watch_waiting(lambda: 1 / 0)
  assert received.wait(60)
)");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(watched, [&](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      co_await next(harness, "rpc");
      // The empty message makes the reader warn. It goes before the result on the same pipe, so
      // the reader has dealt with it by the time the call returns.
      harness.session().worker().writer.send_message({});
      harness.session().send(qv_sdk::commands::RpcResult{"r-1"});
    });
    EXPECT_EQ(output.text, outcome("completed"));
    EXPECT_THAT(logged.take(),
                testing::AllOf(HasSubstr("DEBUG qv_sdk.context could not read what the transfer is waiting on\n"
                                         "worker[stdout] ZeroDivisionError"),
                               testing::Not(HasSubstr("ignoring"))));
  });
}

/// Another thread may hold one of our locks when the plug-in forks, and nobody unlocks it in the child.
TEST_F(PluginWorker, ForkWhileOtherThreadsLog) {
  // Two threads call ctx.frame() without pause, so that among 100 forks some are likely to hit a
  // held lock. Each child makes three calls and exits with the number of those that raised
  // RuntimeError. One that hangs is ended by its alarm after 10 seconds, which gives a negative
  // code and breaks the loop.
  const auto forking = plugins.discovering(R"(
  import logging, os, signal, threading
  logging.basicConfig(level=logging.CRITICAL)
  ctx.watch_waiting(lambda: 1 / 0)
  ended = threading.Event()
  def look():
    while not ended.is_set():
      ctx.frame()
  lookers = [threading.Thread(target=look) for _ in range(2)]
  for looker in lookers: looker.start()
  codes = set()
  for _ in range(100):
    if os.fork() == 0:
      signal.alarm(10)  # ends a child that hangs
      refused = 0
      for call in [lambda: ctx.stopping, ctx.transfers, ctx.board.snapshot]:
        try:
          call()
        except RuntimeError:
          refused += 1
      os._exit(refused)
    codes.add(os.waitstatus_to_exitcode(os.wait()[1]))
    if min(codes) < 0: break
  ended.set()
  for looker in lookers: looker.join()
  ctx.log("codes", {"": sorted(codes)})
)");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_of_run(forking);
    // The set holds a single code: in every child two of the three calls were refused and one
    // worked. A hanging child would add -14, for SIGALRM.
    EXPECT_THAT(output.text, HasSubstr(journal("codes", "{'': [2]}")));
  });
}

TEST_F(PluginWorker, RequestsFollowEmittedItems) {
  // Items are sent in batches, and requests are not. Each request here comes right after an item,
  // so a request that overtook the batch would reach the core before the item that it may name.
  const auto asking = plugins.discovering(R"(
  ctx.emit(Item("a", "u")); ctx.cancel_items(iter("a"))
  ctx.emit(Item("b", "u")); ctx.query_items(keys=("b",), limit=0)
  ctx.emit(Item("c", "u")); ctx.query_skip()
  described = ctx.describe("words")
  try:
    ctx.delete_items(["a"], reason_key="why")
  except RpcError as error:
    print(described, error, ctx.app_settings("me", ["k"]), ctx.remember_app_settings({"k": 1}), sep="|")
)");
  // The handler and the callback of collect() both append to this, so it shows the order in which
  // the core meets items and requests.
  std::string order;
  const ipc::RpcHandler handler = [&](std::string method, JsonObject params) -> awaitable<Json> {
    order += method + qv_sdk::text::repr(params) + ' ';
    if (method == "items.delete") {
      // The empty message gives the shortest RpcError, which the plug-in prints as "items.delete:
      // ".
      throw std::runtime_error("");
    }
    co_return method == "settings.put" ? Json(JsonArray{"k"}) : JsonObject{{"k", 2}};
  };
  run([&]() -> awaitable<void> {
    WorkerHarness harness(asking, {.rpc_handler = handler});
    const auto conversation = [&]() -> awaitable<void> {
      harness.start(plugins.start_command());
      co_await harness.collect(
          [&](const Json& record) { order += record["kind"] == "item" ? to_text(record["key"]) + ' ' : ""; });
    };
    co_await harness.within(conversation());
    EXPECT_EQ(order,
              "a items.cancel{'keys': ['a']} b items.query{'keys': ['b'], 'limit': 0} c items.skip{} "
              "project.describe{'description': 'words'} items.delete{'keys': ['a'], 'reason_key': 'why', 'params': {}} "
              "settings.get{'owner': 'plugin:me', 'keys': ['k']} settings.put{'values': {'k': 1}} ");
    EXPECT_EQ(logged.take(), "worker[stdout] True|items.delete: |{'k': 2}|['k']\n");
  });
}

TEST_F(PluginWorker, QuestionToPersonAndRelay) {
  // append() returns None, so the handler goes on to payload["click"], which raises KeyError for a
  // payload without it. `received` thus records each payload that reaches the handler, even if the
  // handler fails on it.
  const auto asking = plugins.discovering(R"(
  received = []
  ctx.on_relay(lambda payload: received.append(payload) or payload["click"])
  print(ctx.viewers, ctx.ask_person({"what": "code"}), received, ctx.call("m"))
)");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(asking, [&](WorkerHarness& harness) -> awaitable<void> {
      ipc::WorkerSession& session = harness.session();
      const auto relay = [&](Json payload) { session.send(qv_sdk::commands::Relay{std::move(payload)}); };
      session.send(qv_sdk::commands::Viewers{2});
      harness.start(plugins.start_command());
      EXPECT_EQ(repr((co_await next(harness, "relay"))["payload"]),
                "{'event': 'ask', 'ask_id': 'q-1', 'what': 'code'}");
      // None arrives in the handler as {}, which makes it raise. The payload after it still has to
      // get through.
      relay(nullptr);
      relay(JsonObject{{"click", 1}});
      // Neither this answer nor the next result may end the question: one has the id of no open
      // question, and the other has the right id but comes as the result of a call.
      relay(JsonObject{{"do", "answer"}, {"ask_id", "q-7"}});
      session.send_control("rpc_result", {{"request_id", "q-1"}, {"result", "from the wrong side"}});
      relay(JsonObject{{"do", "answer"}, {"ask_id", "q-1"}, {"code", 42}});

      std::set<std::string> next_two;  // in any order, since they travel in different lanes
      // Rows of the progress may come in between at any time and are skipped. The set is sorted,
      // so "{'payload'" stands before "{'request_id'" in the check, whichever came first.
      while (next_two.size() < 2) {
        if (const Message frame = (co_await session.receive(TEST_TIMEOUT)).value(); !frame.contains("rows")) {
          next_two.insert(line_of(frame));
        }
      }
      EXPECT_THAT(next_two, testing::ElementsAre("{'payload': {'event': 'asked', 'ask_id': 'q-1'}}\n",
                                                 "{'request_id': 'r-2', 'method': 'm', 'params': {}}\n"));
      // The reverse of the mix-up above: a person's answer with the id of a call must not end that
      // call.
      relay(JsonObject{{"do", "answer"}, {"ask_id", "r-2"}});
      session.send_control("rpc_result", {{"request_id", "r-2"}, {"result", "from the core"}});
    });
    EXPECT_EQ(output.text, outcome("completed"));
    EXPECT_THAT(logged.take(),
                testing::AllOf(HasSubstr("a relay handler raised: KeyError: 'click'"), HasSubstr("worker.py(5)"),
                               HasSubstr("] 2 {'do': 'answer', 'ask_id': 'q-1', 'code': 42} [{}, {'click': 1}] from "
                                         "the core\n")));
  });
}

TEST_F(PluginWorker, StopDuringQuestionToPerson) {
  const auto asking = plugins.discovering("ctx.log('asking'); ctx.ask_person({}, patience=600)");
  run([&]() -> awaitable<void> {
    const Output output = co_await output_after(asking, [&](WorkerHarness& harness) -> awaitable<void> {
      harness.start(plugins.start_command());
      co_await next(harness, "log");
      // Gives the plug-in time to get from its log line into the question, where the stop should
      // find it.
      co_await loop::sleep(50ms);
      harness.stop();
    });
    // The stop ends the question long before its 600 seconds of patience, and the core is still
    // told that the question is over.
    EXPECT_THAT(output.text, testing::AllOf(HasSubstr(outcome("stopped")), HasSubstr("'event': 'asked'")));
  });
}

/// A worker is silent, and is killed, only if it waits for something that may never end.
TEST_F(PluginWorker, SilenceTimeoutAndWaits) {
  // Each wait takes about 4.5 seconds, longer than the silence timeout of 3.9. It is excused where
  // its end is known: a transfer, an interval, a back-off or the patience of a question. In the
  // "silent" case, the plug-in's own code holds the only connection and might never give it back.
  // Its timer would do so after 4.5 seconds, which is too late.
  const std::pair<std::string, const char*> cases[] = {
      {"with Pump(ctx) as pump: pump.submit(file)", "completed"},
      {R"(with Pump(ctx, connections=1) as pump:
   pump.submit(file); time.sleep(0.5)
   with pump.gates.slot("host"): pass)",
       "completed"},
      {R"(with Pump(ctx) as pump:
   pump.gates.tighten("host", min_interval=4.5)
   for _ in range(2):
    with pump.gates.slot("host"): pass)",
       "completed"},
      {R"(with Pump(ctx) as pump:
   pump.gates.back_off("host", seconds=4.5)
   with pump.gates.slot("host"): pass)",
       "completed"},
      {R"(with Pump(ctx, connections=1) as pump:
   slot = pump.gates.slot("host")
   threading.Timer(4.5, slot.__exit__).start()
   with pump.gates.slot("host"): pass)",
       "silent"},
      {R"(try: ctx.ask_person({}, patience=4.5)
  except NoAnswer: pass)",
       "completed"},
  };
  const ipc::RpcHandler handler = [](std::string, JsonObject) -> awaitable<Json> { co_return JsonObject(); };
  const auto end_of = [&](TestPlugins::Plugin plugin) -> awaitable<std::string> {
    WorkerHarness harness(plugin, {.rpc_handler = handler, .silence_timeout = 3.9s});
    try {
      const RunResult result = co_await run_to_end(harness, plugins.start_command());
      co_return result.result().value_or("");
    } catch (const ipc::WorkerSilent&) {
      co_return "silent";
    }
  };
  // The texts are parameters by value, so each coroutine owns them: the address is a temporary
  // that is gone when the loop goes on.
  const auto check = [&](std::string url, std::string lines, std::string expected) -> awaitable<void> {
    // The body is indented by two spaces, so further lines of a case need two as well, or three
    // inside its `with`.
    const auto waiting = plugins.discovering(
        "\n  import threading, time; from qv_sdk.transfer import Pump, Wanted\n  file = Wanted('file', '" + url +
        "', 'name')\n  " + lines);
    EXPECT_EQ(co_await end_of(waiting), expected) << lines;
  };
  fs::create_directories(plugins.start_command().destination_root);
  run([&]() -> awaitable<void> {
    const LoopbackSite slow([](LoopbackSite::Visit& visit) {
      visit.wait(4500ms);
      visit.respond("200 OK", "", "x");
    });
    std::vector<awaitable<void>> runs;
    for (const auto& [lines, expected] : cases) {
      runs.push_back(check(slow.address(), lines, expected));
    }
    // The cases wait side by side, so the test takes about as long as the slowest and not as all
    // of them together.
    co_await loop::when_all(std::move(runs));
  });
}

TEST_F(PluginWorker, OnePumpAtATime) {
  // open_and() returns an error instead of raising it, so one print() shows all six attempts, made
  // from left to right. A second pump is refused while one is open, even from another thread. The
  // attempts after the ZeroDivisionError and after the invalid limit show that neither failure
  // leaves the run's place for a pump taken.
  const auto pumping = plugins.discovering(R"(
  from concurrent.futures import ThreadPoolExecutor
  from qv_sdk.transfer import Pump
  def open_and(work, connections=None):
   try:
    with Pump(ctx, connections=connections): return work()
   except Exception as error: return error
  with ThreadPoolExecutor() as threads:
   in_thread = lambda: threads.submit(open_and, lambda: "open").result()
   print(open_and(in_thread), open_and(lambda: 1 / 0), in_thread(), open_and(str, -1), open_and(in_thread), in_thread(),
         sep="|")
)");
  const std::string refusal =
      "this run has a pump already: submit these files to it, too. Its hooks can tell them apart by `known`";
  const ipc::RpcHandler handler = [](std::string, JsonObject) -> awaitable<Json> { co_return JsonObject(); };
  run([&]() -> awaitable<void> {
    WorkerHarness harness(pumping, {.rpc_handler = handler});
    EXPECT_EQ((co_await run_to_end(harness, plugins.start_command())).result(), "completed");
    EXPECT_EQ(logged.take(), "worker[stdout] " + refusal +
                                 "|division by zero|open|gate limit must be at least 1, got -1|" + refusal + "|open\n");
  });
}

TEST_F(PluginWorker, ContextFromStartFrame) {
  const auto printing_context = plugins.discovering(R"(
  os.chdir(ctx.project_dir)
  print(ctx.run_id, ctx.sources, ctx.settings, ctx.section_settings, ctx.transfer_settings, ctx.host_rules, ctx.resume,
        ctx.locale, repr(ctx.destination_root), repr(ctx.home_dir), ctx.catalog_dir, os.listdir(), sep="|")
)");
  const std::string project = plugins.start_command().project_dir;
  const JsonObject some{{"k", 1}};
  // The first case has values of the wrong type, which fall back to defaults: a list as `settings`
  // gives {}. The second has usable ones and some that are converted or dropped: the sources [1,
  // "a"] become ('1', 'a'), and "x" disappears from the hosts. The last lacks the destination,
  // without which no context can be made.
  const std::pair<JsonObject, const char*> cases[] = {
      {{{"destination_root", "/d"}, {"settings", JsonArray{1}}, {"hosts", some}, {"home_dir", 5}},
       "|()|{}|{}|{}|()|False|en|PosixPath('/d')|None|None|['plugins']\n"},
      {{{"destination_root", "/d"},
        {"run_id", 7},
        {"sources", JsonArray{1, "a"}},
        {"settings", some},
        {"section_settings", JsonObject{{"s", some}, {"t", 1}}},
        {"transfer", some},
        {"hosts", JsonArray{some, "x"}},
        {"resume", "yes"},
        {"locale", "de"},
        {"home_dir", "/h"},
        {"catalog_dir", ""}},
       "7|('1', 'a')|{'k': 1}|{'s': {'k': 1}}|{'k': 1}|({'k': 1},)|True|de|PosixPath('/d')|PosixPath('/h')|None|"},
      {{}, "KeyError: 'destination_root'"},
  };
  run([&]() -> awaitable<void> {
    // A copy of each pair, since the cases are const and the project directory is added below.
    for (auto [fields, printed] : cases) {
      // This has to come before set(), after which `fields` is not empty in any case.
      const bool is_whole = !fields.empty();
      fields.set("project_dir", project);
      const Output output = co_await output_after(printing_context, [&](WorkerHarness& harness) -> awaitable<void> {
        // Sent as a raw control frame, which can carry fields of the wrong type or lack some.
        harness.session().send_control("start", fields);
        co_return;
      });
      EXPECT_THAT(logged.take(), HasSubstr(printed));
      EXPECT_EQ(output.text, is_whole ? outcome("completed") : "");
      EXPECT_EQ(output.code, is_whole ? 0 : 1);
    }
  });
}

TEST_F(PluginWorker, ProbeFormSearchesAndPatterns) {
  run([&]() -> awaitable<void> {
    WorkerHarness harness(TestPlugins::load(PLUGINS / "photos"));
    const auto conversation = [&]() -> awaitable<void> {
      // A probe counts the addresses of a pattern and previews the first one. The second pattern
      // stands for more than the limit of 100,000 and is refused with a reason, while the first
      // one still gets its answer.
      EXPECT_EQ(repr(co_await harness.probe({"photo[1-50].jpg", "[1-10000000000]"})),
                "[{'url': 'photo[1-50].jpg', 'verdict': 'mine', 'item_count': 50, 'preview_url': 'photo1.jpg'}, "
                "{'url': '[1-10000000000]', 'verdict': 'not_mine', 'error_key': 'probe.bad_pattern', 'params': "
                "{'detail': 'this pattern stands for 10000000000 addresses, and the limit is 100000'}}]");

      const JsonObject form =
          co_await harness.ask_about("u", {{"photos", JsonObject{{"size", "small"}}}, {"x", 1}}, true);
      // The answer given for `size` comes back as the default of its field, so a form that is
      // asked for again keeps what was entered.
      const qv_sdk::SettingField size = qv_sdk::parse_sections(form["settings_schema"]).at(0).fields.at(0);
      EXPECT_EQ(size.default_value, "small");
      EXPECT_TRUE(size.required);
      EXPECT_EQ(form["i18n"]["en"]["size"], "Size");

      EXPECT_EQ(repr(co_await harness.searches()),
                "{'searches': [{'id': 'photos', 'home': 'https://www.photos.example/', 'label': 'photos', 'phrase': "
                "{'pattern': '/find/([^/]+)', 'space': '-'}}], 'i18n': {'en': {'photos': 'Photos', 'size': 'Size'}}}");
    };
    co_await harness.within(conversation());

    // "[08-10]" gives 08, 09 and 10 with the leading zero kept, "[2-1]" gives nothing and "plain"
    // gives itself: 3 + 0 + 1 = 4 items. An unusable source is noted in the journal and doesn't
    // fail the run.
    const RunResult result = co_await run_to_end(harness, plugins.start_command({"[08-10]", "[2-1]", "plain"}));
    EXPECT_EQ(result.items.size(), 4);
    EXPECT_EQ(repr(result.items.at(1)),
              "{'kind': 'item', 'key': '09', 'url': '09', 'transport': {'headers': {'referer': "
              "'https://www.photos.example/'}}}");
    EXPECT_EQ(repr(result.journal),
              "[{'key': 'pattern.expanded', 'params': {'source': '[08-10]', 'count': 3}, 'category': 'discovery'}, "
              "{'key': 'pattern.unusable', 'params': {'source': '[2-1]', 'detail': '[2-1] counts backwards'}, "
              "'category': 'discovery'}]");
    EXPECT_EQ(logged.take(), "");
  });
}

TEST_F(PluginWorker, AnswersOfMissingAndFailingMethods) {
  // The first plug-in has none of the optional methods, and all those of the second fail. Apart
  // from the verdict, the core has to get the same answers from both.
  const struct {
    const char* methods;
    // The text behind 'verdict': in an answer, which may bring more fields with it. It is inserted
    // once for each of the two addresses.
    const char* verdict;
    std::vector<const char*> printed;
  } cases[] = {
      {"pass", "'mine'", {}},
      {R"(
 def probe(self, ctx, urls):
  urls.clear()
  raise LookupError(ctx.home_dir.name)
 def ask_about(self, ctx, url, answers, *, wizard):
  good, unlabelled = SettingField("a", "string", label="a"), SettingField("b", "string")
  return AskAbout(url, [SettingSection("s", "s", fields=[good, unlabelled])])
 def searches(self, ctx):
  return type("Own", (), {"to_dict": lambda self: {"searches": "caf\udce9"}})()
)",
       "'unreachable', 'error_key': 'probe.failed', 'params': {'detail': 'own'}",
       {"line 5, in probe", "ManifestError: ask_about(u): ", "ValueError: a text holds the lone surrogate"}},
  };
  run([&]() -> awaitable<void> {
    for (const auto& [methods, verdict, printed] : cases) {
      WorkerHarness harness(plugins.with_methods(methods), {.home_dir = "/its/own"});
      const auto conversation = [&]() -> awaitable<void> {
        // Three frames that the reader can't use: an empty one, one that is no control frame and
        // one with an unknown action. It has to name each in the log and go on, or the questions
        // below would get no answer.
        harness.session().worker().writer.send_message({});
        harness.session().worker().writer.send_message(qv_sdk::messages::state({}));
        harness.session().send_control("settings_changed");
        // The same address twice gets two answers. The failing probe() also empties the list that
        // it was given, and still no answer is missing.
        EXPECT_EQ(repr(co_await harness.probe({"a", "a"})),
                  fmt::format("[{{'url': 'a', 'verdict': {0}}}, {{'url': 'a', 'verdict': {0}}}]", verdict));
        EXPECT_EQ(repr(co_await harness.ask_about("u")), "{'url': 'u', 'settings_schema': [], 'i18n': {}}");
        EXPECT_EQ(repr(co_await harness.searches()), "{'searches': [], 'i18n': {}}");
        // A worker that has only answered questions, and was never given a run, ends with 0 when
        // its command pipe closes.
        harness.session().worker().writer.close();
        EXPECT_EQ(co_await exit_code(harness), 0);
      };
      co_await harness.within(conversation());
      const std::string log = logged.take();
      EXPECT_THAT(log, testing::StartsWith("worker[stderr] ignoring an unreadable frame from the core\n"
                                           "worker[stderr] ignoring a non-control frame from the core\n"
                                           "worker[stderr] ignoring unknown control action 'settings_changed'\n"));
      for (const char* part : printed) {
        EXPECT_THAT(log, HasSubstr(part));
      }
    }
  });
}

TEST_F(PluginWorker, LogOfInvalidAnswers) {
  run([&]() -> awaitable<void> {
    // probe() answers for one address of three, and with a plain string in place of a Verdict.
    // discover() returns a value, though a run reports its result through the context.
    WorkerHarness harness(plugins.with_methods(R"(
 def probe(self, ctx, urls):
  return [Probe("a", "MINE")]
 def discover(self, ctx):
  return Result.FAILED)"));
    const auto conversation = [&]() -> awaitable<void> { co_await harness.probe({"a", "b", "c"}); };
    co_await harness.within(conversation());
    co_await run_to_end(harness, plugins.start_command());
  });
  // Taken once the worker has ended, so it holds the complaints from both the probe and the run.
  const std::string log = logged.take();
  for (const char* line : {"no answer for 2 of 3 addresses, such as b; they count as unreachable",
                           "probe() answered 'MINE', which is not a Verdict",
                           "discover() returned <Result.FAILED: 'failed'>, which is ignored"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
}

class PythonSdk : public testing::TestWithParam<std::string> {};

// Runs a Python test script inside the worker of the shipped program, so the package is tested
// with the interpreter that plug-ins get. The name "answers" stands for
// python_sdk/answers_test.py. On failure, the script's error output becomes the message.
TEST_P(PythonSdk, UnitTests) {
  const fs::path script = fs::path(TESTS_DIR) / "end_to_end/python_sdk" / (GetParam() + "_test.py");
  const ProcessResult process_result = ::run_program({PROGRAM, "--run-worker", script}, {"QV_TEST_CLOCK_SCALE=0.001"});
  EXPECT_EQ(process_result.code, 0) << process_result.err;
}

// A new script has to be added to this list, or it isn't run. The last argument names each test
// after its module instead of a number, and GoogleTest allows only letters, digits and underscores
// there.
INSTANTIATE_TEST_SUITE_P(Module, PythonSdk,
                         testing::Values("answers", "connection", "context", "package", "patterns", "records", "work"),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace qv_core::plugins
