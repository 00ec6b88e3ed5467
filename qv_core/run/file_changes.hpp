#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/cleanup.hpp"
#include "qv_core/run/file_list.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_core/storage/spare_room.hpp"

namespace qv_core::run {

inline constexpr std::size_t GONE_KEYS_CAP = 100;  ///< of an event; after a larger change, a list is asked for anew

using Keys = std::shared_ptr<const std::vector<std::string>>;  ///< there may be a hundred thousand

/// A file can't be changed as the person wants it, and stays as it was.
class FileError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What a person does to the files of a project: on the disk, then in its records and in what is counted of it, and
/// then every window hears of it. A project without records has no files, which is no error but for a rename. One that
/// is deleted meanwhile is an UnknownProject.
class FileChanges {
 public:
  struct Services {
    CorePaths paths;
    loop::Pool& pool;
    ProjectRepository& projects;
    RunManager& runs;
    Broadcaster& events;
    storage::SpareRoom spare_room;
    thumbs::ThumbQueue& thumbs;
    thumbs::Covers& covers;
  };

  explicit FileChanges(Services services) : core_(std::move(services)) {}

  /// Marks these files, or all for a null, and answers how many that are. To mark a million takes seconds, and whoever
  /// marks some of them meanwhile has the last word.
  awaitable<std::int64_t> mark(std::string project_id, Keys keys, Marks marks);

  struct Discarded {
    std::int64_t items = 0;
    cleanup::Removal removal{};
  };

  /// Throws files away for good, also in the eyes of later runs, and whether or not the disk gives them up. What a run
  /// has begun of them goes too, unless it is still at it, and so do their thumbnails and a cover that was made of one.
  /// On a full disk, they go only if that can be put on record.
  awaitable<Discarded> discard(std::string project_id, Keys keys);

  /// Gives a file another name in its folder, and answers with its new path. It never takes the place of another file:
  /// that is a FileError, as is a file that isn't there.
  awaitable<std::string> rename(std::string project_id, std::string key, std::string name);

  /// Deletes all that the project has downloaded, whichever plug-ins it has had. The caller keeps it from running, and
  /// has made sure that the deletion can be put on record. If its records can't be read, that is a FileError. When the
  /// task is cancelled, the files that are left by then stay.
  awaitable<cleanup::Removal> remove_all(std::string project_id);

  /// Removes the project's destination if the core has made it, no other project uses it, and nothing is left there.
  /// Returns whether it went.
  awaitable<bool> remove_destination(std::string project_id);

 private:
  /// One change at a time may move the files of a project: between reading a path and deleting what lies there, another
  /// file could come to lie there. Gives the project as it is by then.
  struct Turn {
    qv_sdk::Claims<>::Claim claim;
    Project project;
  };
  awaitable<Turn> turn_of(std::string project_id);

  /// The marking of all files of a project, from the wish on. Those of one project go one after the other.
  struct MarkingAll {
    std::string project_id;
    std::deque<std::pair<Keys, Marks>> later{};  ///< what was marked since
  };
  awaitable<std::int64_t> mark_all(std::string project_id, Marks marks);
  awaitable<std::int64_t> write_marks(std::string project_id, Keys keys, Marks marks);

  Services core_;
  loop::Condition turn_is_over_;
  qv_sdk::Claims<> turns_{[this] { turn_is_over_.notify(); }};
  qv_sdk::Claims<> marking_turns_{[this] { turn_is_over_.notify(); }};
  std::vector<std::weak_ptr<MarkingAll>> markings_;
};

}  // namespace qv_core::run
