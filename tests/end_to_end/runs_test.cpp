// Runs as a person meets them: over HTTP, in the real program, with a plug-in that writes its own files.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <csignal>
#include <fstream>
#include <regex>
#include <thread>

#include "qv_core/storage/core_db.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/scripted_workers.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// The last step of a project's address names the method that its run calls.
constexpr const char* SCRIPT = R"(
import json, os, signal, subprocess, time
from pathlib import Path
from qv_sdk import *
from qv_sdk.messages import state

class Site(Plugin):
 def discover(self, ctx):
  getattr(self, ctx.sources[0].rsplit("/", 1)[-1])(ctx)

 def add_file(self, ctx, name, **more):
  Path(ctx.destination_root, name).write_text(name)
  ctx.emit(Item(key=name, url="https://site.example/" + name, path=name, **more))

 def wait(self, ctx, name="go"):
  while not Path(ctx.destination_root, name).exists():
   ctx.raise_if_stopping()
   ctx.tick()
   time.sleep(0.01)

 def files(self, ctx):
  ctx.board.set(Row("r", "row", 1, params={"n": 3}))
  ctx.emit(Group("g", name="G"))
  for _ in range(2):
   ctx.emit(Item(key="a.txt", url="https://site.example/a.txt", relative_path="a.txt", parent="g"))
  ctx.tick()
  self.wait(ctx)
  self.add_file(ctx, "a.txt", parent="g")
  self.add_file(ctx, "b.txt")
  ctx.emit(Resolution("c", "failed", "too.odd"))

 def unknown_group(self, ctx):
  self.add_file(ctx, "c.txt", parent="nobody")

 def nothing(self, ctx):
  pass

 def garbage(self, ctx):
  frames = b""
  items = [{"kind": "item", "key": str(n), "url": "u"} for n in range(300)]
  for record in items + [{"kind": "outcome", "result": "completed"}]:
   frame = json.dumps(state([record])).encode()
   frames += len(frame).to_bytes(4, "little") + frame
  os.write(int(os.environ["QV_IPC_WRITE_FD"]), frames + b"\4\0\0\0what")
  self.wait(ctx)

 def frozen(self, ctx):
  Path(ctx.destination_root, "ready").write_text(str(os.getpid()))
  os.kill(os.getpid(), signal.SIGSTOP)

 def stoppable(self, ctx):
  ctx.log("values", {"resume": ctx.resume, "skip": ctx.query_skip()["keys"]})
  self.add_file(ctx, "first.txt")
  ctx.emit(Item(key="third" if ctx.resume else "second", url="u"))
  ctx.checkpoint()
  helper = subprocess.Popen(["/bin/sleep", "1000"])
  Path(ctx.destination_root, "helper").write_text(str(helper.pid))
  Path(ctx.destination_root, "ready").touch()
  try:
   self.wait(ctx)
  except Stopped:
   Path(ctx.destination_root, "in order").touch()
   raise

 def album(self, ctx):
  if not ctx.resume:
   self.add_file(ctx, str(len(ctx.query_skip()["keys"])))
   ctx.emit(Item(key="next", url="u", relative_path="next"))
   ctx.checkpoint()
  self.wait(ctx)

 def killed(self, ctx):
  os.kill(os.getpid(), signal.SIGKILL)

 def silent(self, ctx):
  time.sleep(100)

 def unstoppable(self, ctx):
  Path(ctx.destination_root, "ready").touch()
  while True:
   ctx.log("busy")
   time.sleep(0.1)

 def one_by_one(self, ctx):
  for n in range(1000):
   while not Path(ctx.destination_root, f"go{n}").exists():
    ctx.raise_if_stopping()
    time.sleep(0.0005)
   self.add_file(ctx, f"f{n}")
   ctx.checkpoint()

 def asking(self, ctx):
  ctx.log("answer", {"text": ctx.ask_person({"question": "why?"})["text"]})

serve(Site())
)";

// Gives a test a home folder with the plug-in "site", whose worker is SCRIPT. The test picks what
// the worker does by the method's name that it passes to create_project(). Worker and test then
// talk through files in the project's folder: "ready" tells the test that the worker has got that
// far, and "go" lets wait() return.
class Runs : public CoreFixture {
 protected:
  Runs() {
    // The row's label has a parameter, so files(), which sets n to 3, shows as "Files: 3" or
    // "Dateien: 3", depending on the listener's language. The field "quality" is there for the
    // test that changes a setting during a run.
    write_plugin(home, "install/plugins/site",
                 R"("i18n": {"en": {"row": "Files: {n}"}, "de": {"row": "Dateien: {n}"}},
                    "global_settings": [{"id": "s", "label": "l", "fields": [
                      {"id": "quality", "type": "integer", "label": "l", "level": "basic", "apply": "live"}]}])");
    home.write("install/plugins/site/worker.py", SCRIPT);
  }

  /// Writes a plug-in whose runs read these settings. For each command that a run gets afterwards, it makes a file of
  /// that name.
  void write_plugin_that_reads_settings(const std::string& settings) const {
    // This worker speaks the protocol without the Plugin class. It takes the folder from the first
    // message and then asks for the settings. The answer arrives in the loop like a command and
    // leaves the file "rpc_result". A change leaves its values in the name as well, as in
    // "settings_changed{'quality': 5}".
    home.write("install/plugins/site/worker.py", ScriptedWorkers::PRELUDE + "settings = " + settings + R"(
greet()
folder = connection.receive()["destination_root"]
connection.send(rpc("1", "settings.get", settings))
while (command := connection.receive())["action"] != "stop":
  open(folder + "/" + command["action"] + str(command.get("values", "")), "w").close()
)");
  }
};

