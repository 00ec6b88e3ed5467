/*
 * Stores projects in the core's database, turns rows back into `Project` objects, and removes the
 * folders of deleted projects. Typed names, sources and tags are cleaned before a statement writes
 * them, and `read` then collects a project from its tables, so that callers get what is really
 * stored. Changes made inside a transaction wait in `unpublished_` and are announced after the
 * commit. Statements run where the repository is called, while folder work is awaited on `pool_`
 * or `disks_`. `generation_` and `real_destinations_` are kept in memory and tell callers when
 * their knowledge of neighbouring destinations is outdated.
 */
#include "qv_core/projects.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <thread>
#include <unordered_map>

#include "qv_core/disk.hpp"
#include "qv_core/disk_threads.hpp"
#include "qv_core/foldername.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/storage/stored_json.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_core/support/secrets.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using storage::read_stored;
using storage::read_stored_object;
using storage::Row;
using text::Json;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.projects");

std::string clean_name(std::string_view typed) {
  const std::string_view name = text::trim(typed);
  if (name.empty()) {
    throw ProjectError("a project needs a name");
  }
  return std::string(name);
}

// Blank entries are skipped, and the rest keep their order, which later becomes their stored
// position. Duplicates stay. A list with nothing but blanks is refused like an empty one.
std::vector<std::string> clean_sources(const std::vector<std::string>& typed) {
  std::vector<std::string> sources;
  for (const std::string_view each : typed) {
    if (!text::is_blank(each)) {
      sources.push_back(with_scheme(each));
    }
  }
  if (sources.empty()) {
    throw ProjectError("a project needs at least one source");
  }
  return sources;
}

// The returned views point into `typed`, so those strings must outlive the set. The set also sorts
// the tags and drops duplicates: " b", "a" and "b" give "a" and "b".
std::set<std::string_view> clean_tags(const std::vector<std::string>& typed) {
  std::set<std::string_view> tags;
  for (const std::string_view each : typed) {
    const std::string_view tag = text::trim(each);
    // The limit applies to the trimmed tag, so surrounding white space doesn't count. The message
    // repeats just the beginning, since a refused tag can be of any length.
    if (text::length(tag) > MAX_TAG_LENGTH) {
      throw ProjectError(fmt::format("a tag may be at most {} characters: {}…", MAX_TAG_LENGTH,
                                     text::quote(text::truncated(tag, 20))));
    }
    if (!tag.empty()) {
      tags.insert(tag);
    }
  }
  return tags;
}

/// No system accepts a longer path, and every list of projects would have to process it.
constexpr std::size_t MAX_PATH_LENGTH = 32'767;

/// Returns the folder as it was typed, without the white space around it. Throws ProjectError for a relative one, which
/// would depend on where the core happens to be started.
fs::path clean_destination(const fs::path& typed) {
  const std::string path(text::trim(typed.string()));
  const auto quoted = [&] { return text::quote(text::truncated(path, 100)); };
  // System calls take a path as text that ends at the first NUL, so a path with one inside would
  // lead to another folder than the one shown.
  if (text::has_nul(path) || path.size() > MAX_PATH_LENGTH) {
    throw ProjectError("not a folder: " + quoted());
  }
  if (!picked_path(path)) {
    throw ProjectError("a folder has to be a full path, got " + quoted());
  }
  return text::to_path(path);
}

/// Returns the value in a column. If that has another type, logs a warning and returns an empty value: one odd row
/// mustn't cost the list, nor keep its project from being deleted.
template <class T>
T column(const Row& row, std::string_view name) {
  try {
    // NULL also becomes an empty value: "" for text, 0 for a number, false for a flag.
    return row.get<std::optional<T>>(name).value_or(T());
  } catch (const storage::DatabaseError& error) {
    LOG.warning("a project has an odd {}: {}", name, error.what());
    return {};
  }
}

