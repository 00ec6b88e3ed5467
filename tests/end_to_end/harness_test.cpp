// The harness, with workers that send what the SDK never would. `plugin_worker_test.cpp` drives real plug-ins through
// it.

#include <gmock/gmock.h>

#include "tests/end_to_end/scripted_workers.hpp"
#include "tests/end_to_end/test_plugins.hpp"
#include "tests/end_to_end/worker_fixture.hpp"

namespace qv_core::plugins {
namespace {

using namespace std::chrono_literals;
using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;
using testing::ElementsAre;
using testing::MatchesRegex;

// Gives plain strings, which the matchers for elements and regular expressions can compare.
std::vector<std::string> texts_in(const JsonArray& values) {
  std::vector<std::string> texts;
  std::ranges::transform(values, std::back_inserter(texts), qv_sdk::text::to_text);
  return texts;
}

// Lets a test write its worker as a few lines of Python and watch it from the other side.
// scripted() makes a plug-in of these lines and a WorkerHarness for it; run() drives the coroutine
// that asks questions or collects a run. The workers often send back the frames they have
// received, as texts, so that the test can check both directions.
class Harness : public WorkerFixture {
 protected:
  /// The script runs after the handshake. `next_frame()` returns the next frame without its envelope, as a text.
  WorkerHarness scripted(const std::string& script, HarnessOptions options = {}) {
    // Replaces whatever engines the caller has set: the fixture itself provides them.
    options.engines = *this;
    // `next_frame()` cuts off the first three members by position, so it depends on the envelope
    // standing at the front of each frame.
    return WorkerHarness(plugins.with_script(ScriptedWorkers::PRELUDE + R"(
greet()
def next_frame(): return repr(dict(list(connection.receive().items())[3:]))
)" + script),
                         std::move(options));
  }