// Two runs fit at once, so the third project has to queue. The first run ends when the test writes
// "go", which makes room for the third, while the second waits until it is stopped.
TEST_F(Runs, QueueEventsAndResults) {
  core.emplace(home.path());
  const std::string one = create_project("one", "files");
  const std::string two = create_project("two", "stoppable");
  const std::string three = create_project("three", "unknown_group");
  Events english(*core, "en");
  Events german(*core, "de");
  EXPECT_EQ(to_text(start(one, R"({"asked_by": "me"})")["asked_by"]), "me");
  EXPECT_EQ(status, 200);
  start(two);
  EXPECT_EQ(status, 200);
  // A start answers with 200 if the run begins, and with 202 and the place in the queue if it has
  // to wait. A second start of a waiting project is a conflict and doesn't move it.
  EXPECT_EQ(repr(start(three)), fmt::format("{{'project_id': '{}', 'position': 1}}", three));
  EXPECT_EQ(status, 202);
  EXPECT_EQ(to_text(start(three)["detail"]), "project 'three' is already in the queue");
  EXPECT_EQ(status, 409);
  EXPECT_EQ(to_text(ask("DELETE /api/projects/" + one)["detail"]), "stop the run before deleting the project");
  EXPECT_EQ(ask("GET /api/runs")["runs"].as<JsonArray>().size(), 2);

  english.until(R"("text": "Files: 3")");
  german.until(R"("text": "Dateien: 3")");
  home.write(file("one", "go"), "");
  // until() drops what it returns, so these calls also check the order: both files are reported
  // before the run finishes, and the third project starts after that.
  EXPECT_THAT(english.until("event: run.finished"), HasSubstr(R"("up_to": 2, "added": )"));
  EXPECT_THAT(english.until("event: run.started"), HasSubstr(R"("state": "finished")"));
  EXPECT_THAT(english.until("}\n\n"), HasSubstr(three));

  EXPECT_EQ(wait_for_end(one), "completed None");
  const Json done = ask("GET /api/projects/" + one);
  // Each file holds its own name, so "a.txt" and "b.txt" have 5 bytes each: 2 files, 10 bytes.
  EXPECT_EQ(repr(JsonArray{done["files_count"], done["files_size"], done["downloaded_files"], done["run"]["landed"],
                           done["run"]["counts"]["done"], done["warnings"]}),
            "[2, 10, 2, 2, 2, None]");
  EXPECT_EQ(
      repr(done["run"]["rows"]),
      "[{'source': 'core', 'id': 'files', 'label': 'core.progress.files', 'value': 2, 'max': 2, 'unit': 'count'}, "
      "{'source': 'core', 'id': 'bytes', 'label': 'core.progress.bytes', 'value': 10, 'unit': 'bytes'}]");
  qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / one);
  // files() announces a.txt twice and then adds it, yet there is one record of it, with the number
  // 1. The Resolution of "c" makes no record, and shows up in the journal instead.
  EXPECT_EQ(table(db, "SELECT key, state, path, size, seq, landed_seq, group_id FROM item ORDER BY seq"),
            "'a.txt' 'done' 'a.txt' 5 1 1 'g'\n'b.txt' 'done' 'b.txt' 5 2 2 None\n");
  EXPECT_EQ(journal(one), "too.odd {'key': 'c', 'name': 'c', 'url': ''}\n");
  EXPECT_THAT(repr(ask("GET /api/about")["downloaded"]), HasSubstr("'files': 2"));

  // A file that names a group which never comes is kept.
  EXPECT_EQ(wait_for_end(three), "completed None");
  const Json kept = ask("GET /api/projects/" + three)["run"];
  EXPECT_EQ(repr(kept["counts"]["done"]), "1");
  EXPECT_THAT(core->log(), HasSubstr(fmt::format("[{}] group 'nobody' was never announced", to_text(kept["id"]))));
  // No worker may be left in the folder when it is removed below. The other two runs have ended by
  // themselves.
  stop(two);
  EXPECT_EQ(wait_for_end(two), "stopped None");

  // A run that can't begin doesn't change what there is.
  fs::remove_all(home.path() / "Downloads");
  home.write("Downloads", "a file where the folder should be");
  start(one);
  EXPECT_EQ(wait_for_end(one), "failed transfer.folder_unwritable");
  const Json blocked = ask("GET /api/projects/" + one)["run"];
  EXPECT_EQ(to_text(blocked["error_text"]),
            fmt::format("Nothing can be saved in {}: Not a directory", file("one", "").parent_path().string()));
  // These are the two files of the earlier run. The failed one has neither added to them nor reset
  // them, although their folder is gone.
  EXPECT_EQ(repr(blocked["counts"]["done"]), "2");

  // The list counts the records, though the core doesn't know of the change.
  db.execute("UPDATE item SET state = 'failed' WHERE key = 'b.txt'");
  const Json list = ask("GET /api/projects/" + one + "/items");
  EXPECT_EQ(repr(JsonArray{list["matched"], list["counts"]["done"], list["counts"]["failed"]}), "[1, 1, 1]");
  EXPECT_EQ(core->stop().code, 0);
}

/// The core stops looking at the progress when no run is left, and must begin again with the next one.
TEST_F(Runs, ProgressEventsAfterIdleTime) {
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.1"});
  Events events(*core, "en");
  // The second round is the one that matters, since the core has been idle before it.
  for (const std::string name : {"one", "two"}) {
    const std::string id = create_project(name, "one_by_one");
    start(id);
    wait_until([&] { return exists(file(name, "")); });
    // Lets one file land, which is enough for both events. The worker then waits for "go1", so the
    // run stays open until the test stops it.
    home.write(file(name, "go0"), "");
    events.until("event: run.progress");
    events.until("event: items.arrived");
    stop(id);
    events.until("event: run.finished");
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // in which the core looks four times
  }
}