/// Returns the project in a row of its table, without what other tables hold.
Project project_in(const Row& row) {
  Project project;
  // The id and the number are read without `column`, so an odd value here throws. An empty default
  // would give a project that no later statement could find.
  project.id = row.get<std::string>("id");
  project.number = row.get<std::int64_t>("number");
  project.name = column<std::string>(row, "name");
  project.plugin_id = column<std::optional<std::string>>(row, "plugin_id");
  project.created_at = column<std::string>(row, "created_at");
  project.description = column<std::optional<std::string>>(row, "description");
  // Stored JSON of another kind than an object leaves the schedule absent.
  if (Json schedule = read_stored(row, "schedule", project.id); schedule.is<JsonObject>()) {
    project.schedule = std::move(*schedule.get_if<JsonObject>());
  }
  project.destination_created = column<bool>(row, "destination_created");
  project.files_count = column<std::optional<std::int64_t>>(row, "files_count");
  project.files_size = column<std::optional<std::int64_t>>(row, "files_size");
  project.seen = column<bool>(row, "seen");
  return project;
}

/// Returns whether a folder is really inside that of the projects. Ids come from clients, so this is checked before
/// anything is written or removed there.
bool is_project_folder(const fs::path& folder, const fs::path& projects) {
  const fs::path real_folder = qv_sdk::platform::real_path(folder);
  const fs::path real_projects = qv_sdk::platform::real_path(projects);
  return real_folder != real_projects && qv_sdk::is_within(real_projects, real_folder);
}

/// The name of an empty file that marks a project's folder right before its deletion, so that the next start can finish
/// what a kill has interrupted.
constexpr std::string_view DELETED_MARK = "deleted";

void mark_as_deleted(const fs::path& folder, const fs::path& projects) {
  try {
    // A project that has never written a record has no folder, and then there is nothing to mark.
    if (fs::is_directory(folder) && is_project_folder(folder, projects)) {
      qv_sdk::platform::create_private_file(folder / DELETED_MARK);
    }
  } catch (const fs::filesystem_error& error) {  // on a full disk, the deletion matters more than the mark
    LOG.debug("{} could not be marked: {}", folder.string(), error.what());
  }
}

// Blocks its thread while it waits, which is why it is run on the pool. After the first attempt
// there are up to ten more, 20 ms apart, so the waits add up to about 200 ms. A folder that still
// can't be removed is logged and left.
void drop_folder(const fs::path& folder, const fs::path& projects) {
  if (!is_project_folder(folder, projects)) {
    LOG.error("refusing to delete {}: outside the projects directory", qv_sdk::platform::real_path(folder).string());
    return;
  }
  // `remove_all` sets this anew at each attempt and reports no error for a folder that is already
  // gone, so the loop ends at the first success.
  std::error_code error;
  fs::remove_all(folder, error);                    // removes only the link if it is one
  for (int more = 10; more > 0 && error; --more) {  // readers of the records still create files there
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    fs::remove_all(folder, error);
  }
  if (error) {
    LOG.warning("{} is left behind: {}", folder.string(), error.message());
  }
}

/// Returns the path with its beginning `from` replaced by `to`.
std::optional<std::string> replace_prefix(std::string_view path, std::string_view from, std::string_view to) {
  return path.starts_with(from) ? std::optional(std::string(to).append(path.substr(from.size()))) : std::nullopt;
}

}  // namespace

UnknownProject::UnknownProject(std::string_view id) : ProjectError("no project " + text::quote(id)), id_(id) {}

// At least one of `above` and `below` is empty. With `above` "album/", "a.jpg" becomes
// "album/a.jpg" for the neighbour. With `below` "raw/", "raw/1.jpg" becomes "1.jpg", and "b.jpg"
// gives `std::nullopt` because it lies outside the neighbour's folder.
std::optional<std::string> Neighbour::path_of(std::string_view path) const {
  return replace_prefix(path, below, above);
}

std::optional<std::string> Neighbour::path_from(std::string_view theirs) const {
  return replace_prefix(theirs, above, below);
}

std::vector<std::string> Project::sites() const { return qv_sdk::brands_of(sources); }

std::string new_id() {
  std::string id = random_hex(8);
  // Twelve random digits come before this one, and `next_id` counts with them. So the digit has to
  // stay at this index.
  id[12] = '4';  // the digit for the version
  return id;
}

