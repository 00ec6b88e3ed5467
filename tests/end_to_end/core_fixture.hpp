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

/// A fixture for a core, and for projects of a plug-in "site", which run over HTTP. The test writes the plug-in and
/// starts the core.
class CoreFixture : public testing::Test {
 protected:
  using Json = qv_sdk::text::Json;

  /// Sends a request such as "GET /api/projects" to the core. Sets `status`, and returns the body of the response.
  Json ask(const std::string& request, const std::string& body = "") {
    const HttpResponse response = core->client().ask(request, "", body);
    status = response.status;
    return response.body.empty() ? Json() : qv_sdk::text::read_json(response.body);
  }

  /// Writes a plug-in that fetches the files of `offer_files` from a web site. `methods` are further ones of its class.
  void write_site_plugin(const std::string& address, const std::string& manifest = "",
                         const std::string& methods = "") const {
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
  void offer_files(const std::string& names) const { home.write("install/plugins/site/names", names); }

  /// Creates a project and returns its id. `source` is the last step of its address, and `settings` is JSON. Without a
  /// `folder`, the core chooses one.
  std::string create_project(const std::string& name, const std::string& source, const std::string& settings = "{}",
                             const std::filesystem::path& folder = {}) {
    const std::string destination = folder.empty() ? "" : fmt::format(R"(, "destination": "{}")", folder.string());
    const std::string form =
        R"({{"name": "{}", "sources": ["site.example/{}"], "plugin_id": "site", "settings": {}{}}})";
    return to_text(
        ask("POST /api/projects", fmt::format(fmt::runtime(form), name, source, settings, destination))["id"]);
  }
  Json start(const std::string& id, const std::string& body = "") {
    return ask("POST /api/projects/" + id + "/run", body);
  }
  void stop(const std::string& id) {
    ask("POST /api/runs/" + to_text(ask("GET /api/projects/" + id)["run"]["id"]) + "/stop");
  }
  /// Returns the path of a file in the folder that the core has chosen for a project.
  std::filesystem::path file(const std::string& project, const std::string& path) const {
    return home.path() / "Downloads/Quivane" / project / path;
  }

  /// Waits for the end of the project's latest run. Returns its result and the key of its error.
  std::string wait_for_end(const std::string& id) {
    Json run;
    wait_until([&] { return (run = ask("GET /api/projects/" + id)["run"])["state"] == Json("finished"); });
    return to_text(run["result"]) + ' ' + to_text(run["error_key"]);
  }
  /// Returns the keys and parameters in the project's journal, a line each.
  std::string journal(const std::string& id) {
    const Json journal = ask("GET /api/projects/" + id + "/journal");
    std::string lines;
    for (const Json& line : journal["entries"].as<qv_sdk::text::JsonArray>()) {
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

  /// Waits for this text, and returns all that was received up to it. Throws if it doesn't come.
  std::string until(std::string_view text) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (received_.find(text) == std::string::npos) {
      if (received_.ends_with(": ping\n\n") && std::chrono::steady_clock::now() > deadline) {
        throw std::runtime_error(std::string(text) + " doesn't come after " + received_);
      }
      received_ += client_.chunk().value();
    }
    const std::size_t end = received_.find(text) + text.size();
    std::string before = received_.substr(0, end);
    received_.erase(0, end);
    return before;
  }

 private:
  Client client_;
  std::string received_;
};
