// Limits, pauses and retries of each host, and that none of them holds up other files.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <atomic>
#include <mutex>
#include <ranges>
#include <regex>
#include <set>

#include "qv_sdk/support/files.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

TEST_F(Transfers, LimitsOfHosts) {
  write_plugin(home, "install/plugins/site", R"("hosts": [{"mask": "127.0.0.2", "connections": 1, "min_interval": 50},
                                                          {"mask": "127.0.0.3", "connections": 1},
                                                          {"mask": "127.0.0.4", "min_interval": 0.01}])");
  const auto most_concurrent = [](const LoopbackSite& at) {
    return std::ranges::max(at.requests(), {}, &LoopbackSite::Request::concurrent).concurrent;
  };
  // Responds slowly, and only once the condition holds: no result may depend on the machine's speed.
  const auto respond_once = [](Visit& visit, const std::function<bool()>& condition) {
    for (int n = 0; n < 2000 && !condition(); ++n) {
      visit.wait(std::chrono::milliseconds(10));
    }
    visit.wait(std::chrono::milliseconds(30));
    visit.respond("200 OK", "", "x");
  };
  const LoopbackSite default_limit(
      [&](Visit& visit) { respond_once(visit, [&] { return most_concurrent(default_limit) >= 3; }); }, "127.0.0.4");
  const LoopbackSite unlimited(
      [&](Visit& visit) { respond_once(visit, [&] { return most_concurrent(unlimited) >= 3; }); });
  const LoopbackSite spaced(
      [&](Visit& visit) { respond_once(visit, [&] { return unlimited.requests().size() >= 5; }); }, "127.0.0.2");
  const LoopbackSite single(
      [](Visit& visit) {
        visit.send("HTTP/1.1 404 Not Found\r\nContent-Length: 9\r\n\r\nnot");
        visit.wait(std::chrono::milliseconds(20));
        visit.send(" there");
      },
      "127.0.0.3");
  const std::filesystem::path slot_time = home.path() / "left";
  respond("/to-single", {response("302 Found", "Location: " + single.address() + "\r\n")});
  write_script("all", fmt::format(R"(
with pump.gates.slot("127.0.0.3"):  # as for a page of the plug-in's own
 for n in range(20):
  want(f"single{{n}}", "{}")
 time.sleep(0.3)
 open("{}", "w").write(str(time.monotonic()))
for n in range(3):
 want(f"spaced{{n}}", "{}")
for n in range(10):
 want(f"default_limit{{n}}", "{}")
for n in range(30):
 want(f"unlimited{{n}}", "{}")
)",
                                  site.address("/to-single"), slot_time.string(), spaced.address(),
                                  default_limit.address(), unlimited.address()));
  start_core();
  ask("PATCH /api/settings/core", R"({"values": {"max_downloads": 4, "host_connections": 3}})");
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");

  EXPECT_EQ(most_concurrent(spaced), 1);
  const std::vector<LoopbackSite::Request> spaced_requests = spaced.requests();
  for (std::size_t i = 1; i < spaced_requests.size(); ++i) {
    EXPECT_GT(spaced_requests[i].received_at - spaced_requests[i - 1].received_at, std::chrono::milliseconds(300));
  }
  EXPECT_EQ(most_concurrent(single), 1);
  EXPECT_GT(std::chrono::duration<double>(single.requests().front().received_at.time_since_epoch()).count(),
            std::stod(qv_sdk::read_file(slot_time)));
  EXPECT_EQ(single.requests().back().connection, 1);
  EXPECT_EQ(most_concurrent(default_limit), 3) << "the plug-in names no number";
  EXPECT_EQ(most_concurrent(unlimited), 3);
  EXPECT_LT(unlimited.requests().at(4).received_at, spaced_requests.back().received_at) << "it waited for another host";
}

TEST_F(Transfers, StopWhileWaitingForSlot) {
  const fs::path results = home.path() / "results";
  write_script("all", fmt::format(R"(
import threading
pump.gates.tighten("one.host", connections=1)
slot = pump.gates.slot("one.host")
if os.fork() == 0:
 pump.gates.slot("another.host")
results = [str(os.wait()[1])]
def wait_for_slot():
 try:
  pump.gates.slot("one.host")
 except BaseException as error:
  results.append(type(error).__name__)
waiting = [threading.Thread(target=wait_for_slot) for _ in range(10)]
for thread in waiting: thread.start()
ctx.log("waiting")
for thread in waiting: thread.join()
open("{}", "w").write(" ".join(results))
ctx.raise_if_stopping()
)",
                                  results.string()));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  wait_until([&] { return journal(id).find("waiting") != std::string::npos; });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  std::string expected = "256";
  for (int i = 0; i < 10; ++i) {
    expected += " Stopped";
  }
  EXPECT_EQ(qv_sdk::read_file(results), expected);
}

/// The progress shows the pause.
TEST_F(Transfers, RetryAfterPausesOnlyItsHost) {
  std::atomic<bool> is_busy = true;
  const LoopbackSite busy(
      [&](Visit& visit) {
        is_busy.exchange(false) ? visit.respond("429 Too Many Requests", "Retry-After: 150\r\n")
                                : visit.respond("200 OK", "", "x");
      },
      "127.0.0.2");
  respond("/x", {whole_file('A')});
  write_script("all", fmt::format(R"(
want("busy", "{0}")
while not any(bucket.paused_for for bucket in pump.gates.snapshot().buckets):
 time.sleep(0.01)
for n in range(20):
 want(f"busy{{n}}", "{0}")
 want(f"x{{n}}", "{1}")
)",
                                  busy.address(), site.address("/x")));
  start_core();
  Events events(*core, "en");
  const std::string id = create_project("all", "all");
  start(id);
  const std::string received = events.until("event: run.finished");
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_THAT(items(id), testing::Not(HasSubstr("failed")));

  const std::vector<LoopbackSite::Request> requests = busy.requests();
  EXPECT_GT(requests.at(1).received_at - requests[0].received_at, std::chrono::milliseconds(1400));
  EXPECT_LT(site.requests().back().received_at, requests[1].received_at);
  std::set<int> pauses;
  const std::regex pause(R"re("bucket": "127\.0\.0\.2"[^}]*"paused_for": (\d+))re");
  for (std::sregex_iterator found(received.begin(), received.end(), pause); found != std::sregex_iterator(); ++found) {
    pauses.insert(std::stoi((*found)[1]));
  }
  EXPECT_THAT(pauses, testing::Each(testing::Le(150)));
  EXPECT_GE(pauses.size(), 4) << received;
}