  TestPlugins plugins;
};

TEST_F(Harness, CollectsMessagesOfARun) {
  run([&]() -> awaitable<void> {
    // The worker first sends back its start command, then two batches of state, then bare or
    // unknown frames, and a request whose answer it writes to the journal. Bare frames must count
    // as empty ones and not end the run.
    WorkerHarness harness = scripted(R"(
connection.send(log(next_frame(), {"engines": os.environ["QV_ENGINE_PATHS"]}, "run"))
connection.send(state([{"kind": "item"}, {"kind": "checkpoint", "resumable": True}, {"kind": "outcome"}]))
connection.send(state([{"kind": "group"}, {"kind": "resolution"}, {"kind": "outcome", "result": "failed"}, {}, 5]))
for frame in envelope(LOG), envelope(PROGRESS), progress([1]), envelope(STATE), relay({}), {}, {"class": "other"}:
    connection.send(frame)
connection.send(envelope(RPC, request_id=7, method="items.skip"))
connection.send(log(next_frame()))
)",
                                     {.home_dir = "/h"});
    const RunResult result = co_await run_to_end(
        harness, {.run_id = "7", .project_dir = "/p", .destination_root = "/d", .sources = {"a"}, .catalog_dir = "/c"});

    // The first key is the start command as the worker saw it, with `state_dir` made from the
    // project's folder and the plug-in's id. A log frame without content gives an entry of None.
    // The last key shows that the number 7 as a request's id comes back as the text '7', with an
    // error because no handler is set.
    EXPECT_THAT(texts_in(result.journal),
                ElementsAre("{'key': \"{'action': 'start', 'run_id': '7', 'project_dir': '/p', 'state_dir': "
                            "'/p/plugins/plugin-1', 'destination_root': '/d', 'sources': ['a'], 'settings': {}, "
                            "'resume': False, 'locale': 'en', 'catalog_dir': '/c'}\", "
                            "'params': {'engines': 'engine.zip'}, 'category': 'run'}",
                            "{'key': None, 'params': {}, 'category': None}",
                            "{'key': \"{'action': 'rpc_result', 'request_id': '7', 'error': 'not supported by this "
                            "harness'}\", 'params': {}, 'category': None}"));
    EXPECT_EQ(repr(JsonArray{result.items, result.groups, result.resolutions}),
              "[[{'kind': 'item'}], [{'kind': 'group'}], [{'kind': 'resolution'}]]");
    // The first outcome has no result and the second says `failed`. The checkpoint of the first
    // batch still makes the run resumable.
    EXPECT_EQ(result.result(), "failed");
    EXPECT_TRUE(result.resumable());
    // The bare progress frame counts as an empty board.
    EXPECT_EQ(result.boards, (std::vector<JsonArray>{{}, {1}}));
    EXPECT_THAT(result.rpc_calls, ElementsAre(std::pair("items.skip", JsonObject())));
    // Frames and entries of a state that fit no known kind, such as `{}` or the class `other`, are
    // counted and otherwise passed over.
    EXPECT_EQ(result.unknown, 5);

    // This worker reads its start command and exits, so there is no outcome at all.
    WorkerHarness mute = scripted("next_frame()");
    const RunResult nothing = co_await run_to_end(mute, plugins.start_command());
    EXPECT_EQ(nothing.result(), std::nullopt);
    EXPECT_FALSE(nothing.resumable());
    EXPECT_EQ(co_await failure_of<std::logic_error>(mute.searches()), "harness used outside its context manager");
  });
}

TEST_F(Harness, OutcomeOfWorkerThatHasExited) {
  run([&]() -> awaitable<void> {
    // The worker sends everything and exits without reading an answer. One request is answered and
    // one refused, so both kinds of reply meet a process that has gone.
    WorkerHarness harness = scripted(R"(
for method in "answered", "refused": connection.send(rpc("r-1", method))
connection.send(state([{"kind": "item"}, {"kind": "outcome", "result": "completed"}]))
)",
                                     {.rpc_handler = [](std::string method, JsonObject) -> awaitable<Json> {
                                       co_return method == "answered" ? 1 : throw std::runtime_error("no");
                                     }});
    const auto conversation = [&]() -> awaitable<RunResult> {
      // Waiting for the exit first makes sure that collect() reads only what the dead worker has
      // left behind. Its callback also calls stop() then, and the result must survive that.
      co_await harness.session().worker().process.wait(loop::after(TEST_TIMEOUT));
      co_return co_await harness.collect([&](const Json&) { harness.stop(); });
    };
    EXPECT_EQ((co_await harness.within(conversation())).result(), "completed");
  });
}

TEST_F(Harness, AnswersRequestsDuringAQuestion) {
  const ipc::RpcHandler handler = [](std::string method, JsonObject params) -> awaitable<Json> {
    co_await loop::sleep(1ms);
    if (method == "refused") {
      // `\xe9` alone is not valid UTF-8. The worker must still get the error, with U+FFFD in place
      // of that byte.
      throw std::runtime_error("no file caf\xe9");
    }
    // The text alone has the greatest size of a message, so with its envelope the answer is too
    // large, and the worker gets an error instead.
    co_return method == "huge" ? Json(std::string(qv_sdk::MAX_MESSAGE_SIZE, 'x')) : Json(std::move(params));
  };
  run([&]() -> awaitable<void> {
    // The worker takes `to` out first, because it ends in random digits that need a pattern. It
    // sends other messages in the middle of the question, which must not disturb it, and uses the
    // id r-1 again after each answer.
    WorkerHarness harness = scripted(R"(
question = connection.receive()
frames = [question.pop("to"), repr(question)]
for frame in log("k"), progress([]), state([]), relay({}): connection.send(frame)
for method in "echo", "refused", "huge":
    connection.send(rpc("r-1", method, {"n": 1}))
    frames.append(next_frame())
connection.send(rpc("probe-1", "probe.result", {"verdicts": frames}))
connection.send(rpc("ask-1", "ask_about.result", {"heard": next_frame()}))
next_frame()
connection.send(envelope(RPC, request_id="searches-1"))
)",
                                     {.rpc_handler = handler, .home_dir = "/h", .catalog_dir = "/c"});
    const auto conversation = [&]() -> awaitable<void> {
      // The same address twice stays twice in the question. The worker answers two addresses with
      // five verdicts, and they come back as they are.
      const JsonArray frames = co_await harness.probe({"a", "a"});
      EXPECT_THAT(
          texts_in(frames),
          ElementsAre(MatchesRegex("probe:[0-9a-f]{12}"),
                      "{'class': 'control', 'from': 'core', 'action': 'probe', 'request_id': 'probe-1', 'urls': "
                      "['a', 'a'], 'home_dir': '/h', 'catalog_dir': '/c'}",
                      "{'action': 'rpc_result', 'request_id': 'r-1', 'result': {'n': 1}}",
                      "{'action': 'rpc_result', 'request_id': 'r-1', 'error': 'no file caf\uFFFD'}",
                      testing::HasSubstr("'request_id': 'r-1', 'error': 'message too large to send: ")));
      EXPECT_EQ(to_text((co_await harness.ask_about("u"))["heard"]),
                "{'action': 'ask_about', 'request_id': 'ask-1', 'url': 'u', 'answers': {}, 'wizard': False, "
                "'home_dir': '/h', 'catalog_dir': '/c'}");
      // The answer has neither a method nor parameters, and counts as an empty object.
      EXPECT_EQ(co_await harness.searches(), JsonObject());
    };
    co_await harness.within(conversation());
  });
}