TEST_F(Runs, StopCrashAndTimeout) {
  // The core isn't running yet, so the settings go straight into its database. All four runs must
  // fit at once, and the silent worker, which sleeps for 100 seconds, should be given up after 2.
  qv_core::storage::open_core_db(home.path() / "install")
      .execute("INSERT INTO setting VALUES ('core', 'max_runs', '9'), ('core', 'worker_silence_timeout', '2')");
  core.emplace(home.path());
  const std::string stoppable = create_project("stoppable", "stoppable");
  const std::string killed = create_project("killed", "killed");
  const std::string silent = create_project("silent", "silent");
  const std::string unstoppable = create_project("unstoppable", "unstoppable");
  // A stop that comes before "ready" could end the worker before it has started its helper and
  // reached the wait, and the checks below would find no files.
  const auto stop_once_ready = [&](const std::string& id, const std::string& name) {
    wait_until([&] { return exists(file(name, "ready")); });
    stop(id);
  };
  for (const std::string& id : {stoppable, killed, silent, unstoppable}) {
    start(id);
    EXPECT_EQ(status, 200);
  }
  // This worker doesn't look whether it should stop, so the core has to end it by force. It is
  // told first and checked last, so that its time runs out while the test looks at the others. Its
  // result is still "stopped", since a person asked for that.
  stop_once_ready(unstoppable, "unstoppable");
  stop_once_ready(stoppable, "stoppable");
  EXPECT_EQ(wait_for_end(killed), "crashed run.worker_crashed");
  EXPECT_EQ(wait_for_end(silent), "failed run.worker_silent");
  EXPECT_EQ(journal(silent), "run.worker_silent {'seconds': 2}\n");
  EXPECT_EQ(wait_for_end(stoppable), "stopped None");
  // The worker makes this file when it catches Stopped, so it has left by itself and wasn't
  // killed.
  EXPECT_TRUE(exists(file("stoppable", "in order")));
  // A process that has ended but that nobody has waited for is still listed, with the state Z
  // after its name in parentheses. The id is read anew in each call, so the same check serves for
  // the helper of the second run further down.
  const auto helper_has_ended = [&] {
    std::string state;  // empty once it has gone
    std::getline(std::ifstream("/proc/" + qv_sdk::read_file(file("stoppable", "helper")) + "/stat"), state);
    return state.empty() || contains(state, ") Z ");
  };
  // The plug-in leaves its helper running when it stops, so it is up to the core to end what a
  // worker has started.
  wait_until(helper_has_ended);
  EXPECT_EQ(wait_for_end(unstoppable), "stopped None");

  // A core that is killed can't say anything. After its next start, no run begins again by itself.
  fs::remove(file("stoppable", "ready"));
  start(unstoppable);
  start(stoppable, R"({"resume": true})");
  EXPECT_EQ(status, 200);
  // The test has removed the file of the first run, so this one comes from the resumed run, whose
  // helper has started by then.
  wait_until([&] { return exists(file("stoppable", "ready")); });
  // The kill must come while "third" is on record as active. Otherwise the counts after the next
  // start wouldn't show that such a file goes back to pending.
  wait_until([&] { return ask("GET /api/projects/" + stoppable + "/items?state=active")["matched"] == Json(1); });
  EXPECT_THAT(journal(stoppable), HasSubstr("values {'resume': True, 'skip': ['first.txt']}"));
  EXPECT_FALSE(helper_has_ended());
  // SIGKILL leaves the core no time to clean up. The worker and its helper have to end all the
  // same.
  kill(core->process.id(), SIGKILL);
  core->process.wait();
  wait_until(helper_has_ended);
  core.emplace(home.path());
  EXPECT_EQ(repr(ask("GET /api/runs")), "{'runs': []}");
  const Json interrupted = ask("GET /api/projects/" + stoppable)["run"];
  // The one file that is done is first.txt. Pending are "second", which the first run announced,
  // and "third", which was active when the core died. There is no result, because nobody could
  // record one.
  EXPECT_EQ(repr(JsonArray{interrupted["state"], interrupted["result"], interrupted["resumable"],
                           interrupted["counts"]["done"], interrupted["counts"]["pending"],
                           interrupted["counts"]["active"], interrupted["rows"]}),
            "['finished', None, True, 1, 2, 0, []]");
  EXPECT_EQ(repr(ask("GET /api/projects/" + stoppable + "/items?state=pending")["counts"]),
            repr(interrupted["counts"]));
  // Both projects were running when the core died. The deleted one must drop out of the offer,
  // which leaves a count of 1.
  ask("DELETE /api/projects/" + unstoppable);
  Events events(*core, "en");
  // The text holds what came before the offer, so a run that began by itself would show up here.
  EXPECT_THAT(events.until("event: queue.offered"), testing::Not(HasSubstr("run.started")));
  EXPECT_THAT(events.until("\n\n"), HasSubstr(fmt::format(R"({{"project_ids": ["{}"], "count": 1}})", stoppable)));
  EXPECT_EQ(repr(ask("POST /api/queue/restore")), "{'queued': 1}");
  // The offer can be taken once. After that, there is nothing left to decline.
  EXPECT_EQ(to_text(ask("DELETE /api/queue/restore")["detail"]), "there is no queue to restore");
  EXPECT_TRUE(is_true(ask("GET /api/runs")["runs"].as<JsonArray>().at(0)["resumed"]));
}

