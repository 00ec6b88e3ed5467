#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <system_error>
#include <utility>

#include "qv_sdk/context.hpp"

namespace qv_sdk::transfer {

/// The two folders that a pump writes to: the destination, and its ledger's. If one of them takes nothing more, all
/// further files would fail, too, so the run ends at once. What is wrong with one file or one folder of an album only
/// costs what belongs there.
///
/// Thread-safe. Calls may block on the disk.
class PumpFolders {
 public:
  PumpFolders(std::shared_ptr<RunContext> context, std::filesystem::path destination, std::filesystem::path state)
      : context_(std::move(context)), destination_(std::move(destination)), state_(std::move(state)) {}

  /// Ends the run, with an error that names the folder, if every file would fail like this. Returns whether it has.
  bool end_run_for(const std::filesystem::filesystem_error& failure) const;

  /// For the plug-in's own thread: returns or throws what `step` does, which writes to the disk. Throws Stopped instead
  /// if its failure ends the run.
  auto write(const auto& step) const {
    try {
      return step();
    } catch (const std::filesystem::filesystem_error& failure) {
      if (end_run_for(failure)) {
        throw Stopped();
      }
      throw;
    }
  }

 private:
  /// The latest attempt to save a new file in the destination.
  struct WriteProbe {
    std::mutex mutex;
    std::chrono::steady_clock::time_point begin{};
    std::error_code failure{};
  };

  std::error_code why_unwritable(const std::error_code& failure) const;
  std::error_code save_new_file() const;

  std::shared_ptr<RunContext> context_;
  std::filesystem::path destination_;
  std::filesystem::path state_;
  std::shared_ptr<WriteProbe> write_probe_ = std::make_shared<WriteProbe>();
};

}  // namespace qv_sdk::transfer
