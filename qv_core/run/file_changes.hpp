#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_sdk/transfer/gates.hpp"

namespace qv_core::run {

inline constexpr std::size_t GONE_KEYS_CAP = 100;  ///< of an event; after a larger change, a list is asked for anew

/// A file can't be changed as the person wants it, and stays as it was.
class FileError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What a person does to the files of a project: on the disk, then in its records and in what is counted of it, and
/// then every window hears of it. A project without records has no files, which is no error but for a rename.
class FileChanges {
 public:
  struct Surroundings {
    CorePaths paths;
    loop::Pool& pool;
    ProjectRepository& projects;
    RunManager& runs;
    Broadcaster& events;
  };

  explicit FileChanges(Surroundings surroundings) : core_(std::move(surroundings)) {}

  /// Marks these files, or all when there is no list, and answers how many that are.
  awaitable<std::int64_t> mark(Project project, std::optional<std::vector<std::string>> keys, Marks marks);

  struct Discarded {
    std::int64_t items = 0;
    cleanup::Removal removal{};
  };

  /// Throws files away for good, also in the eyes of later runs, and whether or not the disk gives them up. What a run
  /// has begun of them goes too, unless it is still at it.
  awaitable<Discarded> discard(Project project, std::vector<std::string> keys);

  /// Gives a file another name in its folder, and answers with its new path. It never takes the place of another file:
  /// that is a FileError, as is a file that isn't there.
  awaitable<std::string> rename(Project project, std::string key, std::string name);

  /// Deletes all that the project has downloaded, whichever plug-ins it has had. The caller keeps it from running.
  awaitable<cleanup::Removal> remove_all(Project project);

 private:
  /// One change at a time may move the files of a project: between reading a path and deleting what lies there, another
  /// file could come to lie there.
  awaitable<qv_sdk::transfer::CountingGate::Place> turn_of(const Project& project);

  Surroundings core_;
  std::map<std::string, qv_sdk::transfer::CountingGate> turns_;
};

}  // namespace qv_core::run
