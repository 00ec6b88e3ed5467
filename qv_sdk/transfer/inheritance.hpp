#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// The files that an earlier run was handed and still owed, which this one fetches first. Overnight, their addresses
/// may have expired: a plug-in that comes across such a file again brings a fresh one.
///
/// Any thread may use it. A form is the text of a Wanted.
class Inheritance {
 public:
  void add(const std::string& key);

  /// Whether the file is on its way or settled, so that it isn't to be fetched once more. It is kept as the newer form.
  bool covers(const Wanted& file);

  /// The newer form of a file, if there is one that wasn't taken yet.
  std::optional<std::string> take_newer(const std::string& key);

  /// For a file that has ended. If it has failed, this answers with its newer form, to be tried in its turn. When there
  /// is none, the file may come as any other.
  std::optional<std::string> end(const std::string& key, bool has_failed);

 private:
  struct File {
    bool is_settled = false;
    std::string newer_form{};
  };

  std::mutex mutex_;
  std::unordered_map<std::string, File> files_;
};

}  // namespace qv_sdk::transfer
