#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// The files that an earlier run still owed, which this one fetches first. Their addresses may have expired overnight.
/// If the plug-in submits such a file again, this keeps the newer form, which has a fresh address.
///
/// Logins expire, too, and many sites then send a page in place of each file. So a file that is owed with a login is
/// held back until the plug-in submits it again, after it has logged in, or has nothing more to submit.
///
/// Thread-safe. A form is the text of a `Wanted`.
class Inheritance {
 public:
  void add(const std::string& key, bool is_held_back);

  /// Returns whether the file is an inherited one, which must not be queued again. Keeps it as the newer form, unless
  /// the file has ended. Returns false for one that was held back: from now on, it is a file like any other.
  bool covers(const Wanted& file);

  /// Returns whether the file is still held back. From now on, it isn't, and must be queued.
  bool release(const std::string& key);

  /// Returns the newer form of a file, and no longer keeps it. Returns `std::nullopt` if there is none.
  std::optional<std::string> take_newer(const std::string& key);

  /// Call it when a file has ended. If it has failed, returns its newer form, which is to be tried next. If there is
  /// none, returns `std::nullopt`, and a file that has failed may be submitted again like any other.
  std::optional<std::string> end(const std::string& key, bool has_failed);

 private:
  struct File {
    bool is_held_back = false;
    bool is_settled = false;
    std::string newer_form{};
  };

  std::mutex mutex_;
  std::unordered_map<std::string, File> files_;
};

}  // namespace qv_sdk::transfer