// Runs one statement for each table, however many projects there are.
template <class... Id>
std::vector<Project> ProjectRepository::read(const Id&... id) const {
  // Without an id the condition is empty and everything is read. The same condition and arguments
  // go into all statements, so the rows of the other tables belong to projects that the first
  // statement has found.
  const std::string_view condition = sizeof...(id) == 0 ? "" : "WHERE project.id = ?";
  ProjectSettings::Reader reader(settings_);
  std::vector<Project> projects;
  // The left join keeps projects that have no stored settings. It matches just the plug-in in use,
  // so what is stored for other plug-ins is ignored here. Ordering by rowid puts the oldest
  // project first.
  for (const Row& row : db_.query(fmt::format("SELECT project.rowid AS number, project.*, chosen.settings FROM project "
                                              "LEFT JOIN project_settings AS chosen "
                                              "ON chosen.project_id = id AND chosen.plugin_id = project.plugin_id "
                                              "{} ORDER BY number",
                                              condition),
                                  id...)) {
    Project& project = projects.emplace_back(project_in(row));
    const auto destination = column<std::string>(row, "destination");
    project.destination = load_destination(destination);
    // `load_destination` has then resolved the relative path against the installation's folder,
    // which may not be where the files are. The flag tells callers so.
    project.lacks_portable_root = !paths_.portable_root && !fs::path(destination).is_absolute();
    if (project.plugin_id) {
      project.settings = reader.settings(*project.plugin_id, read_stored_object(row, "settings", project.id));
    }
  }

  // Built after the loop above, because a growing vector moves its elements. The keys and pointers
  // lead into `projects`, which must not grow or be reordered from here on.
  std::unordered_map<std::string_view, Project*> by_id;
  for (Project& project : projects) {
    by_id.emplace(project.id, &project);
  }
  // The table and the order become part of the SQL text, as a placeholder can't stand for them, so
  // they must be constants like those below. The id is bound as a parameter.
  const auto for_each_row = [&](std::string_view table, std::string_view order, const auto& take) {
    for (const Row& row : db_.query(fmt::format("SELECT {0}.* FROM {0} JOIN project ON project.id = project_id {1} {2}",
                                                table, condition, order),
                                    id...)) {
      take(*by_id.at(row.get<std::string_view>("project_id")), row);
    }
  };
  for_each_row("project_source", "ORDER BY project_id, position",
               [](Project& project, const Row& row) { project.sources.push_back(column<std::string>(row, "value")); });
  for_each_row("project_tag", "ORDER BY project_id, tag",
               [](Project& project, const Row& row) { project.tags.push_back(column<std::string>(row, "tag")); });
  for_each_row("project_section_settings", "", [&](Project& project, const Row& row) {
    // The comparison is false for a project without a plug-in, so the optional is dereferenced
    // just when it holds a value. Answers for a plug-in that isn't in use are skipped.
    if (const auto section = column<std::string>(row, "section_id");
        column<std::string>(row, "plugin_id") == project.plugin_id) {
      project.section_settings.emplace(
          section, reader.section(*project.plugin_id, section, read_stored_object(row, "settings", project.id)));
    }
  });
  return projects;
}

std::vector<Project> ProjectRepository::list() const { return read(); }

Project ProjectRepository::get(std::string_view id) const {
  std::vector<Project> found = read(id);
  if (found.empty()) {
    throw UnknownProject(id);
  }
  return std::move(found.front());
}

// `value` is trimmed but doesn't pass through `with_scheme` as stored sources do, so it has to be
// given in the stored form. The order of the result isn't defined.
std::vector<Project> ProjectRepository::with_source(std::string_view value) const {
  std::vector<std::string> ids;
  for (const Row& row :
       db_.query("SELECT DISTINCT project_id FROM project_source WHERE value = ?", text::trim(value))) {
    ids.push_back(row.get<std::string>(0));
  }
  std::vector<Project> projects;
  std::ranges::transform(ids, std::back_inserter(projects), [&](const std::string& id) { return get(id); });
  return projects;
}