/// The run that continues an interrupted one may be interrupted as well, before the plug-in has saved anything.
TEST_F(Runs, ResumeAfterRepeatedInterruptions) {
  core.emplace(home.path());
  const std::string id = create_project("one", "album");
  const auto run = [&] { return ask("GET /api/projects/" + id)["run"]; };
  // Continues the interrupted run as a person would who accepts the offer. It returns when the new
  // run is under way, so that the next kill hits that run and not the queue.
  const auto restore = [&] {
    EXPECT_EQ(run()["resumable"], Json(true));
    ask("POST /api/queue/restore");
    wait_until([&] { return run()["state"] == Json("running"); });
    EXPECT_EQ(run()["resumed"], Json(true));
  };
  start(id);
  // album() names its file after the number of keys that it may skip. The first run finds none and
  // writes "0", the second finds one and writes "1". It also announces "next", which never lands.
  wait_until([&] { return exists(file("one", "0")); });
  home.write(file("one", "go"), "");
  EXPECT_EQ(wait_for_end(id), "completed None");
  // Otherwise the next run would get through its wait at once and complete before it can be
  // interrupted.
  fs::remove(file("one", "go"));
  // The clock was ahead then, as where two systems share a laptop.
  qv_core::storage::open_core_db(home.path() / "install").execute("UPDATE run SET started_at = '2999-01-01'");

  start(id);
  // Until the run can be resumed, a kill would leave nothing for restore() to continue.
  wait_until([&] { return is_true(run()["resumable"]); });
  // The second round kills a run that is itself a continuation. album() makes no checkpoint when
  // it resumes, so that run has to take over what the one before it had saved.
  for (int i = 0; i < 2; ++i) {
    kill(core->process.id(), SIGKILL);
    core->process.wait();
    core.emplace(home.path());
    // These are "0" and "1". The new core has to get the number right before the run goes on.
    wait_until([&] { return ask("GET /api/projects/" + id)["files_count"] == Json(2); });
    restore();
  }
  // An orderly end must leave the same offer as a kill.
  core->stop();
  core.emplace(home.path());
  restore();
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  // A person's stop keeps the run resumable, also for one that was resumed. Only its completion,
  // below, ends that.
  EXPECT_EQ(run()["resumable"], Json(true));

  home.write(file("one", "go"), "");
  start(id, R"({"resume": true})");
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(run()["resumable"], Json(false));
  EXPECT_EQ(
      journal(id),  // one file was cut off, once
      "run.unresolved {'count': 1}\nrun.reconciled {'stranded': 1, 'forgotten': 1}\nrun.unresolved {'count': 1}\n");
}

TEST_F(Runs, RequirementsOfStart) {
  write_plugin(home, "install/plugins/site", R"("requires": [{"kind": "setting", "id": "key"}],
      "settings_schema": [{"id": "s", "label": "l", "fields": [{"id": "key", "type": "secret", "label": "l"}]}])");
  // The core can't make a folder of this name for the project "blocked", since a file has taken
  // it.
  home.write("Downloads/Quivane/blocked", "a person's own file");
  core.emplace(home.path());
  // The worker kills itself as soon as it runs, so "crashed" tells that the start got past the
  // checks. The other results come from a run whose worker did not get that far.
  const auto end_with = [&](const std::string& name, const std::string& settings) {
    const std::string id = create_project(name, "killed", settings);
    start(id);
    return wait_for_end(id);
  };
  EXPECT_EQ(end_with("keyless", "{}"), "failed run.refused");
  EXPECT_EQ(end_with("blocked", R"({"key": "abc"})"), "failed transfer.folder_unwritable");
  EXPECT_EQ(end_with("ready", R"({"key": "abc"})"), "crashed run.worker_crashed");
}

TEST_F(Runs, RefusalOfQueuedRun) {
  core.emplace(home.path());
  const std::string one = create_project("one", "files");
  const std::string two = create_project("two", "stoppable");
  const std::string three = create_project("three", "stoppable");
  const std::string four = create_project("four", "stoppable");
  // The third project needs a checkpoint from an earlier run, so that there is something which a
  // refusal could lose.
  start(three);
  wait_until([&] { return exists(file("three", "ready")); });
  stop(three);
  EXPECT_EQ(wait_for_end(three), "stopped None");
  // The first two take the places, and the other two wait. Asking to resume does no harm where
  // there is nothing to continue.
  for (const std::string& id : {one, two, three, four}) {
    start(id, R"({"resume": true})");
  }
  // The requirement changes while two projects wait, so it has to be checked again when their turn
  // comes. The end of the first run brings that about: the third is refused, which frees the place
  // for the fourth, and that is refused too.
  write_plugin(home, "install/plugins/site",
               R"("requires": [{"kind": "executable", "name": "muxer", "label": "why"}])");
  ask("POST /api/plugins/refresh");
  home.write(file("one", "go"), "");

  EXPECT_EQ(wait_for_end(four), "failed run.refused");
  EXPECT_EQ(wait_for_end(three), "failed run.refused");
  const Json run = ask("GET /api/projects/" + three)["run"];
  EXPECT_THAT(to_text(run["error_params"]["reason"]), HasSubstr("muxer"));
  EXPECT_EQ(run["resumable"], Json(true));
  // A direct start is refused with the same reason as the queued one. It creates no run, so the
  // project still shows the earlier one.
  EXPECT_EQ(start(three)["detail"], run["error_params"]["reason"]);
  EXPECT_EQ(status, 409);
  EXPECT_EQ(ask("GET /api/projects/" + three)["run"], run);
  qv_core::storage::Database db = qv_core::storage::open_core_db(home.path() / "install");
  // Two entries are from the queue and one from the direct start. The query below finds two runs,
  // since the direct start made none.
  EXPECT_EQ(table(db, "SELECT COUNT(*) FROM core_journal WHERE key = 'run.refused'"), "3\n");

  // Only the third had left anything to continue.
  EXPECT_EQ(table(db, "SELECT resumable FROM run WHERE error_key = 'run.refused' ORDER BY rowid"), "1\nNone\n");
}

