#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qv_sdk/clock_scale.hpp"

namespace qv_sdk::transfer {

/// Which names the files of a run are to get. On many sites, titles repeat. A file that was in the folder before is
/// known again by its name only if one file alone is to get that, and this shows when all names are known. Which of
/// several files is to be "name (2).jpg" shows at once: the second that was submitted.
///
/// Thread-safe.
class PlannedNames {
 public:
  /// If no name comes for so long, a plug-in waits for new files on its site, and those that it has named so far
  /// needn't wait for these.
  static constexpr ClockSeconds SITE_TIMEOUT{300};

  /// Returns the number of files that were submitted under the name, with this one. Must be called once for each file,
  /// also for one that isn't to be fetched: the others keep their numbers in every run.
  std::int64_t take_number(const std::string& name);

  /// Notes that the file `key` is to be fetched, and to get the name. It may have had another one. `number` is what
  /// `take_number` has returned for it, or 0 if it wasn't submitted under this name.
  void add(std::string_view key, const std::string& name, std::int64_t number = 0);

  /// Returns the highest number of the files that were added under the name.
  std::int64_t last_number(const std::string& name) const;

  /// Call it when no more names will come. `are_some_missing` says that the site has more files than were named.
  void close(bool are_some_missing);

  /// Returns whether no more names are to be waited for.
  bool are_all_known() const;

  bool are_some_missing() const;

  /// Returns whether several files are to get the name.
  bool is_repeated(std::string_view name) const;

  /// Returns the names that `is_repeated` returns true for since the last call.
  std::vector<std::string> take_repeated();

 private:
  using Hash = std::size_t;  ///< there may be a million names; two that share one only cost a request

  struct Files {
    Hash key = 0;  ///< of the first one to be fetched, or 0
    bool are_several = false;
    std::uint32_t submitted = 0;
    std::uint32_t last_number = 0;
  };

  const Files* find(std::string_view name) const;

  mutable std::mutex mutex_;
  std::unordered_map<Hash, Files> files_;  ///< by their names
  std::vector<std::string> repeated_;
  ClockSeconds latest_ = system_monotonic();
  bool is_closed_ = false;
  bool are_some_missing_ = false;
};

}  // namespace qv_sdk::transfer
