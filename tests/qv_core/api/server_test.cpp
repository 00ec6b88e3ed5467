#include "qv_core/api/server.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <atomic>
#include <csignal>
#include <future>
#include <thread>

#include "qv_core/mcp/listen.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/end_to_end/scripted_workers.hpp"
#include "tests/qv_core/storage/flushes.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/qv_sdk/loop/on_loop.hpp"
#include "tests/refusal.hpp"

namespace qv_core::api {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

/// Runs the whole core in the test's own process, where its services can be reached.
class RunningServer : public testing::Test {
 protected:
  void SetUp() override {
    wait_until([&] { return exists(mcp::listen::listen_path(folder.path())); });
  }
  void TearDown() override { stop(); }

  void stop() {
    if (running.valid()) {
      server.stop_serving();
      running.get();
    }
  }

  auto with_services(auto work) {
    return run_on_loop(server.executor(), [&] { return work(server.app().services()); });
  }
  std::size_t listening() {
    return with_services([](CoreServices& services) { return services.events.listening(); });
  }

  Client client() {
    return Client(static_cast<std::uint16_t>(mcp::listen::read(folder.path()).port), "Authorization: Bearer x\r\n");
  }

  LogCapture logged;
  const TemporaryFolder folder;
  AnnouncingServer server{App({CorePaths::resolve(folder.path()), "x", 0}), check_bind_host("localhost")};
  std::future<void> running = std::async(std::launch::async, [this] { server.run(); });
};

TEST_F(RunningServer, EventStreamSnapshotAndDisconnect) {
  with_services(
      [](CoreServices& services) { services.events.on_join([&] { services.publish_change("é\n", "created"); }); });
  {
    Client stream = client();
    stream.ask("GET /api/events");
    EXPECT_EQ(stream.chunk(),
              ": open\n\nevent: agent.state\ndata: {\"connected\": false, \"active\": false, \"stopped\": false, "
              "\"last_client\": null, \"last_call_at\": null}\n\n");
    EXPECT_EQ(stream.chunk(), "event: project.changed\ndata: {\"project_id\": \"é\\n\", \"what\": \"created\"}\n\n");
    EXPECT_EQ(listening(), 1);
  }
  const auto gone = loop::now();
  wait_until([&] { return listening() == 0; });
  EXPECT_LT(loop::now() - gone, 10s);  // sooner than a ping could have failed
  EXPECT_EQ(client().ask("GET /").summary(), R"(404 {"detail":"Not Found"})");
}

TEST_F(RunningServer, EventStreamOverflow) {
  Client reading = client();
  Client not_reading = client();
  for (Client* stream : {&reading, &not_reading}) {
    stream->ask("GET /api/events");
    stream->chunk();
  }

  const std::string filling(32'000, 'x');  // large, since the system's own buffers take some megabytes
  std::size_t closed_at = 0;
  for (std::size_t number = 1; number <= 1000; ++number) {
    with_services([&](CoreServices& services) { services.events.publish(ITEMS_ARRIVED, {{filling, number}}); });
    ASSERT_TRUE(reading.chunk() == fmt::format("event: items.arrived\ndata: {{\"{}\": {}}}\n\n", filling, number));
    if (closed_at == 0 && listening() == 1) {
      closed_at = number;
    }
  }
  // The events that the client has received, one being sent, 256 in the queue, and the one that overflowed it.
  const std::size_t got = not_reading.read_to_end().size() / (filling.size() + 45);
  EXPECT_NEAR(static_cast<double>(closed_at), static_cast<double>(got + 1 + 256 + 1), 2);
  stop();
  EXPECT_THAT(logged.take(), HasSubstr("closing an events stream that fell behind\n"));
}

TEST_F(RunningServer, ResponseTimeWithFrozenWorker) {
  ScriptedWorkers workers;
  const auto stop_frozen_worker = [&]() -> awaitable<void> {
    ipc::WorkerSession session = co_await workers.open("time.sleep(3600)");
    kill(static_cast<pid_t>(session.pid()), SIGSTOP);
    for (int i = 0; i < 100; ++i) {
      session.send_control("relay", {{"filling", std::string(10'000, 'x')}});
    }
    const loop::Deadline start = loop::now();
    EXPECT_EQ(co_await session.close(2s), -SIGTERM);
    EXPECT_GE(loop::now() - start, 2s);
    EXPECT_LT(loop::now() - start, 4s);
  };
  auto stopped = boost::asio::co_spawn(server.executor(), stop_frozen_worker, boost::asio::use_future);

  Client http_client = client();
  std::vector<RealSeconds> response_times;
  while (stopped.wait_for(5ms) != std::future_status::ready) {
    const loop::Deadline start = loop::now();
    EXPECT_EQ(http_client.ask("GET /api/health").status, 200);
    response_times.emplace_back(loop::now() - start);
  }
  stopped.get();
  std::ranges::sort(response_times);
  EXPECT_LT(response_times.at(response_times.size() / 2), 10ms);
  EXPECT_LT(response_times.back(), 1s);  // the machine may be busy with other tests
}

TEST_F(RunningServer, FlushBeforeResponseOffTheLoop) {
  const auto loop_thread = with_services([](auto&) { return std::this_thread::get_id(); });
  std::atomic<int> waits_of_loop = 0;
  std::atomic<bool> is_broken = false;
  const Flushes disk([&](int) {
    waits_of_loop += std::this_thread::get_id() == loop_thread ? 1 : 0;
    return !is_broken;
  });
  Client http_client = client();
  const auto create = [&] {
    return http_client.ask("POST /api/projects", "", R"({"name": "a", "sources": ["b.example"]})");
  };
  const HttpResponse created = create();
  const std::string project = "/api/projects/" + qv_sdk::text::read_json(created.body)["id"].as<std::string>();
  EXPECT_EQ(created.status, 201);
  EXPECT_EQ(http_client.ask("PATCH " + project, "", R"({"name": "c", "tags": ["d"]})").status, 200);
  EXPECT_EQ(http_client.ask("POST " + project + "/run").status, 409);  // it was in the queue, and had no plug-in
  EXPECT_EQ(http_client.ask("PATCH /api/settings/core", "", R"({"values": {"max_runs": 3}})").status, 200);
  EXPECT_EQ(http_client.ask("DELETE " + project).status, 200);
  EXPECT_EQ(waits_of_loop, 0);

  is_broken = true;
  EXPECT_EQ(create().status, 500);
  is_broken = false;
  EXPECT_EQ(create().status, 500);  // it would be stored after a change that was lost
  EXPECT_EQ(http_client.ask("GET /api/projects").status, 200);
  EXPECT_THAT(refusal<std::filesystem::filesystem_error>([&] { stop(); }), HasSubstr("Input/output error"));
}

TEST_F(RunningServer, StopWithUncancellableTask) {
  with_services([](CoreServices& services) {
    services.background.start([](Broadcaster& events) -> awaitable<void> {
      const Listener uses_the_services = events.join();
      co_await ignore_cancellation(1'000'000);
    }(services.events));
  });
  wait_until([&] { return listening() == 1; });

  const auto start = loop::now();
  stop();
  EXPECT_GE(loop::now() - start, 15s);
  EXPECT_LT(loop::now() - start, 17s);
  EXPECT_THAT(logged.take(), HasSubstr("background-work did not stop 15 s after it was cancelled; left behind\n"));
  EXPECT_FALSE(exists(folder.path() / "core.db-wal"));
}

}  // namespace
}  // namespace qv_core::api
