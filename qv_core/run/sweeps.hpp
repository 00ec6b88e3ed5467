#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "qv_core/projects.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/paths.hpp"

namespace qv_core::run {

/// What deletions of projects are removing from the disk at this moment. A run that wants a file of that name waits
/// until it is clear whether the file is gone. Belongs to the loop's thread.
class Sweeps {
 public:
  /// To be held while these files in a project's destination are being removed. `names` are those of its disk.
  class Sweep {
   public:
    Sweep(Sweeps& sweeps, std::string project_id, const qv_sdk::NameRules& names, const std::vector<std::string>& paths)
        : sweeps_(sweeps), project_id_(std::move(project_id)) {
      for (const std::string& path : paths) {
        sweeps_.paths_[project_id_].insert(names.fold(path));
      }
    }
    Sweep(const Sweep&) = delete;
    Sweep& operator=(const Sweep&) = delete;
    ~Sweep() {
      sweeps_.paths_.erase(project_id_);
      sweeps_.over_.notify();
    }

   private:
    Sweeps& sweeps_;
    const std::string project_id_;
  };

  /// Returns once no neighbour's deletion is at this path any more, which is folded.
  awaitable<void> until_past(const std::vector<Neighbour>& neighbours, const std::string& path) {
    const auto is_at_it = [&](const Neighbour& neighbour) {
      const auto removed = paths_.find(neighbour.id);
      return removed != paths_.end() && removed->second.contains(neighbour.path_of(path).value_or(""));
    };
    co_await over_.wait([&] { return paths_.empty() || std::ranges::none_of(neighbours, is_at_it); });
  }

 private:
  std::map<std::string, std::unordered_set<std::string>> paths_;  ///< by the ids of the projects, folded
  loop::Condition over_;
};

}  // namespace qv_core::run
