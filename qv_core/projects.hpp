#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/destination_disk.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/project_settings.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

/// Projects: what a person wants to have downloaded, as they typed it. The core's database has everything from which a
/// project can be made again. The records of its runs and files are in the project's own folder, which is created when
/// something is first written there. The downloaded files themselves are in its destination.
namespace qv_core {

class DiskThreads;

struct Disk;

inline constexpr std::size_t MAX_TAG_LENGTH = 64;

struct Project {
  std::string id;           ///< also the name of its folder
  std::int64_t number = 0;  ///< higher than that of every older project: many may be created within one second
  std::string name;
  std::filesystem::path destination;
  bool lacks_portable_root = false;      ///< the destination is relative to one, and the core was started without it
  std::optional<std::string> plugin_id;  ///< stays when that plug-in is uninstalled
  std::string created_at;
  std::vector<std::string> sources;
  std::vector<std::string> tags;                             ///< sorted
  std::optional<std::string> description;                    ///< if absent, a plug-in may draft one
  settings::Values settings;                                 ///< with the plug-in's defaults of today
  std::map<std::string, settings::Values> section_settings;  ///< the answers about the address, by section
  std::optional<qv_sdk::text::JsonObject> schedule;          ///< stored, but nothing reads it yet
  bool destination_created = false;                          ///< by the core, which may then remove it
  std::optional<std::int64_t> files_count;                   ///< as last counted, like `files_size`
  std::optional<std::int64_t> files_size;
  bool seen = true;

  /// Returns the names of the sites that its sources are on, as a person calls them.
  std::vector<std::string> sites() const;
};

/// Another project that puts its files in a project's destination, or in a folder above or below it. All paths are
/// folded as their disk folds names.
struct Neighbour {
  std::string id;
  std::string name{};   ///< of the project
  std::string above{};  ///< path from the neighbour's destination down to the project's: "album/"
  std::string below{};  ///< path from the project's destination down to the neighbour's

  /// Returns the path that a file in the project's destination has in the neighbour's, or `std::nullopt` if the file
  /// isn't in there.
  std::optional<std::string> path_of(std::string_view path) const;

  /// The other way round.
  std::optional<std::string> path_from(std::string_view theirs) const;

  bool lies_in_destination() const { return above.empty(); }  ///< or the two are the same folder

  bool operator==(const Neighbour&) const = default;
};

/// A project can't be created or changed as requested. `what()` is for the client that has asked.
class ProjectError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class UnknownProject : public ProjectError {
 public:
  explicit UnknownProject(std::string_view id);

  const std::string& id() const { return id_; }

 private:
  std::string id_;
};

/// What a project is made from.
struct NewProject {
  std::string name{};
  std::vector<std::string> sources{};
  std::optional<std::string> plugin_id{};
  qv_sdk::text::JsonObject settings{};          ///< stored only if there is a plug-in, like `section_settings`
  qv_sdk::text::JsonObject section_settings{};  ///< an object for each section
  std::optional<qv_sdk::text::JsonObject> schedule{};
  std::vector<std::string> tags{};
  bool seen = false;
};

/// Returns the first 16 digits of a random UUID (version 4).
std::string new_id();

/// Reads and writes projects. Changes are published after their commit. Belongs to the loop's thread.
class ProjectRepository {
 public:
  struct Hooks {
    std::function<std::filesystem::path()> downloads;  ///< the folder in force
    std::function<bool()> subfolders;                  ///< whether a project gets a folder of its own in there

    /// The change is "created", "updated" or "deleted".
    std::function<void(std::string_view project_id, std::string_view what)> on_changed;

    /// Waits until what was committed is on the disk.
    std::function<awaitable<void>()> until_durable;

    /// Awaited before a project's folder is removed, so that others can close the files that they have open in it.
    std::function<awaitable<void>(std::filesystem::path folder)> before_drop = [](auto) -> awaitable<void> {
      co_return;
    };
  };

  ProjectRepository(storage::Database& core_db, ProjectSettings settings, CorePaths paths, loop::ThreadPool& pool,
                    DiskThreads& disks, Hooks hooks)
      : db_(core_db),
        settings_(std::move(settings)),
        paths_(std::move(paths)),
        pool_(pool),
        disks_(disks),
        hooks_(std::move(hooks)),
        mounts_(core_db) {}

  // Reading.

  /// Returns all projects, oldest first.
  std::vector<Project> list() const;

  /// Throws UnknownProject, like every function that takes an id and returns a Project.
  Project get(std::string_view id) const;

  /// Returns the projects with exactly this source, apart from white space around it.
  std::vector<Project> with_source(std::string_view value) const;

  /// Compares the paths of the destinations, and the real paths to which they led at the last `follow_links`. A project
  /// that is a neighbour by both, in different ways, is returned twice. `disk` is that of the project's destination.
  std::vector<Neighbour> neighbours_of(const Project& project, const Disk& disk) const;

