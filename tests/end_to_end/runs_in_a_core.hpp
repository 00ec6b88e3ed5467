#pragma once

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

/// A fixture for projects of a plug-in "site", which the test writes, and their runs over HTTP. The test starts the
/// core.
class RunsInACore : public testing::Test {
 protected:
  using Json = qv_sdk::text::Json;

  Json ask(const std::string& request, const std::string& body = "") {
    const Answer answer = core->client().ask(request, "", body);
    status = answer.status;
    return answer.body.empty() ? Json() : qv_sdk::text::read_json(answer.body);
  }

  /// Writes the plug-in. It fetches from a web site what `offer` names. `methods` are further ones of its class.
  void fetch_from(const std::string& address, const std::string& manifest = "", const std::string& methods = "") const {
    write_plugin(home, "install/plugins/site", manifest);
    home.write("install/plugins/site/worker.py", fmt::format(R"(
from pathlib import Path
from qv_sdk import *
from qv_sdk.transfer import Pump, Wanted

class Site(Plugin):
 def discover(self, ctx):
  with Pump(ctx) as pump:
   for name in Path(__file__).with_name("names").read_text().splitlines():
    pump.submit(Wanted(name, "{}" + name, name))
{}
serve(Site())
)",
                                                             address, methods));
  }
  void offer(const std::string& names) const { home.write("install/plugins/site/names", names); }

  /// Creates a project and returns its id. `settings` is JSON. Without a `folder`, the core chooses one.
  std::string project(const std::string& name, const std::string& does, const std::string& settings = "{}",
                      const std::filesystem::path& folder = {}) {
    const std::string where = folder.empty() ? "" : fmt::format(R"(, "destination": "{}")", folder.string());
    const std::string form =
        R"({{"name": "{}", "sources": ["site.example/{}"], "plugin_id": "site", "settings": {}{}}})";
    return to_text(ask("POST /api/projects", fmt::format(fmt::runtime(form), name, does, settings, where))["id"]);
  }
  Json start(const std::string& id, const std::string& body = "") {
    return ask("POST /api/projects/" + id + "/run", body);
  }
  void stop(const std::string& id) {
    ask("POST /api/runs/" + to_text(ask("GET /api/projects/" + id)["run"]["id"]) + "/stop");
  }
  std::filesystem::path file(const std::string& name, const std::string& of) const {
    return home.path() / "Downloads/Quivane" / name / of;
  }

  /// Waits for the end of the project's latest run. Returns its result and the key of its error.
  std::string end_of(const std::string& id) {
    Json run;
    wait_until([&] { return (run = ask("GET /api/projects/" + id)["run"])["state"] == Json("finished"); });
    return to_text(run["result"]) + ' ' + to_text(run["error_key"]);
  }
  std::string journal(const std::string& id) {
    const Json answer = ask("GET /api/projects/" + id + "/journal");
    std::string lines;
    for (const Json& line : answer["entries"].as<qv_sdk::text::JsonArray>()) {
      lines += fmt::format("{} {}\n", to_text(line["key"]), repr(line["params"]));
    }
    return lines;
  }

  const TemporaryFolder home;
  std::optional<RunningCore> core;
  int status = 0;
};

/// A client's stream of events.
class Events {
 public:
  Events(const RunningCore& core, const std::string& locale) : client_(core.client()) {
    client_.ask("GET /api/events?locale=" + locale);
  }

  /// Waits for this text, and returns all that has come up to it. Throws if it doesn't come.
  std::string until(std::string_view text) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (heard_.find(text) == std::string::npos) {
      if (heard_.ends_with(": ping\n\n") && std::chrono::steady_clock::now() > deadline) {
        throw std::runtime_error(std::string(text) + " doesn't come after " + heard_);
      }
      heard_ += client_.chunk().value();
    }
    const std::size_t end = heard_.find(text) + text.size();
    std::string before = heard_.substr(0, end);
    heard_.erase(0, end);
    return before;
  }

 private:
  Client client_;
  std::string heard_;
};