std::vector<Neighbour> ProjectRepository::neighbours_of(const Project& project, const Disk& disk) const {
  // Returns the path from a folder down to another with a slash at its end, as in "album/", or an
  // empty string if both are the same. `replace_prefix` relies on that slash.
  const auto steps = [](const fs::path& folder, const fs::path& path) {
    const std::string below = relative_path(folder, path);
    return below.empty() ? below : below + '/';
  };
  // A destination that isn't in the map leads to itself, since `follow_links` records just those
  // that lead elsewhere.
  const auto real_destination = [&](const fs::path& destination) {
    const auto real = real_destinations_.find(destination);
    return disk.fold(real == real_destinations_.end() ? destination : real->second);
  };
  const fs::path own = disk.fold(project.destination);
  const fs::path own_real = real_destination(project.destination);
  std::vector<Neighbour> neighbours;
  for (const Row& row : db_.query("SELECT id, name, destination FROM project WHERE id != ?", project.id)) {
    // Adds a neighbour if one folder contains the other. For ours "/media/album" and theirs
    // "/media", `above` is "album/" and `below` is empty. The other way round, it is `below` that
    // is filled. Unrelated folders add nothing.
    const auto compare = [&](const fs::path& ours, const fs::path& theirs) {
      const bool is_below = qv_sdk::is_within(ours, theirs);
      if (!is_below && !qv_sdk::is_within(theirs, ours)) {
        return;
      }
      Neighbour found{.id = row.get<std::string>("id"),
                      .name = column<std::string>(row, "name"),
                      .above = is_below ? "" : steps(theirs, ours),
                      .below = is_below ? steps(ours, theirs) : ""};
      // The last neighbour may come from an earlier row, but then its id differs, and so the new
      // one is added.
      if (neighbours.empty() || neighbours.back() != found) {  // mostly, no link leads elsewhere, and both are the same
        neighbours.push_back(std::move(found));
      }
    };
    const fs::path destination = load_destination(column<std::string>(row, "destination"));
    compare(own, disk.fold(destination));
    // With no link recorded, the real paths equal the plain ones, and a second comparison would
    // find the same.
    if (!real_destinations_.empty()) {
      compare(own_real, real_destination(destination));
    }
  }
  return neighbours;
}

awaitable<void> ProjectRepository::follow_links() {
  std::vector<fs::path> destinations;
  for (const Row& row : db_.query("SELECT DISTINCT destination FROM project")) {
    destinations.push_back(load_destination(column<std::string>(row, "destination")));
  }
  const auto resolved = co_await disks_.resolve(std::move(destinations), RealSeconds(1));
  for (const auto& [destination, real_path] : resolved) {
    const auto known = real_destinations_.find(destination);
    // Compares with what was known before, where a missing entry means that the destination led to
    // itself. An unchanged link leaves the generation alone, so that callers needn't look for
    // neighbours again.
    if (real_path == (known == real_destinations_.end() ? destination : known->second)) {
      continue;
    }
    // The destination leads to itself again. It must have had an entry, or the comparison above
    // would have skipped it, so `known` is a valid iterator to erase.
    if (real_path == destination) {
      real_destinations_.erase(known);
    } else {
      real_destinations_.insert_or_assign(destination, real_path);
    }
    ++generation_;
  }
}

StoredSettings ProjectRepository::stored_settings(const Project& project) const {
  return project.plugin_id ? settings_.stored(project.id, *project.plugin_id) : StoredSettings();
}

fs::path ProjectRepository::load_destination(std::string_view stored) const {
  // An older version has stored destinations relative to the installation's own folder.
  return load_path(stored, paths_.portable_root.value_or(paths_.install_dir));
}

// While `changes` runs, `publish_change` just queues, so listeners don't hear of anything that may
// still be rolled back.
void ProjectRepository::transaction(const std::function<void()>& changes) {
  try {
    db_.transaction([&] { changes(); });
  } catch (...) {
    // The queued messages describe changes that were undone. If they stayed, the next successful
    // transaction would announce them.
    unpublished_.clear();
    throw;
  }
  // The queue is emptied before the first message goes out, so a listener that starts a
  // transaction of its own finds it empty and nothing is announced twice.
  for (const auto& [id, what] : std::exchange(unpublished_, {})) {
    publish_change(id, what);
  }
}

