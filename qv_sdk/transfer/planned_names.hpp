#pragma once

#include <cstddef>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv_sdk/clock_scale.hpp"

namespace qv_sdk::transfer {

/// Which names the files of a run are to get. On many sites, titles repeat. A file that was in the folder before is
/// known again by its name only if one file alone is to get that, and this shows when all names are known.
///
/// Thread-safe.
class PlannedNames {
 public:
  /// If no name comes for so long, a plug-in waits for new files on its site, and those that it has named so far
  /// needn't wait for these.
  static constexpr ClockSeconds SILENCE{300};

  /// Notes that the file `key` is to get the name. It may have had another one.
  void add(std::string_view key, const std::string& name);

  /// Call it when a new file comes.
  void stir();

  /// Call it when no more names will come.
  void close();

  bool are_all_known() const;

  /// Returns whether several files are to get the name.
  bool is_repeated(std::string_view name) const;

  /// Returns the names that `is_repeated` returns true for since the last call.
  std::vector<std::string> take_repeated();

 private:
  using Hash = std::size_t;  ///< there may be a million names; two that share one only cost a request

  mutable std::mutex mutex_;
  std::unordered_map<Hash, std::optional<Hash>> keys_;  ///< by the names; `std::nullopt` for those of several files
  std::vector<std::string> repeated_;
  ClockSeconds latest_ = system_monotonic();
  bool is_closed_ = false;
};

}  // namespace qv_sdk::transfer
