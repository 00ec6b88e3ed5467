#pragma once

#include <filesystem>
#include <memory>
#include <utility>

#include "qv_sdk/context.hpp"

namespace qv_sdk::transfer {

/// The two folders that a pump writes to: the destination, and its ledger's. When one of them takes nothing more, no
/// file would fare better than the one that has shown it, so the run ends there and then.
///
/// Any thread that may wait for the disk may use it.
class Folders {
 public:
  Folders(std::shared_ptr<RunContext> context, std::filesystem::path destination, std::filesystem::path state)
      : context_(std::move(context)), destination_(std::move(destination)), state_(std::move(state)) {}

  /// Ends the run, in words that name the folder, if this failure would be every file's. Answers whether it is.
  bool end_run_for(const std::filesystem::filesystem_error& failure) const;

  /// Takes a step that writes, for the plug-in's own thread. Throws Stopped if that ends the run.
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
  std::shared_ptr<RunContext> context_;
  std::filesystem::path destination_;
  std::filesystem::path state_;
};

}  // namespace qv_sdk::transfer