awaitable<Project> ProjectRepository::create(NewProject project, std::optional<fs::path> destination,
                                             std::function<void(const Project&)> in_transaction) {
  // Checked before any waiting, so a blank name is refused early. Sources and tags are checked in
  // `insert`, where a refusal rolls back the transaction.
  const std::string name = clean_name(project.name);
  std::optional<std::string> id;
  fs::path folder = destination ? clean_destination(*destination) : hooks_.downloads();
  if (!destination && hooks_.subfolders()) {
    const std::string own_folder = foldername::folder_name_for(name, "");
    // If the name leaves nothing usable for a folder, the id serves instead. It is then fixed here
    // and passed to `insert`, so that the folder and the project carry the same one.
    folder /= own_folder.empty() ? id.emplace(next_id(iso_now())) : own_folder;
  }
  // The function captures copies because it runs on another thread while this coroutine is
  // suspended.
  const auto [stored, mount] = co_await disks_.run(folder, [folder, root = paths_.portable_root] {
    return std::pair(store_path(folder, root), qv_sdk::platform::mount_of(folder));
  });
  const StoredSettings settings = project.plugin_id
                                      ? settings_.sealed(*project.plugin_id, project.settings, project.section_settings)
                                      : StoredSettings();
  Project created;
  transaction([&] {
    created = insert(id, project, stored, settings);
    // Noted in the same transaction, so a failure in `in_transaction` leaves neither the project
    // nor its mount.
    mounts_.note(created.id, mount);
    if (in_transaction) {
      in_transaction(created);
    }
  });
  co_return created;
}

// The destination is taken as stored, without `clean_destination`. Unless the caller has opened a
// transaction, the new project is announced at once.
Project ProjectRepository::create_again(const NewProject& project, std::string_view destination,
                                        const StoredSettings& settings) {
  return insert(std::nullopt, project, destination, settings_.resealed(project.plugin_id.value_or(""), settings));
}

// Treats the first 12 hex digits as a 48-bit number. If the last project is from the same second,
// the new number is 1 to 1,000,000 higher: after 00000000000a, a random remainder of 5 gives 10 +
// 1 + 5 = 16, or 000000000010.
std::string ProjectRepository::next_id(std::string_view now) const {
  constexpr std::size_t COUNTED_DIGITS = 12;  // digits before that of the version
  const auto number_in = [](const std::string& id) {
    // The zero in front lets `stoull` parse even an empty id, for which it would otherwise throw.
    return std::stoull("0" + id.substr(0, COUNTED_DIGITS), nullptr, 16);
  };
  const std::string random = new_id();
  // Halving keeps the start below 2^47. The other half of the range has room for about 140 million
  // of the largest steps before a thirteenth digit would be needed.
  std::uint64_t next = number_in(random) / 2;  // leaves room for many more in this second
  for (const Row& last : db_.query("SELECT id, created_at FROM project ORDER BY rowid DESC LIMIT 1")) {
    if (column<std::string>(last, "created_at") == now) {
      next = number_in(last.get<std::string>("id")) + 1 + number_in(random) % 1'000'000;
    }
  }
  // Padding to 12 digits makes the order of the ids as text the same as that of the numbers. The
  // version digit and those after it come from the random id.
  return fmt::format("{:012x}", next) + random.substr(COUNTED_DIGITS);
}

Project ProjectRepository::insert(const std::optional<std::string>& given_id, const NewProject& project,
                                  std::string_view destination, const StoredSettings& settings) {
  // All input is checked before the first statement, so a refusal writes nothing. The name is
  // cleaned here too, because `create_again` passes it on as it got it.
  const std::string name = clean_name(project.name);
  const auto sources = clean_sources(project.sources);
  const auto tags = clean_tags(project.tags);
  // An empty schedule is stored as NULL and so reads back as absent.
  const bool is_scheduled = project.schedule && !project.schedule->empty();
  const std::string now = iso_now();
  const std::string id = given_id ? *given_id : next_id(now);
  db_.transaction([&] {
    db_.execute(
        "INSERT INTO project (id, name, destination, plugin_id, schedule, created_at, seen) VALUES (?,?,?,?,?,?,?)", id,
        name, destination, project.plugin_id,
        is_scheduled ? std::optional(storage::stored_text(*project.schedule)) : std::nullopt, now, project.seen);
    write_sources(id, sources);
    write_tags(id, tags);
    if (project.plugin_id) {
      settings_.write(id, *project.plugin_id, settings);
    }
  });
  ++generation_;
  publish_change(id, "created");
  // Read back from the database, so that the result also has the settings as `read` completes
  // them.
  return get(id);
}

