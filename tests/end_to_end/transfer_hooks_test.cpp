// What a plug-in's hooks decide about a file, and what the plug-in and its pump report of the progress.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_sdk/text/split.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

TEST_F(Transfers, HookVerdicts) {
  write_plugin(home, "install/plugins/site", R"("settings_schema": [{"use": "sdk:transfer"}],
                                                "i18n": {"en": {"too.small": "Too small"}})");
  struct Case {
    std::string name;
    std::vector<Handler> handlers;
    std::string known;
    std::string row;
    std::string offsets = "0";
  };
  const Handler busy = response("503 Service Unavailable");
  const std::vector<Case> cases = {
      {"renamed",
       {whole_file('A')},
       "on_headers='Download(\"album/\" + view.headers[\"etag\"].strip(chr(34)))'",
       "'done' 'album/A' 200000"},
      {"renamed-out", {whole_file('A')}, "on_headers='Download(\"../x\")'", "'failed' None None"},
      {"unwanted",
       {whole_file('A')},
       "on_headers='Abort(\"too.small\") if view.content_length == 200000 else None'",
       "'filtered' None None"},
      {"unwanted-rest",
       {cut_off(), rest_of_file('A')},
       "on_headers='Abort() if view.status == 206 else None'",
       "'filtered' None None",
       "0 84464"},
      {"continued",  // a response with the rest may lack the headers that name the file
       {cut_off(), rest_of_file('A')},
       "on_headers='Download(\"named\") if view.status == 200 else None'",
       "'done' 'named' 200000",
       "0 84464"},
      {"unnamed",  // a page doesn't name the film, whose beginning stays
       {cut_off(), response("200 OK", "Content-Type: text/html\r\n", "<html>")},
       "on_headers='Download(\"film.mkv\" if \"etag\" in view.headers else \"film\")'",
       "'failed' None None",
       "0 84464"},
      {"login.png",  // the headers of a web page say nothing of the picture
       {cut_off(), response("200 OK", "Content-Type: text/html\r\n", "<html>")},
       "on_headers='Abort(\"too.small\") if view.content_length < 50000 else None'",
       "'failed' None None",
       "0 84464"},
      {"raises", {whole_file('A')}, "on_headers='1/0', on_body='1/0'", "'done' 'raises' 200000"},
      {"kept",
       {whole_file('A')},
       "on_body='Keep() if view.path.read_bytes()[:1] == b\"A\" and view.size == 200000 and "
       "view.path.name == \"kept\" else Drop()'",
       "'done' 'kept' 200000"},
      {"dropped", {whole_file('A')}, "on_body='Drop(\"too.small\")'", "'filtered' None None"},
      {"given-up", {busy, whole_file('A')}, "on_refusal='GiveUp()'", "'failed' None None"},
      {"later",
       {response("503 Service Unavailable", "Retry-After: 99999\r\n"), whole_file('A')},
       "on_refusal='RetryLater(1)'",
       "'done' 'later' 200000",
       "0 0"},
      {"host-paused",
       {busy, busy, whole_file('A')},
       "on_refusal='HoldHost(1) if view.attempt < 3 else GiveUp()'",
       "'done' 'host-paused' 200000",
       "0 0 0"},
      {"undecided", {busy, whole_file('A')}, "on_refusal='1/0'", "'done' 'undecided' 200000", "0 0"},
  };
  std::string lines;
  for (const Case& one : cases) {
    respond("/" + one.name, one.handlers);
    lines += fmt::format("want('{}', '{}', {})\n", one.name, site.address("/" + one.name), one.known);
  }
  write_script("all", lines);
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  const std::string rows = items(id);
  for (const Case& one : cases) {
    EXPECT_THAT(rows, HasSubstr(fmt::format("'{}' {}\n", one.name, one.row)));
    EXPECT_EQ(requested_offsets(site, "/" + one.name), one.offsets) << one.name;
  }
  EXPECT_EQ(files("all"),
            "album/A: A\nfilm.mkv.part: broken\nhost-paused: A\nkept: A\nlater: A\nlogin.png.part: broken\nnamed: "
            "A\nraises: A\n"
            "undecided: A\n");
  EXPECT_THAT(journal(id), testing::ContainsRegex("too.small [^\n]*'key': 'dropped'"));

  // All that has been decided stays so; only what has failed is tried again.
  const std::size_t requests_before = site.requests().size();
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(site.requests().size() - requests_before, 4);
}