/// Counts that the pool has made before a file was discarded may arrive after later ones.
TEST_F(Runs, CountsWhileFilesAreDiscarded) {
  core.emplace(home.path());
  const std::string id = create_project("one", "one_by_one");
  const std::string run = "GET /api/runs/" + to_text(start(id)["id"]);
  wait_until([&] { return exists(file("one", "")); });
  // Round n lets file n land while the file before it is discarded. In round 3, f0 to f2 are gone
  // in the end, so the total is 4 and one file is done. Round 0 discards "f-1", which doesn't
  // exist.
  for (int n = 0; n < 100; ++n) {
    home.write(file("one", fmt::format("go{}", n)), "");
    // Waits between 0 and 4.8 ms, so that the discard meets the landing at varying moments.
    std::this_thread::sleep_for(std::chrono::microseconds(200 * (n % 25)));
    ask("POST /api/projects/" + id + "/items/discard", fmt::format(R"({{"keys": ["f{}"]}})", n - 1));
    wait_until([&] {
      const Json counts = ask(run)["counts"];
      return counts["total"] == Json(n + 1) && counts["done"] == Json(1);
    });
  }
}

/// Missing files aren't fetched again, so only the journal tells a person who waits for them.
TEST_F(Runs, MissingFilesInJournal) {
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{WITH_ODD_DISKS});
  const fs::path folder = file("ignores-case", "all");
  const std::string id = create_project("one", "nothing", "{}", folder);
  const auto run = [&] {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
  };
  // The first run creates the folder and the project's database, which the test then fills. The
  // worker does nothing, so whatever the journal says comes from the core.
  run();
  qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
  // One transaction for more than 20,000 records. With a commit for each of them, this would take
  // far longer.
  db.transaction([&] {
    const auto add = [&](const std::string& name) {
      db.execute(
          "INSERT INTO item (key, plugin_id, state, path, created_at, updated_at) VALUES (?1, 'site', ?2, ?1, '', '')",
          name, qv_core::storage::ItemState::DONE);
    };
    for (int n = 0; n < 20'000; ++n) {
      const std::string name = fmt::format("{}/{}.jpg", n % 10, n);
      add(name);
      home.write(folder / name, "");
    }
    // The record has one character for the umlaut, while the file's name below has a "u" and a
    // combining mark. The two are equal once normalized, so the file must not count as missing.
    add("0/\u00fc.jpg");
    home.write(folder / "0/u\u0308.jpg", "");  // as some disks list that name
    // The file "x" doesn't exist, but its record belongs to another plug-in, so it must not appear
    // in the number at the end.
    db.execute(
        "INSERT INTO item (key, plugin_id, state, path, created_at, updated_at) VALUES ('x', 'other', ?1, 'x', '', '')",
        qv_core::storage::ItemState::DONE);
  });
  // In this folder, a name that differs in case alone is the same file, so the journal has to stay
  // empty.
  fs::rename(folder / "2/2.jpg", folder / "2/2.JPG");
  run();
  EXPECT_EQ(journal(id), "");
  fs::rename(folder / "3", home.path() / "moved");
  fs::remove(folder / "4/4.jpg");
  run();
  // The moved folder held every tenth of the 20,000 files, which is 2000, and 4.jpg makes 2001.
  EXPECT_EQ(journal(id), "run.files_missing {'count': 2001}\n");
}

/// Many files are put on record in several transactions. Here, the first takes long, and the second fails.
TEST_F(Runs, CountsAfterFailedDiscard) {
  core.emplace(home.path());
  const std::string id = create_project("one", "files");
  start(id);
  wait_until([&] { return exists(file("one", "")); });
  home.write(file("one", "go"), "");
  EXPECT_EQ(wait_for_end(id), "completed None");
  qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
  // Triggers are part of the database file, so they also act on the core's own connection. This
  // one counts to two million while the record of a.txt changes.
  db.execute(R"(CREATE TRIGGER slow AFTER UPDATE ON item WHEN new.key = 'a.txt' BEGIN
      SELECT (WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 2000000)
              SELECT SUM(n) FROM number); END)");
  db.execute(R"(CREATE TRIGGER refusal BEFORE UPDATE ON item WHEN new.key = 'b.txt' BEGIN
      SELECT RAISE(ABORT, 'no'); END)");
  // The thousand keys in between match no record. They put enough distance between a.txt and b.txt
  // that the two are changed in separate transactions.
  std::string keys = R"("a.txt")";
  for (int n = 0; n < 1000; ++n) {
    keys += fmt::format(R"(, "a.txt {}")", n);
  }
  ask("POST /api/projects/" + id + "/items/discard", fmt::format(R"({{"keys": [{}, "b.txt"]}})", keys));
  EXPECT_EQ(status, 500);
  // The request fails, but the first transaction has been committed: a.txt is discarded and b.txt
  // is still done. The count has to follow what is on record, not the answer.
  EXPECT_EQ(ask("GET /api/projects/" + id)["run"]["counts"]["done"], Json(1));
}

TEST_F(Runs, ErrorsOfPluginScript) {
  core.emplace(home.path());
  const std::string id = create_project("one", "");
  // `error` is what follows the fixed sentence in the run's error, and `logged` is what the core's
  // log must hold. In the case with atexit, "bye" is printed after the traceback, so the last line
  // of the output isn't the exception. Its message has several lines, of which the first is kept.
  const struct {
    const char* script;
    const char* error;
    const char* logged;
  } cases[] = {
      {"import no_such_module", ": ModuleNotFoundError: No module named 'no_such_module'", ""},
      {"from qv_sdk import *", "", "its script ended without a call of serve()"},
      {"import sys; sys.exit(3)", "", "it ended with exit code 3"},
      {"import atexit, sys; atexit.register(lambda: print('bye', file=sys.stderr)); raise OSError('no\\n\\nlibrary')",
       ": OSError: no", ""},
      {"def discover(:", ": SyntaxError: invalid syntax", ""},
  };
  std::string reason;
  const auto run = [&] { return ask("GET /api/projects/" + id)["run"]; };
  for (const auto& [script, error, logged] : cases) {
    // The core keeps running, so it must read the script anew for each run.
    home.write("install/plugins/site/worker.py", script);
    start(id);
    EXPECT_EQ(wait_for_end(id), "failed run.core_error");
    reason = fmt::format("worker exited before saying anything{}", error);
    EXPECT_EQ(run()["error_params"], Json(JsonObject{{"error", "HandshakeError"}, {"detail", reason}}));
    EXPECT_THAT(core->log(), HasSubstr(logged));
  }
  // The new core knows of the run from its records alone, and has to make the same sentence of the
  // last case from them.
  core.reset();
  core.emplace(home.path());
  EXPECT_EQ(run()["error_text"], Json("The plugin ran into an error (HandshakeError): " + reason));
}