TEST_F(Harness, TimeoutsAndErrorsOfQuestions) {
  const ipc::RpcHandler never = [](std::string, JsonObject) -> awaitable<Json> {
    co_await loop::sleep(1h);
    co_return nullptr;
  };
  // The script that keeps logging is never silent, so only the limit for the whole question can
  // end it. In the last case the worker waits for an answer that does not come, and the same limit
  // applies.
  const std::tuple<const char*, HarnessOptions, const char*> cases[] = {
      {"", {}, "worker exited without answering the probe"},
      {"connection.send({})", {}, "unknown message class: None"},
      {"time.sleep(60)", {.silence_timeout = 0.2s}, "worker pid=[0-9]+ said nothing within 0.2s and was killed"},
      {"while True: connection.send(log('still here'))",
       {.question_timeout = 0.2s},
       "worker pid=[0-9]+ did not answer the probe within 0.2s and was killed"},
      {"connection.send(rpc('r-1', 'm')); time.sleep(60)",
       {.rpc_handler = never, .question_timeout = 0.2s},
       "worker pid=[0-9]+ did not answer the probe within 0.2s and was killed"},
  };
  run([&]() -> awaitable<void> {
    for (const auto& [script, options, failure] : cases) {
      WorkerHarness harness = scripted("next_frame()\n" + std::string(script), options);
      // The pattern must match the whole message, and each case has a worker of its own.
      EXPECT_THAT(co_await failure_of<std::exception>(harness.within(harness.probe({"a"}))), MatchesRegex(failure));
    }
  });
}

TEST_F(Harness, CancelledCallerStopsWorker) {
  bool is_asked = false;
  const ipc::RpcHandler waiting = [&](std::string, JsonObject) -> awaitable<Json> {
    is_asked = true;
    co_await loop::sleep(1h);
    co_return nullptr;
  };
  run([&]() -> awaitable<void> {
    // The worker takes the question, sends a request and prints the next frame. That has to be the
    // order to stop, not an answer to the request.
    WorkerHarness harness =
        scripted("next_frame(); connection.send(rpc('r-1', 'm')); time.sleep(0.1); print(next_frame())",
                 {.rpc_handler = waiting});
    const auto ask = [&]() -> awaitable<void> { co_await harness.within(harness.searches()); };
    loop::Task task = start(ask());
    // Cancels only when the handler is already waiting, so that the request is open at that
    // moment.
    co_await until([&] { return is_asked; });
    task.cancel();
    co_await task.wait();
    EXPECT_FALSE(task.failure());
    // The worker's own line proves that it was told to stop and had the time to print, rather than
    // being killed at once.
    EXPECT_EQ(logged.take(), "worker[stdout] {'action': 'stop'}\n");
  });
}

}  // namespace
}  // namespace qv_core::plugins