/// The site refuses all requests until one is repeated.
TEST_F(Transfers, RetryAfterLimitsRequests) {
  std::mutex mutex;
  std::set<std::string> refused;
  bool has_recovered = false;
  const LoopbackSite busy([&](Visit& visit) {
    const std::lock_guard lock(mutex);
    has_recovered = has_recovered || !refused.insert(visit.request().target).second;
    has_recovered ? visit.respond("200 OK", "", "x") : visit.respond("503 Service Unavailable", "Retry-After: 100\r\n");
  });
  write_script("all", fmt::format("for n in range(100): want(str(n), f'{}{{n}}')", busy.address("/")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_THAT(items(id), Not(HasSubstr("failed")));
  // Twice as many as may come at once are refused, and then one every ten seconds.
  EXPECT_LE(busy.requests().size(), 100 + 12 + 10);
}

/// Other files of the host are fetched meanwhile, even if the busy ones come first.
TEST_F(Transfers, RetryAfterOfSingleFiles) {
  write_manifest(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  for (const char* target : {"/first", "/last"}) {
    respond(target, {response("503 Service Unavailable", "Retry-After: 400\r\n"), response("200 OK", "", "late")});
  }
  respond("/x", {response("200 OK", "", "x")});
  write_script("all", fmt::format(R"(
want("first", "{0}/first")
want("last", "{0}/last")
for n in range(5):
 want(f"x{{n}}", "{0}/x")
)",
                                  site.address("")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  std::string targets;
  for (const LoopbackSite::Request& request : site.requests()) {
    targets += request.target;
  }
  EXPECT_THAT(targets, testing::MatchesRegex("(/first/last|/last/first)(/x){5}(/first/last|/last/first)"));
}

/// The pause goes on while the laptop sleeps.
TEST_F(Transfers, RetryAfterWhileLaptopSleeps) {
  const LoopbackSite other([&](Visit& visit) { handle(visit); }, "127.0.0.2");
  for (const auto& [target, status] : {std::pair("/x", "429 Too Many Requests"), {"/y", "503 Service Unavailable"}}) {
    respond(target, {response(status, "Retry-After: 7200\r\n"), response("200 OK", "", "x")});
  }
  write_script("all", fmt::format(R"(
want("x", "{0}")
want("y", "{1}")
while sum(bucket.paused_for > 0 for bucket in pump.gates.snapshot().buckets) < 2:
 time.sleep(0.01)
open(os.environ["WAS_SUSPENDED"], "w")
)",
                                  site.address("/x"), other.address("/y")));
  start_core({WITH_SUSPENDED_LAPTOP, "WAS_SUSPENDED=" + (home.path() / "lid").string()});
  const auto start_time = std::chrono::steady_clock::now();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "x: x\ny: x\n");
  EXPECT_LT(std::chrono::steady_clock::now() - start_time, std::chrono::seconds(20));
}

TEST_F(Transfers, SilentHostBlocksNoOtherHost) {
  std::atomic<bool> is_dead = true;
  const LoopbackSite dead(
      [&](Visit& visit) {
        while (is_dead) {
          visit.wait(std::chrono::milliseconds(10));
        }
        visit.respond("200 OK", "", "x");
      },
      "127.0.0.2");
  respond("/x", {response("200 OK", "", "x")});
  write_script("all", fmt::format(R"(
for n in range(10):
 want(f"dead{{n}}", "{}")
while not any(host.active == 4 for host in pump.gates.snapshot().buckets):
 time.sleep(0.01)
for n in range(100):
 want(f"x{{n}}", "{}")
)",
                                  dead.address(), site.address("/x")));
  start_core();
  ask("PATCH /api/settings/core", R"({"values": {"max_downloads": 4}})");
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = create_project("all", "all");
  start(id);
  wait_until([&] { return site.requests().size() == 100; });
  is_dead = false;
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_THAT(items(id), testing::Not(HasSubstr("failed")));
}

TEST_F(Transfers, RetriesBlockNoOtherFile) {
  respond("/broken", {response("500 Internal Server Error")});
  respond("/x", {[](Visit& visit) {
            visit.wait(std::chrono::milliseconds(40));
            visit.respond("200 OK", "", "x");
          }});
  write_script("all", fmt::format(R"(
for n in range(11):
 want(f"broken{{n}}", "{0}/broken")
for n in range(60):
 want(f"x{{n}}", "{0}/x")
)",
                                  site.address("")));
  start_core({"QV_TEST_CLOCK_SCALE=0.1"});
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  const std::vector<LoopbackSite::Request> requests = site.requests();
  const auto is_good = [](const LoopbackSite::Request& request) { return request.target == "/x"; };
  EXPECT_EQ(std::ranges::count_if(requests, is_good), 60);
  const auto after_them = std::ranges::find_if(requests | std::views::reverse, is_good) - requests.rbegin();
  EXPECT_GE(after_them, 11) << "each of the broken ones should still have had its longest wait before it";
}

}  // namespace