TEST_F(Runs, SettingsChangeDuringRun) {
  write_plugin_that_reads_settings(R"({"owner": "plugin:site", "keys": ["quality"]})");
  core.emplace(home.path());
  std::vector<std::string> ids;
  Json last;
  for (const char* name : {"one", "two", "three", "four"}) {
    ids.push_back(create_project(name, ""));
    last = start(ids.back());
  }
  // Two projects run, so the third is at position 1 and the fourth at 2.
  EXPECT_EQ(last["position"], Json(2));
  // The change below must come after the worker has read its settings, or it would prove nothing
  // about a running plug-in.
  wait_until([&] { return exists(file("one", "rpc_result")); });
  ask("PATCH /api/settings/plugin:site", R"({"values": {"quality": 5}})");
  wait_until([&] { return exists(file("one", "settings_changed{'quality': 5}")); });

  // With the third project out of the queue, the place that the higher limit opens must go to the
  // fourth. The list is read right after the change, so the run has to begin within that request.
  ask("DELETE /api/projects/" + ids[2] + "/queue");
  EXPECT_EQ(status, 204);
  ask("PATCH /api/settings/core", R"({"values": {"max_runs": 3}})");
  const JsonArray runs = ask("GET /api/runs")["runs"].as<JsonArray>();
  ASSERT_EQ(runs.size(), 3);
  EXPECT_EQ(to_text(runs[2]["project_id"]), ids[3]);
}

TEST_F(Runs, SettingsOfNewPlugin) {
  write_plugin_that_reads_settings(R"({"owner": "plugin:late", "keys": ["user"]})");
  core.emplace(home.path());
  // This run asks for a setting of a plug-in that isn't installed yet. It has to hear of the value
  // once the plug-in is there and a person sets it.
  start(create_project("one", ""));
  wait_until([&] { return exists(file("one", "rpc_result")); });

  // Installs the plug-in or changes the type of its field "user", and returns what it still lacks.
  // The plug-in is expected to be the first in the list.
  const auto refreshed_with = [&](const std::string& type) {
    write_plugin(home, "install/plugins/late", R"("requires": [{"kind": "setting", "id": "user"}],
      "global_settings": [{"id": "s", "label": "l", "fields": [
        {"id": "user", "type": ")" + type + R"(", "label": "l", "level": "basic", "apply": "live"},
        {"id": "key", "type": "secret", "label": "l", "level": "basic", "apply": "live"}]}])");
    return repr(ask("POST /api/plugins/refresh")["plugins"].as<JsonArray>().at(0)["unmet"]);
  };
  const auto save = [&](const std::string& values) {
    return repr(ask("PATCH /api/settings/plugin:late", R"({"values": )" + values + "}"));
  };
  const auto form = [&] { return repr(ask("GET /api/settings")["owners"].as<JsonArray>().at(2)); };
  home.write("install/plugins/late/worker.py", R"(
from qv_sdk import *
class Late(Plugin):
 def discover(self, ctx):
  ctx.log("values", ctx.app_settings("late", ["user", "key"]))
serve(Late())
)");
  EXPECT_THAT(refreshed_with("text"), HasSubstr("setting 'user' is not set"));
  EXPECT_THAT(form(), HasSubstr("'owner': 'plugin:late'"));
  // The answer names the secret among the changes but leaves out its value.
  EXPECT_EQ(save(R"({"user": "me", "key": "S3CRET"})"), "{'changed': ['key', 'user'], 'values': {'user': 'me'}}");
  // The worker asked for "user" alone, so the key, which was saved in the same request, isn't in
  // the name of the file.
  wait_until([&] { return exists(file("one", "settings_changed{'user': 'me'}")); });
  // The secret must not be readable in the table of settings. The plug-in's own run, below, still
  // gets it in full.
  EXPECT_EQ(qv_core::storage::open_core_db(core->install_dir)
                .value<std::int64_t>("SELECT count(*) FROM setting WHERE value LIKE '%S3CRET%'"),
            0);
  const Json late = ask("POST /api/projects", R"({"name": "late", "sources": ["x"], "plugin_id": "late"})");
  start(to_text(late["id"]));
  EXPECT_EQ(wait_for_end(to_text(late["id"])), "completed None");
  EXPECT_EQ(journal(to_text(late["id"])), "values {'user': 'me', 'key': 'S3CRET'}\n");

  // What is stored outlasts each change of the form, and a manifest that doesn't load leaves the last one.
  EXPECT_EQ(refreshed_with("integer"), "[]");
  EXPECT_THAT(form(), testing::AllOf(HasSubstr("'values': {'user': 'me'}"), HasSubstr("'type': 'integer'")));
  home.write("install/plugins/late/plugin.json", "{");
  ask("POST /api/plugins/refresh");
  // The broken manifest leaves the form with the integer in force, so a text is refused and 5 is
  // accepted.
  EXPECT_THAT(save(R"({"user": "you"})"), HasSubstr("user: expected a number, got 'you'"));
  EXPECT_EQ(save(R"({"user": 5})"), "{'changed': ['user'], 'values': {'user': 5}}");
}

