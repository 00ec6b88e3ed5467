#pragma once

#include <fmt/core.h>

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "bench/measuring.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

/// A core with one project, whose plug-in runs these lines in `discover`. All of its files are in a new folder in
/// `parent`.
class TestProject {
 public:
  explicit TestProject(const std::string& lines,
                       const std::filesystem::path& parent = std::filesystem::temp_directory_path(),
                       const std::vector<std::string>& environment = {})
      : home_(parent) {
    write_plugin(home_, "install/plugins/site");
    home_.write("install/plugins/site/worker.py",
                "from qv_sdk import *\nclass Site(Plugin):\n def discover(self, ctx):\n" + lines + "\nserve(Site())\n");
    core_.emplace(home_.path(), std::vector<std::string>(), environment);
    const auto project =
        ask("POST /api/projects", R"({"name": "P", "sources": ["site.example"], "plugin_id": "site"})");
    id_ = project["id"].as<std::string>();
    destination_ = project["destination"].as<std::string>();
  }

  std::filesystem::path plugin_dir() const { return home_.path() / "install/plugins/site"; }
  std::filesystem::path project_dir() const { return home_.path() / "install/projects" / id_; }
  const std::filesystem::path& destination() const { return destination_; }
  Client client() const { return core_->client(); }

  /// Returns the project's path in the core's API.
  std::string path() const { return "/api/projects/" + id_; }

  /// For other programs that request something of the project: its address, and the header that they need.
  std::string address() const { return fmt::format("http://127.0.0.1:{}{}", core_->port, path()); }
  std::string authorization() const { return "Authorization: Bearer " + core_->token; }

  /// Runs the project. Returns the seconds from the request to the end of the run.
  double run() {
    Client events = core_->client();
    events.ask("GET /api/events");
    const auto start_time = std::chrono::steady_clock::now();
    ask("POST /api/projects/" + id_ + "/run");
    while (events.chunk().value().find("event: run.finished") == std::string::npos) {
    }
    return seconds_since(start_time);
  }

  /// Returns the most memory that the core has had, in MB.
  double memory() const { return megabytes_of(core_->process.id(), "VmHWM:"); }

 private:
  qv_sdk::text::Json ask(const std::string& request, const std::string& body = "") {
    return qv_sdk::text::read_json(core_->client().ask(request, "", body).body);
  }

  const TemporaryFolder home_;
  std::optional<RunningCore> core_;
  std::string id_;
  std::filesystem::path destination_;
};