  /// Finds out the real paths to which the links in all destinations lead now. A folder may have moved to another disk,
  /// and left a link. To be awaited before work on a project's files begins. If a disk doesn't respond within a second,
  /// what was known of it before counts.
  awaitable<void> follow_links();

  DestinationDisk disk_of(const Project& project) const {
    return {project.destination, mounts_.known_mounts(project.id), project.lacks_portable_root};
  }

  /// Returns a number that changes whenever a project is added or removed, whenever a run or a person changes which
  /// files a project has, and whenever a link leads elsewhere. What was found out about neighbours before may be
  /// outdated then.
  std::uint64_t generation() const { return generation_; }

  StoredSettings stored_settings(const Project& project) const;

  /// Returns the project's answers for this plug-in, by section, whether or not the project uses it now. Returns
  /// an empty map for an unknown project.
  std::map<std::string, settings::Values> answers_for(std::string_view id, const std::string& plugin_id) const {
    return settings_.answers(id, plugin_id);
  }

  /// Returns the path of a stored destination. A destination inside a portable installation is stored relative to it,
  /// and so moves along.
  std::filesystem::path load_destination(std::string_view stored) const;

  // Writing. A refusal is a ProjectError, and changes nothing.

  /// Makes several changes in one transaction. If `changes` throws, none of them is made.
  void transaction(const std::function<void()>& changes);

  /// Creates a project, but no folder. `destination` is a full path, as a person has typed it. Without one, it is the
  /// downloads folder, or one in there that is named after the project, as `Hooks::subfolders` says. `in_transaction`
  /// is called in the same transaction, and may write to the core's database.
  awaitable<Project> create(NewProject project, std::optional<std::filesystem::path> destination,
                            std::function<void(const Project&)> in_transaction = {});

  /// Like `create`, but a plain function, for a destination and settings as they were stored before.
  Project create_again(const NewProject& project, std::string_view destination, const StoredSettings& settings);

  /// Throws ProjectError if the folder, as it was typed, isn't the project's destination, which can't be changed.
  awaitable<void> check_destination(std::string id, std::filesystem::path typed) const;

  Project rename(std::string_view id, std::string_view name);
  Project set_sources(std::string_view id, const std::vector<std::string>& sources);
  Project set_tags(std::string_view id, const std::vector<std::string>& tags);

  /// `std::nullopt` lets the plug-in draft a description again.
  Project set_description(std::string_view id, const std::optional<std::string>& description);

  /// Stores a plug-in's draft, which never replaces what a person has written. Returns whether it was stored.
  bool describe_if_unset(std::string_view id, std::string_view description);

  /// Replaces the plug-in's settings, and those sections that are named. Secrets that are missing stay.
  Project set_settings(std::string_view id, const std::optional<qv_sdk::text::JsonObject>& settings,
                       const std::optional<qv_sdk::text::JsonObject>& sections);

  Project set_plugin(std::string_view id, const std::optional<std::string>& plugin_id);
  Project mark_seen(std::string_view id);
  void note_destination_created(std::string_view id);

  void note_mount(std::string_view id, const std::filesystem::path& mount) { mounts_.note(id, mount); }
  void note_files(std::string_view id, std::int64_t count, std::int64_t size);  ///< ignored for a deleted project

  /// Removes the project and its own folder, never its destination. `before` is called in the same transaction.
  awaitable<void> remove(std::string id, std::function<void()> before = {});

  /// Removes the folders of deleted projects that a killed core has left.
  awaitable<void> finish_deletions();

  void publish_change(std::string_view id, std::string_view what);

 private:
  template <class... Id>
  std::vector<Project> read(const Id&... id) const;

  /// Returns an id for a project that is created now. It has the form of `new_id`, but is higher than that of the last
  /// project if that is from the same second. So sorting by time and id gives the order of creation.
  std::string next_id(std::string_view now) const;

  /// Without an id, the project gets the next one.
  Project insert(const std::optional<std::string>& given_id, const NewProject& project, std::string_view destination,
                 const StoredSettings& settings);
  void write_sources(std::string_view id, const std::vector<std::string>& sources);
  void write_tags(std::string_view id, const std::set<std::string_view>& tags);

  /// Publishes the change, and returns the project as it is now.
  Project publish_update(std::string_view id);

  storage::Database& db_;
  ProjectSettings settings_;
  CorePaths paths_;
  loop::ThreadPool& pool_;
  DiskThreads& disks_;
  Hooks hooks_;
  MountRepository mounts_;
  std::vector<std::pair<std::string, std::string>> unpublished_;  ///< to be published after the commit
  std::uint64_t generation_ = 0;
  std::map<std::filesystem::path, std::filesystem::path>
      real_destinations_;  ///< destinations behind links, and where those lead
};

}  // namespace qv_core