awaitable<void> ProjectRepository::check_destination(std::string id, fs::path typed) const {
  const fs::path folder = clean_destination(typed);
  const fs::path destination = get(id).destination;
  // Needs no access to the folder, so the unchanged destination is accepted even if its disk
  // doesn't respond.
  if (picked_path(folder.string()) == destination) {
    co_return;  // also while its disk is away
  }
  const std::string stored =
      co_await disks_.run(folder, [folder, root = paths_.portable_root] { return store_path(folder, root); });
  // Storing and loading again brings the typed folder into the form that a project's destination
  // has, so that two spellings of one place can be equal.
  if (load_destination(stored) != destination) {
    throw ProjectError(
        "the folder of a project can't be changed, but a link from it to the place to which the files were moved keeps "
        "everything");
  }
}

Project ProjectRepository::rename(std::string_view id, std::string_view name) {
  db_.execute("UPDATE project SET name = ? WHERE id = ?", clean_name(name), id);
  // With an unknown id, the statement above changes no row, and `publish_update` then throws
  // UnknownProject. The other setters that run a single UPDATE rely on this too.
  return publish_update(id);
}

Project ProjectRepository::set_sources(std::string_view id, const std::vector<std::string>& sources) {
  // Cleaned before the transaction, so a refused list leaves the old sources in place. Deleting
  // and inserting together means that a failure can't leave the project without any.
  const auto clean = clean_sources(sources);
  db_.transaction([&] {
    db_.execute("DELETE FROM project_source WHERE project_id = ?", id);
    write_sources(id, clean);
  });
  return publish_update(id);
}

Project ProjectRepository::set_tags(std::string_view id, const std::vector<std::string>& tags) {
  const auto clean = clean_tags(tags);
  db_.transaction([&] {
    db_.execute("DELETE FROM project_tag WHERE project_id = ?", id);
    write_tags(id, clean);
  });
  return publish_update(id);
}

Project ProjectRepository::set_description(std::string_view id, const std::optional<std::string>& description) {
  db_.execute("UPDATE project SET description = ? WHERE id = ?", description, id);
  return publish_update(id);
}

bool ProjectRepository::describe_if_unset(std::string_view id, std::string_view description) {
  // One statement decides, so that a person who is writing meanwhile always wins.
  constexpr std::string_view UPDATE = "UPDATE project SET description = ? WHERE id = ? AND description IS NULL";
  const std::string_view draft = text::trim(description);
  // A blank draft is dropped because an empty text isn't NULL, and would keep later drafts out. An
  // unknown id matches no row and gives false as well.
  if (draft.empty() || db_.execute(UPDATE, draft, id) == 0) {
    return false;
  }
  publish_change(id, "updated");
  return true;
}

Project ProjectRepository::set_settings(std::string_view id, const std::optional<JsonObject>& settings,
                                        const std::optional<JsonObject>& sections) {
  const auto plugin_id = get(id).plugin_id;
  if (!plugin_id) {
    throw ProjectError(fmt::format("project {} has no plugin to configure", text::quote(id)));
  }
  db_.transaction([&] { settings_.replace(id, *plugin_id, settings, sections); });
  return publish_update(id);
}

Project ProjectRepository::set_plugin(std::string_view id, const std::optional<std::string>& plugin_id) {
  // Settings stored for the former plug-in aren't touched by this statement. As `read` joins by
  // plug-in, they apply again if the project returns to it.
  db_.execute("UPDATE project SET plugin_id = ? WHERE id = ?", plugin_id, id);
  return publish_update(id);
}