TEST_F(Runs, HomeFolderInSettings) {
  // The same field serves as a project's setting and as one of the whole plug-in. The latter also
  // needs a level and a way to apply it, which `more` adds.
  const auto form = [](const std::string& more) {
    return R"([{"id": "s", "label": "l", "fields": [{"id": "x", "label": "l", "type": "dir")" + more + "}]}]";
  };
  write_plugin(home, "install/plugins/site",
               fmt::format(R"("settings_schema": {}, "global_settings": {})", form(""),
                           form(R"(, "level": "basic", "apply": "live")")));
  home.write("install/plugins/site/worker.py", R"(
from qv_sdk import *
class Site(Plugin):
 def discover(self, ctx):
  ctx.log("values", ctx.app_settings("site", ["x"]) | {"own": ctx.settings["x"]})
serve(Site())
)");
  core.emplace(home.path());
  // The value is kept as the person typed it, with the tilde and the space. Both are resolved when
  // a plug-in reads it, so "~/Films " becomes the folder Films in the home folder.
  EXPECT_EQ(repr(ask("PATCH /api/settings/plugin:site", R"({"values": {"x": "~/Films "}})")["values"]),
            "{'x': '~/Films '}");
  const std::string id = create_project("one", "", R"({"x": " ~/Albums"})");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(journal(id), fmt::format("values {{'x': '{0}/Films', 'own': '{0}/Albums'}}\n", home.path().string()));
}

/// A run waits for its records. The test locks them as a person's SQLite browser does, or a backup.
TEST_F(Runs, LockedProjectDatabase) {
  core.emplace(home.path());
  const std::vector<std::string> ids = {create_project("one", "one_by_one"), create_project("two", "one_by_one")};
  std::vector<qv_core::storage::Database> locked;
  for (const std::string& id : ids) {
    start(id);
    // Starting a run writes to its database as well, so the lock has to wait until that is over.
    wait_until([&] { return ask("GET /api/projects/" + id)["run"]["state"] == Json("running"); });
    locked.push_back(qv_core::storage::open_project_db(home.path() / "install/projects" / id));
    // Takes the lock for writing and holds it until the transaction ends, so the core can't record
    // the file that lands next.
    locked.back().execute("BEGIN IMMEDIATE");
  }
  home.write(file("one", "go0"), "");
  home.write(file("two", "go0"), "");
  // Longer than a write waits for a lock, so that the core has failed with one at least once
  // before the test goes on.
  std::this_thread::sleep_for(std::chrono::milliseconds(qv_core::storage::BUSY_TIMEOUT_MS + 500));

  const auto stop_time = std::chrono::steady_clock::now();
  stop(ids[1]);
  EXPECT_EQ(wait_for_end(ids[1]), "failed run.core_error");  // what has landed isn't on record
  // The stop must not wait for the lock as long as a write does, or a person would see it hang.
  EXPECT_LT(std::chrono::steady_clock::now() - stop_time, std::chrono::milliseconds(qv_core::storage::BUSY_TIMEOUT_MS));

  locked[0].execute("ROLLBACK");
  // The file landed while the database was locked. That it counts now shows that the core has
  // tried again and not dropped it.
  wait_until([&] { return ask("GET /api/projects/" + ids[0])["run"]["counts"]["done"] == Json(1); });
  stop(ids[0]);
  EXPECT_EQ(wait_for_end(ids[0]), "stopped None");
}

TEST_F(Runs, LockedCoreDatabase) {
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.1"});
  ask("PATCH /api/settings/core", R"({"values": {"max_runs": 1}})");
  const std::string running = create_project("one", "files");
  const std::string waiting = create_project("two", "files");
  start(running);
  start(waiting);
  wait_until([&] { return ask("GET /api/projects/" + running)["run"]["state"] == Json("running"); });
  qv_core::storage::Database db = qv_core::storage::open_core_db(home.path() / "install");
  db.execute("BEGIN IMMEDIATE");
  home.write(file("one", "go"), "");
  // The end of the run can't be written yet, but the core has to report it from memory.
  EXPECT_EQ(wait_for_end(running), "completed None");
  // The start of the next run must be recorded, too. As that fails, the project keeps its place in
  // the queue.
  EXPECT_EQ(ask("GET /api/projects/" + waiting)["queued_position"], Json(1));

  db.execute("ROLLBACK");
  ask("POST /api/projects/" + running + "/items/discard", R"({"keys": ["a.txt"]})");  // before the next late write
  wait_until([&] { return ask("GET /api/projects/" + waiting)["run"]["state"] == Json("running"); });
  EXPECT_EQ(table(db, "SELECT result FROM run ORDER BY started_at, rowid"), "'completed'\nNone\n");
  // Two files landed and one was discarded since. The late write of the run's end must not bring
  // back the 2.
  EXPECT_EQ(table(db, "SELECT files_count FROM project WHERE name = 'one'"), "1\n");
}

/// The first list after a start may have to count what thousands of projects hold. Here, another program delays it, and
/// the list must still show that the run has ended.
TEST_F(Runs, EndDuringListOfProjects) {
  core.emplace(home.path());
  const std::string earlier = create_project("earlier", "unknown_group");
  start(earlier);
  wait_for_end(earlier);
  core->stop();
  // Without these stored counts, the next core has to open the earlier project's database to make
  // the list.
  qv_core::storage::open_core_db(home.path() / "install").execute("DELETE FROM setting WHERE owner = 'run-counts'");
  qv_core::storage::Database records(home.path() / "install/projects" / earlier / qv_core::storage::PROJECT_DB_NAME);
  // Keeps readers out as well, so the list hangs at this project until the test closes the
  // connection.
  records.execute("PRAGMA locking_mode = EXCLUSIVE");
  records.execute("BEGIN IMMEDIATE");

  core.emplace(home.path());
  const std::string id = create_project("one", "files");
  start(id);
  wait_until([&] { return ask("GET /api/projects/" + id)["run"]["state"] == Json("running"); });
  Client window = core->client();
  // Sends the request without waiting for its answer, since that can't come before the lock is
  // gone. The pause below lets the core begin the list while the run is still going.
  window.send_request("GET /api/projects");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  home.write(file("one", "go"), "");
  EXPECT_EQ(wait_for_end(id), "completed None");
  records.close();
  // The list was begun before the run ended and is answered after that. An old state in it would
  // stay on the screen, as the event of the end has already passed.
  EXPECT_EQ(read_json(window.receive().body)["projects"].as<JsonArray>().at(1)["run"]["state"], Json("finished"));
}

