#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// The files that an earlier run still owed, which this one fetches first. Their addresses may have expired overnight.
/// If the plug-in submits such a file again, this keeps the newer form, which has a fresh address.
///
/// Thread-safe. A form is the text of a `Wanted`.
class InheritedFiles {
 public:
  void add(const Wanted& file);

  /// Returns whether the file is an inherited one, which must not be queued again. Keeps it as the newer form, with the
  /// number that it had, unless the file has ended.
  bool update(Wanted& file);

  /// Returns the newer form of a file, and no longer keeps it. Returns `std::nullopt` if there is none.
  std::optional<std::string> take_newer(const std::string& key);

  /// Call it when a file has ended. If it has failed, returns its newer form, which is to be tried next. If there is
  /// none, returns `std::nullopt`, and a file that has failed may be submitted again like any other.
  std::optional<std::string> end(const std::string& key, bool has_failed);

 private:
  struct File {
    std::int64_t number = 1;
    bool has_ended = false;
    std::string newer_form{};
  };

  std::mutex mutex_;
  std::unordered_map<std::string, File> files_;
};

}  // namespace qv_sdk::transfer
