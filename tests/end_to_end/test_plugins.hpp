#pragma once

#include <memory>
#include <string>
#include <vector>

#include "qv_core/plugins/harness.hpp"
#include "qv_sdk/manifest.hpp"
#include "tests/plugin_files.hpp"

/// Plug-ins for a harness to drive, and a project to run them in.
class TestPlugins {
 public:
  using Plugin = std::shared_ptr<const qv_sdk::Manifest>;

  static Plugin load(const std::filesystem::path& folder) {
    return std::make_shared<qv_sdk::Manifest>(qv_sdk::load_manifest(folder));
  }

  Plugin with_script(const std::string& script) {
    const std::filesystem::path id = "plugin-" + std::to_string(++count_);
    folder_.write(id / "worker.py", script);
    return load(write_plugin(folder_, id));
  }

  /// `methods` is the body of a class derived from `Plugin`, and begins with a line break. It can use `os`, `sys`,
  /// `time` and all of `qv_sdk`.
  Plugin with_methods(const std::string& methods) {
    return with_script("import os, sys, time; from qv_sdk import *\nclass Tested(Plugin):" + methods +
                       "\nserve(Tested())\n");
  }

  /// `lines` is the body of `discover(self, ctx)`. It begins with a line break, and is indented by two blanks or more.
  Plugin discovering(const std::string& lines) { return with_methods("\n def discover(self, ctx):" + lines); }

  qv_sdk::commands::Start start_command(std::vector<std::string> sources = {}) const {
    return {.run_id = "run-1",
            .project_dir = folder_.path() / "project",
            .destination_root = folder_.path() / "files",
            .sources = std::move(sources)};
  }

 private:
  TemporaryFolder folder_;
  int count_ = 0;
};

/// Starts a run in the harness's worker, and returns its result at its end.
inline qv_core::awaitable<qv_core::plugins::RunResult> run_to_end(qv_core::plugins::WorkerHarness& harness,
                                                                  qv_sdk::commands::Start command) {
  const auto conversation = [&]() -> qv_core::awaitable<qv_core::plugins::RunResult> {
    harness.start(command);
    co_return co_await harness.collect();
  };
  co_return co_await harness.within(conversation());
}