Project ProjectRepository::mark_seen(std::string_view id) {
  // The condition on `seen` makes a repeated call change no row, and so it announces nothing.
  const bool is_news = db_.execute("UPDATE project SET seen = 1 WHERE id = ? AND seen = 0", id) > 0;
  return is_news ? publish_update(id) : get(id);
}

// Announces nothing and leaves the generation as it is, so clients see the flag at their next
// read.
void ProjectRepository::note_destination_created(std::string_view id) {
  db_.execute("UPDATE project SET destination_created = 1 WHERE id = ?", id);
}

void ProjectRepository::note_files(std::string_view id, std::int64_t count, std::int64_t size) {
  if (db_.execute("UPDATE project SET files_count = ?, files_size = ? WHERE id = ?", count, size, id) > 0) {
    ++generation_;
    publish_change(id, "updated");
  }
}

awaitable<void> ProjectRepository::remove(std::string id, std::function<void()> before) {
  const fs::path folder = paths_.project_dir(id);
  // Marked before the commit, so that a kill at any later point leaves a trace. If the commit
  // doesn't happen, the project is still in the database, and `finish_deletions` takes just the
  // mark away.
  co_await pool_.run([folder, projects = paths_.projects_dir] { mark_as_deleted(folder, projects); });
  transaction([&] {
    if (before) {
      before();
    }
    mounts_.keep_after_deletion(id);
    db_.execute("DELETE FROM project WHERE id = ?", id);
    ++generation_;
    // Queued until the commit, since this runs inside `transaction`. If a later step there fails,
    // nobody is told of a deletion.
    publish_change(id, "deleted");
  });
  // Others close their files before the folder goes. This comes after the commit, when the project
  // can no longer be found in the database.
  co_await hooks_.before_drop(folder);
  co_await hooks_.until_durable();  // otherwise a power cut could bring the project back, without its records
  co_await pool_.run([folder, projects = paths_.projects_dir] { drop_folder(folder, projects); });
}

awaitable<void> ProjectRepository::finish_deletions() {
  const std::vector<fs::path> marked = co_await pool_.run([projects = paths_.projects_dir] {
    std::vector<fs::path> folders = entries_of(projects);
    std::erase_if(folders, [](const fs::path& folder) { return !fs::exists(folder / DELETED_MARK); });
    return folders;
  });
  for (const fs::path& folder : marked) {
    // The folder's name is the project's id. A project that still exists was marked but its
    // deletion wasn't committed, so it keeps its folder and loses the mark. For the others, the
    // interrupted removal is completed.
    const bool is_kept =
        db_.value<bool>("SELECT EXISTS (SELECT 1 FROM project WHERE id = ?)", folder.filename().string());
    co_await pool_.run([folder, is_kept, projects = paths_.projects_dir] {
      is_kept ? qv_sdk::platform::remove_file(folder / DELETED_MARK) : drop_folder(folder, projects);
    });
  }
}

void ProjectRepository::publish_change(std::string_view id, std::string_view what) {
  if (db_.in_transaction()) {
    // Copies both texts, since the views may end before the transaction does.
    unpublished_.emplace_back(id, what);
    return;
  }
  try {
    hooks_.on_changed(id, what);
  } catch (const std::exception&) {  // costs a stale screen, but never the change
    LOG.because(std::current_exception()).error("could not announce a change to project {}", id);
  }
}

Project ProjectRepository::publish_update(std::string_view id) {
  // Read before publishing, so an unknown id throws and no change is announced for it.
  Project project = get(id);
  publish_change(id, "updated");
  return project;
}

void ProjectRepository::write_sources(std::string_view id, const std::vector<std::string>& sources) {
  // Positions start at 0 and follow the list. `read` sorts by them, which brings the sources back
  // in the order in which they were given.
  for (std::size_t position = 0; position < sources.size(); ++position) {
    db_.execute("INSERT INTO project_source (project_id, position, value) VALUES (?, ?, ?)", id, position,
                sources[position]);
  }
}

void ProjectRepository::write_tags(std::string_view id, const std::set<std::string_view>& tags) {
  for (const std::string_view tag : tags) {
    db_.execute("INSERT INTO project_tag (project_id, tag) VALUES (?, ?)", id, tag);
  }
}

}  // namespace qv_core