/// Ctrl-C in a terminal sends such a signal.
TEST_F(Runs, StopOnSignalToProcessGroup) {
  // exec keeps the process id, and setsid makes that process the leader of a new group. The signal
  // can then go to the core and its workers without hitting the test itself.
  const fs::path program = home.write("core.sh", "#!/bin/sh\nexec setsid " + PROGRAM + " \"$@\"\n");
  fs::permissions(program, fs::perms::owner_all);
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"PATH=/usr/bin:/bin"}, program);
  const std::string id = create_project("one", "stoppable");
  start(id);
  wait_until([&] { return exists(file("one", "ready")); });
  // A negative id stands for the whole group, so the workers get the signal along with the core.
  kill(-core->process.id(), SIGINT);
  EXPECT_EQ(core->process.wait().code, 0);
  // The worker has to outlive the signal and wait for the core's word, or it would lose its chance
  // to leave in order.
  EXPECT_TRUE(exists(file("one", "in order")));
  qv_core::storage::Database db = qv_core::storage::open_core_db(home.path() / "install");
  EXPECT_EQ(table(db, "SELECT result, resumable FROM run"), "'stopped' 1\n");
  EXPECT_THAT(qv_sdk::read_file(home.path() / "install/queue.json"), HasSubstr(R"("active": true)"));
}

TEST_F(Runs, NextCoreWaitsForWorkersOfLast) {
  core.emplace(home.path());
  start(create_project("one", "frozen"));
  wait_until([&] { return exists(file("one", "ready")); });
  // The worker has halted itself with SIGSTOP, so it can't follow a request to leave, and the core
  // has to wait for it.
  const pid_t worker = core->children()["--run-worker"].at(0);
  core->parent_pipe.writing = {};  // it frees its port at once, and gives the worker its time to leave
  const RunningCore next(home.path());
  // Signal 0 sends nothing and only tells whether the process exists. The next core listens by
  // now, so the worker must have gone before that.
  EXPECT_NE(kill(worker, 0), 0);
  EXPECT_EQ(core->process.wait().code, 0);
}

TEST_F(Runs, InvalidFramesAndFrozenWorker) {
  core.emplace(home.path());
  const std::string garbage = create_project("garbage", "garbage");
  const std::string frozen = create_project("frozen", "frozen");
  start(garbage);
  const std::string relay = "/api/runs/" + to_text(start(frozen)["id"]) + "/relay";
  EXPECT_EQ(wait_for_end(garbage), "failed run.core_error");
  const Json run = ask("GET /api/projects/" + garbage)["run"];
  // The worker reports "completed" before the invalid frame, yet the run counts as failed. The 300
  // items that came earlier stay on record.
  EXPECT_EQ(repr(run["error_params"]["error"]), "'ProtocolError'");
  EXPECT_EQ(repr(run["counts"]["pending"]), "300");  // what came before it

  wait_until([&] { return exists(file("frozen", "ready")); });
  {
    Client viewer = core->client();
    viewer.ask("GET " + relay);
    const std::string payload = R"({"p": ")" + std::string(1 << 20, 'x') + "\"}";
    // The frozen worker reads nothing, so messages of a megabyte each pile up until the core
    // refuses one with 409. Without such a limit, this loop wouldn't end.
    do {
      ask("POST " + relay, payload);
    } while (status == 204);
    EXPECT_EQ(status, 409);
    core->client().ask("GET " + relay);
  }
  // SIGKILL also ends a process that is halted. The worker wrote its id into "ready" before it
  // froze.
  kill(std::stoi(qv_sdk::read_file(file("frozen", "ready"))), SIGKILL);
  EXPECT_EQ(wait_for_end(frozen), "crashed run.worker_crashed");
  EXPECT_EQ(core->stop().code, 0);
}

TEST_F(Runs, QuestionToPerson) {
  core.emplace(home.path());
  const std::string id = create_project("one", "asking");
  const std::string relay = "/api/runs/" + to_text(start(id)["id"]) + "/relay";
  Client viewer = core->client();
  EXPECT_EQ(viewer.ask("GET " + relay).status, 200);
  // Cuts the six characters of "data: " and the end of the line. The view points into a temporary
  // string, which lives until the end of this statement, so the parsing must not move to the next
  // one.
  const Json question = read_json(before_first(std::string_view(viewer.chunk().value()).substr(6), "\n"));
  EXPECT_EQ(to_text(question["question"]), "why?");
  const std::string page = qv_sdk::read_file(fs::path(TESTS_DIR).parent_path() / "API.md");
  std::smatch answer;
  // Takes the example answer from the documentation and replaces nothing but the id of the
  // question, so the test fails if the example no longer works. The dot matches no line break, so
  // the answer has to be on one line there.
  ASSERT_TRUE(std::regex_search(page, answer, std::regex("```json\n(.*\"ask_id\": \")[^\"]+(.*)\n```")));
  ask("POST " + relay, answer[1].str() + to_text(question["ask_id"]) + answer[2].str());
  EXPECT_EQ(status, 204);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(journal(id), "answer {'text': '1234'}\n");
  while (viewer.chunk()) {  // the stream ends with the run
  }
  ask("GET " + relay);
  EXPECT_EQ(status, 404);
}

}  // namespace
