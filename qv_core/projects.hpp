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

#include "qv_core/paths.hpp"
#include "qv_core/project_settings.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"

/// What a person wants downloaded, as they typed it. The core's database holds all that a project can be made anew
/// from; what grows out of running it lives in a folder of its own, which is made when something is first written
/// there.
namespace qv_core {

inline constexpr std::size_t MAX_TAG_LENGTH = 64;

struct Project {
  std::string id;  ///< also the name of its folder
  std::string name;
  std::filesystem::path destination;
  std::optional<std::string> plugin_id;  ///< stays when that plug-in is uninstalled
  std::string created_at;
  std::vector<std::string> sources;
  std::vector<std::string> tags;           ///< sorted
  std::optional<std::string> description;  ///< none: nobody has written any, and a plug-in may draft one
  settings::Values settings;               ///< with the plug-in's defaults of today
  std::map<std::string, settings::Values> section_settings;  ///< the answers about the address, by section
  std::optional<qv_sdk::text::JsonObject> schedule;          ///< carried as it is
  bool destination_created = false;                          ///< by the core, which may then remove it
  std::optional<std::int64_t> files_count;                   ///< these two as last counted
  std::optional<std::int64_t> files_size;
  bool seen = true;

  /// The sites that its sources are on, as a person calls them.
  std::vector<std::string> sites() const;
};

/// Another project that puts its files in a project's destination, or in a folder above or below it.
struct Neighbour {
  std::string id;
  std::string above{};  ///< what a name in the project's destination gets in front in the neighbour's: "album/"
  std::string below{};  ///< what it loses there

  /// The name that a file in the project's destination has in the neighbour's, or nothing if it doesn't lie there.
  std::optional<std::string> name_of(std::string_view name) const;

  bool lies_in_destination() const { return above.empty(); }  ///< or is the same folder
};

/// A project can't be created or changed as described. The message is for whoever asked.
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
  qv_sdk::text::JsonObject settings{};  ///< kept for the plug-in, and so only with one; as `section_settings` is
  qv_sdk::text::JsonObject section_settings{};  ///< an object for each section
  std::optional<qv_sdk::text::JsonObject> schedule{};
  std::vector<std::string> tags{};
  bool seen = false;
};

/// The first 16 digits of a random UUID (version 4), which name projects and what is kept of deleted ones.
std::string new_id();

/// Reads and writes projects. Whoever is to hear of a change hears after its commit. All of it belongs to the loop's
/// thread.
class ProjectRepository {
 public:
  struct Hooks {
    std::function<std::filesystem::path()> downloads;  ///< the folder in force
    std::function<bool()> subfolders;                  ///< whether a project gets one of its own in there

    /// The change is "created", "updated" or "deleted".
    std::function<void(std::string_view project_id, std::string_view what)> on_changed;

    /// Waits until what was committed is on the disk.
    std::function<awaitable<void>()> until_durable;

    /// Awaited before a project's folder is removed, for whoever holds a file open in it.
    std::function<awaitable<void>(std::filesystem::path folder)> before_drop = [](auto) -> awaitable<void> {
      co_return;
    };
  };

  ProjectRepository(storage::Database& core_db, ProjectSettings settings, CorePaths paths, loop::Pool& pool,
                    Hooks hooks)
      : db_(core_db), settings_(std::move(settings)), paths_(std::move(paths)), pool_(pool), hooks_(std::move(hooks)) {}

  // Reading.

  /// Oldest first.
  std::vector<Project> list() const;

  /// Throws UnknownProject, as does all that answers with a project.
  Project get(std::string_view id) const;

  /// Those that have exactly this source, white space around it aside.
  std::vector<Project> with_source(std::string_view value) const;

  std::vector<Neighbour> neighbours_of(const Project& project) const;

  /// Another number each time that a project has come or gone, or a run or a person has changed what files it has. What
  /// was learnt of its neighbours before may no longer hold.
  std::uint64_t generation() const { return generation_; }

  StoredSettings stored_settings(const Project& project) const;

  /// The answers that the project has for this plug-in, by section, whether or not it is the project's own. None for an
  /// unknown project.
  std::map<std::string, settings::Values> answers_for(std::string_view id, const std::string& plugin_id) const {
    return settings_.answers(id, plugin_id);
  }

  /// A destination inside a portable installation is stored relative to it, and so travels along.
  std::filesystem::path load_destination(std::string_view stored) const;

  // Writing. What is refused is a ProjectError, and changes nothing.

  /// Makes several changes one, which is whole or doesn't happen.
  void together(const std::function<void()>& changes);

  /// The destination is a full path, as a person has typed it; without one, the files go to the downloads folder. Makes
  /// no folder. What `along` writes to the core's database is a part of the change.
  awaitable<Project> create(NewProject project, std::optional<std::filesystem::path> destination,
                            std::function<void(const Project&)> along = {});

  /// As `create`, with the destination and the settings as they were stored before. It never waits.
  Project create_again(const NewProject& project, std::string_view destination, const StoredSettings& settings);

  Project rename(std::string_view id, std::string_view name);
  Project set_sources(std::string_view id, const std::vector<std::string>& sources);
  Project set_tags(std::string_view id, const std::vector<std::string>& tags);

  /// None gives the field back to the plug-in's draft.
  Project set_description(std::string_view id, const std::optional<std::string>& description);

  /// A plug-in's draft, which never replaces what a person has written. Answers whether it was taken.
  bool describe_if_unset(std::string_view id, std::string_view description);

  /// Replaces the plug-in's settings, and those sections that are named. Secrets that are missing stay.
  Project set_settings(std::string_view id, const std::optional<qv_sdk::text::JsonObject>& settings,
                       const std::optional<qv_sdk::text::JsonObject>& sections);

  Project set_plugin(std::string_view id, const std::optional<std::string>& plugin_id);
  Project mark_seen(std::string_view id);
  void note_destination_created(std::string_view id);
  void note_files(std::string_view id, std::int64_t count, std::int64_t size);  ///< nothing for a deleted project

  /// Removes the project and its own folder, never its destination. `before` is a part of the change.
  awaitable<void> remove(std::string id, std::function<void()> before = {});

  /// Removes the folders of deleted projects that a killed core has left.
  awaitable<void> finish_deletions();

  void announce(std::string_view id, std::string_view what);

 private:
  template <class... Id>
  std::vector<Project> read(const Id&... id) const;

  Project insert(const std::string& id, const NewProject& project, std::string_view destination,
                 const StoredSettings& settings);
  void write_sources(std::string_view id, const std::vector<std::string>& sources);
  void write_tags(std::string_view id, const std::set<std::string_view>& tags);

  /// Tells of the change, and answers with the project as it is now.
  Project changed(std::string_view id);

  storage::Database& db_;
  ProjectSettings settings_;
  CorePaths paths_;
  loop::Pool& pool_;
  Hooks hooks_;
  std::vector<std::pair<std::string, std::string>> unannounced_;  ///< the changes that haven't been committed
  std::uint64_t generation_ = 0;
};

}  // namespace qv_core
