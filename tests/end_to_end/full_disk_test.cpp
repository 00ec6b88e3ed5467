// The program when its disk is full, as seen over HTTP. A limit on the size of its files stands for that, since a test
// can't count on mounting a small disk.

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <future>

#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/core_fixture.hpp"

namespace {

using namespace qv_sdk::text;
using testing::HasSubstr;

/// Brings a file, and ends once there is another named "go". It can be continued then.
constexpr const char* SCRIPT = R"(
import time
from pathlib import Path
from qv_sdk import *

class Site(Plugin):
 def discover(self, ctx):
  Path(ctx.destination_root, "a").write_text("a")
  ctx.emit(Item(key="a", url="https://site.example/a", path="a"))
  while not Path(ctx.destination_root, "go").exists():
   ctx.raise_if_stopping()
   ctx.tick()
   time.sleep(0.01)
  ctx.checkpoint()

serve(Site())
)";

// Runs the core on a home of its own with one plugin, and takes away and gives back its room for
// files while it runs. The limit holds for the core's process alone, so a test can still write
// "go" itself while the core can't write.
class FullDisk : public CoreFixture {
 protected:
  FullDisk() {
    std::signal(SIGXFSZ, SIG_IGN);  // for the core, which inherits that: a write is to fail, and not to end it
    write_plugin(home, "install/plugins/site");
    home.write("install/plugins/site/worker.py", SCRIPT);
    start_core();
  }

  // Also serves to start the core anew: emplace() destroys the object of the former one first. The
  // home stays, so the new core finds what the former one saved, but it is a new process without
  // the limit set by make_full().
  void start_core() {
    core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.01"});
  }

  // With a limit of 0 a write to a regular file fails at any offset, even one that would only
  // replace bytes. Sockets don't count, so the core can still answer over HTTP.
  void make_full(bool is_full) const {
    rlimit limit{};
    ASSERT_EQ(prlimit(core->process.id(), RLIMIT_FSIZE, nullptr, &limit), 0);
    // Only the soft limit changes. The hard one stays as it was, so that the soft one can be
    // raised to it again without privileges.
    limit.rlim_cur = is_full ? 0 : limit.rlim_max;
    ASSERT_EQ(prlimit(core->process.id(), RLIMIT_FSIZE, &limit, nullptr), 0);
  }

  /// Returns the id of a new project, once its run has brought its file.
  std::string start_new_project(const std::string& name) {
    const std::string id = create_project(name, name);
    start(id);
    // The run is still going on return, as the plugin waits for "go" after its only item. It keeps
    // its place among the active runs until a test writes that file.
    wait_until([&] { return ask("GET /api/projects/" + id)["run"]["counts"]["done"] == Json(1); });
    return id;
  }
};

TEST_F(FullDisk, ReadsWorkAndChangesFail) {
  // Deleted at once, so that the trash has a record to restore and to empty below.
  const std::string gone = create_project("gone", "gone");
  ask("DELETE /api/projects/" + gone);
  const std::string id = start_new_project("P");
  home.write(file("P", "go"), "");
  wait_for_end(id);
  const std::string of_project = "/api/projects/" + id;
  const std::string record = to_text(ask("GET /api/trash")["trash"].as<JsonArray>().at(0)["id"]);
  // The answers to all these reads as one text, so that a single comparison shows whether a failed
  // change left a trace.
  const auto everything = [&] {
    std::string all;
    for (const std::string& part : {std::string("/api/projects"), of_project, of_project + "/items",
                                    of_project + "/journal", std::string("/api/trash"), std::string("/api/settings")}) {
      all += repr(ask("GET " + part)) + '\n';
      EXPECT_EQ(status, 200) << part;
    }
    return all;
  };
  const std::string before = everything();

  make_full(true);
  // The order matters for the second pass, where each change takes effect: the item is edited
  // before its project is deleted, and the record is restored before the trash is emptied.
  const std::pair<std::string, std::string> changes[] = {
      {"POST /api/projects", R"({"name": "new", "sources": ["site.example"], "plugin_id": "site"})"},
      {"PATCH " + of_project, R"({"name": "other", "tags": ["t"]})"},
      {"PATCH " + of_project + "/items", R"({"keys": ["a"], "favorite": true})"},
      {"POST " + of_project + "/items/rename", R"({"key": "a", "name": "b"})"},
      {"POST " + of_project + "/items/discard", R"({"keys": ["a"]})"},
      {"DELETE " + of_project + "?files=true", ""},
      {"POST /api/trash/" + record + "/restore", ""},
      {"DELETE /api/trash", ""},
      {"PATCH /api/settings/core", R"({"values": {"max_runs": 3}})"},
  };
  for (const auto& [request, body] : changes) {
    EXPECT_THAT(to_text(ask(request, body)["detail"]),
                HasSubstr("there is no room left on the disk for " + (home.path() / "install").string()))
        << request;
    EXPECT_EQ(status, 507) << request;
  }
  start(id);
  EXPECT_EQ(status, 507);
  EXPECT_EQ(everything(), before);
  // Renaming, discarding and deleting were all refused before they touched the file itself.
  EXPECT_EQ(qv_sdk::read_file(file("P", "a")), "a");

  make_full(false);
  for (const auto& [request, body] : changes) {
    ask(request, body);
    EXPECT_LT(status, 300) << request;
  }
}

TEST_F(FullDisk, ConcurrentReads) {
  const std::string id = start_new_project("P");
  home.write(file("P", "go"), "");
  wait_for_end(id);
  make_full(true);
  std::vector<std::future<int>> statuses(8);
  for (std::future<int>& status : statuses) {
    // Without std::launch::async the calls could be deferred to get() and run one after the other.
    // They don't use ask(), as the threads would then share the fixture's status.
    status =
        std::async(std::launch::async, [&] { return core->client().ask("GET /api/projects/" + id + "/items").status; });
  }
  for (std::future<int>& status : statuses) {
    EXPECT_EQ(status.get(), 200);
  }
}

TEST_F(FullDisk, ResultOfRunAndQueueAreKept) {
  const std::string id = start_new_project("one");
  start_new_project("two");
  const std::string waiting = create_project("three", "three");
  // The first two runs are still waiting for their "go", so this one has to queue.
  start(waiting);
  make_full(true);
  home.write(file("one", "go"), "");
  EXPECT_EQ(wait_for_end(id), "completed None");
  // The end of "one" made a place free, yet "three" stays first in the queue while nothing can be
  // written.
  EXPECT_EQ(ask("GET /api/projects/" + waiting)["queued_position"], Json(1));

  make_full(false);
  wait_until([&] { return ask("GET /api/projects/" + waiting)["run"]["counts"]["done"] == Json(1); });
  // SIGKILL leaves the core no chance to save anything on its way out, so what the next one knows
  // was on the disk already.
  kill(core->process.id(), SIGKILL);
  start_core();
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(ask("GET /api/projects/" + id)["run"]["resumable"], Json(true));
  // These are "two" and "three", whose runs were cut off by the kill; "one" had ended.
  EXPECT_EQ(ask("POST /api/queue/restore")["queued"], Json(2));
}

}  // namespace