/// A class in place of an object is a verdict, too. Others are logged, at most 20 times for each hook.
TEST_F(Transfers, InvalidHookVerdicts) {
  respond("/x?token", {whole_file('A')});
  write_script("all", fmt::format(R"(
want("aborted", "{0}", on_headers="Abort")
want("dropped", "{0}", on_body="Drop")
want("agreed", "{0}", on_headers="Download", on_body="Keep")
for n in range(30):
 want(str(n), "{0}", on_headers="Drop", on_body="False")
)",
                                  site.address("/x?token")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  const std::string rows = items(id);
  EXPECT_THAT(rows, HasSubstr("'aborted' 'filtered' None None\n"));
  EXPECT_THAT(rows, HasSubstr("'dropped' 'filtered' None None\n"));
  EXPECT_THAT(repr(ask("GET /api/projects/" + id + "/journal")), HasSubstr("'text': 'Left out by the plugin: x'"));
  EXPECT_EQ(std::distance(fs::directory_iterator(file("all", "")), {}), 31);

  // A run may have many files, and the log holds what else has happened.
  const std::string log = core->log();
  EXPECT_THAT(
      log, testing::ContainsRegex("project 'all' has begun a run(.|\n)*project 'all' has completed: 31 new files\n"));
  const std::pair<std::string, std::string> faults[] = {
      {"on_headers answered <class 'qv_sdk.body.Drop'> for ", "not a verdict (Download | Abort | None); fetching"},
      {"on_body answered False for ", "not a verdict (Keep | Drop | None); keeping"}};
  for (const auto& [value, fault] : faults) {
    EXPECT_THAT(log, HasSubstr(fault));
    const auto has_fault = [&](std::string_view line) { return contains(line, value); };
    EXPECT_EQ(std::ranges::count_if(split(log, "\n"), has_fault), 20) << value;
  }
  EXPECT_THAT(log, Not(HasSubstr("?token")));
}

/// `on_body` may wait for a slot, and `on_headers` may not.
TEST_F(Transfers, HooksThatUseTheNetwork) {
  respond("/x", {whole_file('A')});
  write_script("all", fmt::format(R"--(
import __main__
def without_wait(view):
 try:
  pump.gates.slot("127.0.0.1")
 except RuntimeError as error:
  return Download("named/" + view.key) if "on_headers can't wait" in str(error) else None
def with_wait(view):
 with pump.gates.slot("127.0.0.1"):
  return Keep()
__main__.without_wait, __main__.with_wait = without_wait, with_wait
for n in range(40):
 want(str(n), "{}", on_headers="without_wait(view)", on_body="with_wait(view)")
)--",
                                  site.address("/x")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(std::distance(fs::directory_iterator(file("all", "named")), {}), 40);
}

/// A plug-in that is slow to look at a file may be killed before it has decided. The next run asks it again.
TEST_F(Transfers, HookAfterKilledRun) {
  respond("/x", {whole_file('A')});
  const std::string url = site.address("/x");
  write_script("all", "want('x', '" + url + "', on_body='kill_worker()')");
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
  const fs::path hook_runs = home.path() / "asked";
  const std::string until_stop =
      fmt::format("[Path(\"{}\").touch() for _ in iter(ctx.raise_if_stopping, 1)]", hook_runs.string());
  write_script("all", "want('x', '" + url + "', on_body='" + until_stop + "')");
  start(id);
  wait_until([&] { return exists(hook_runs); });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  write_script("all", "want('x', '" + url + "', on_body='Drop() if view.size == 200000 else None')");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "");
  EXPECT_EQ(items(id), "'x' 'filtered' None None\n");
}

/// The progress says whether more files may be found. Otherwise, people would take the share of the files found so far
/// for that of all.
TEST_F(Transfers, ProgressWhilePluginIsFinding) {
  respond("/x", {stall});
  const std::string lines = fmt::format(R"(
want("x", "{}")
while not (ctx.destination_root / "last page").exists():
 time.sleep(0.01)
)",
                                        site.address("/x"));
  write_script("pump", lines);
  write_script("plug-in", lines + "ctx.still_finding(False)\nwhile not ctx.stopping: time.sleep(0.01)");
  start_core();
  for (const char* who : {"pump", "plug-in"}) {
    const std::string id = create_project(who, who);
    start(id);
    const auto finds = [&](bool more) { return ask("GET /api/projects/" + id)["run"]["finding"] == Json(more); };
    wait_until([&] { return finds(true); });
    home.write(file(who, "last page"), "");
    wait_until([&] { return finds(false); });
    stop(id);
    EXPECT_EQ(wait_for_end(id), "stopped None");
  }
}

}  // namespace
