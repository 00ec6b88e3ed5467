#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/owners.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {

/// How far a removal has come that may take minutes. Files go in the order of their names.
struct RemovalState {
  qv_sdk::platform::FileTime since;  ///< when it began, by the disk's clock
  std::string last{};                ///< up to this name, nothing is touched any more
  bool is_resumed = false;           ///< another launch of the core has begun it, and people may have come in between
};

struct RemovalPlan {
  Paths paths = std::make_shared<const std::vector<std::string>>();  ///< from the project's destination, sorted
  std::vector<std::string> paths_to_keep{};                          ///< whatever `paths` has

  /// With a state, files that have changed since stay, too, if somebody else may have done that: a person before this
  /// launch, or a plug-in of another project, which may fetch files by itself.
  std::optional<RemovalState> state{};

  /// Called with the new state before the first file goes, and whenever more are gone.
  std::function<void(const RemovalState&)> on_progress = [](const auto&) {};
};

/// Returns what `qv_sdk::transfer::leftover_of` does for the file `key`. If that throws, logs it and returns
/// `std::nullopt`: the file's path leads out of the folder by now, or may not be looked at.
std::optional<std::string> try_leftover_of(const std::filesystem::path& destination, std::string_view key,
                                           const qv_sdk::transfer::Trace& trace);

/// Removes files of a project, but leaves those that other projects have, too. Their runs may go on beside it. The
/// caller has locked the folder (`Owners::lock_folder`). Throws FileError if nobody knows what others have, before any
/// file is removed, and if the project's disk is away or goes meanwhile. If the task is cancelled, the files that are
/// left by then stay.
awaitable<cleanup::Removal> remove_files(Owners& owners, RemovalPlan plan);

}  // namespace qv_core::run
