#include "qv_core/run/file_changes.hpp"

#include <algorithm>
#include <iterator>

#include "qv_core/run/registry.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.file_changes");

constexpr const char* NO_FILE = "this item has no file to rename";
constexpr const char* NAME_TAKEN = "a file with that name is already there";

/// The partial files that a pump has left of these.
std::vector<std::string> parts_of(const std::vector<std::string>& keys, const fs::path& state_dir) {
  std::vector<std::string> parts;
  const auto traces = transfer::traces_in(state_dir).value_or(transfer::Traces());
  for (const std::string& key : keys) {
    if (const transfer::Trace* const trace = traces.find(key)) {
      parts.push_back(trace->part);
    }
  }
  return parts;
}

void move_file(const fs::path& destination, const std::string& current, const std::string& wanted) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  const auto from = cleanup::inside(root, current);
  const auto to = cleanup::inside(root, wanted);
  if (!from || !to) {
    LOG.warning("refusing to rename outside the destination: {} → {}", quote(current), quote(wanted));
    throw FileError(NAME_TAKEN);
  }
  if (!cleanup::is_there(*from)) {
    throw FileError(NO_FILE);
  }
  try {
    if (*from != *to) {
      qv_sdk::platform::rename_unless_taken(*from, *to);
    }
  } catch (const fs::filesystem_error& error) {
    if (error.code() == std::errc::file_exists) {
      throw FileError(NAME_TAKEN);
    }
    throw;
  }
}

}  // namespace

awaitable<std::int64_t> FileChanges::mark(Project project, std::optional<std::vector<std::string>> keys, Marks marks) {
  const auto write = [project_dir = core_.paths.project_dir(project.id), plugin_id = project.plugin_id, keys, marks] {
    return with_any_records(project_dir, plugin_id, [&](ProjectRegistry& records) {
      return keys ? records.files().mark(*keys, marks) : records.files().mark_everything(marks);
    });
  };
  const std::int64_t marked = co_await core_.pool.run(write);
  if (marked > 0) {
    core_.events.publish(ITEMS_MARKED, {{"project_id", project.id},
                                        {"everything", !keys},
                                        {"keys", keys ? Json(array_of(*keys)) : Json()},
                                        {"seen", marks.seen},
                                        {"favorite", marks.favorite}});
  }
  co_return marked;
}

awaitable<FileChanges::Discarded> FileChanges::discard(Project project, std::vector<std::string> keys) {
  struct Done {
    Discarded discarded{};
    std::optional<Holdings> held{};
  };
  const auto turn = co_await turn_of(project);
  const bool is_running =
      core_.runs.is_running(project.id);  // its pump knows of its partial files, and holds them open
  const auto [discarded, held] =
      co_await core_.pool.run([project, keys, is_running, project_dir = core_.paths.project_dir(project.id)] {
        return with_any_records(project_dir, project.plugin_id, [&](ProjectRegistry& records) {
          Discarded done{.items = records.files().discard(keys)};
          std::vector<std::string> paths = records.files().paths_of(keys);
          const fs::path state_dir = qv_sdk::commands::state_dir_of(project_dir, *project.plugin_id);
          const auto parts = is_running ? std::vector<std::string>() : parts_of(keys, state_dir);
          std::ranges::copy(parts, std::back_inserter(paths));
          done.removal = cleanup::remove_downloads(project.destination, paths);
          if (!parts.empty()) {
            transfer::forget_traces_in(state_dir, keys);  // somebody's browser may be the next to use such a name
          }
          records.files().forget_discarded(keys);
          records.journal().write("items.discarded",
                                  {{"count", done.items}, {"files_removed", done.removal.files_removed}}, "core");
          return Done{done, records.holdings()};
        });
      });
  if (held) {
    core_.projects.note_files(project.id, held->files, held->bytes);
    co_await core_.runs.recount(project.id);
  }
  if (discarded.items > 0) {
    core_.events.publish(ITEMS_GONE, {{"project_id", project.id},
                                      {"count", discarded.items},
                                      {"keys", keys.size() > GONE_KEYS_CAP ? Json() : Json(array_of(keys))}});
  }
  co_return discarded;
}

awaitable<std::string> FileChanges::rename(Project project, std::string key, std::string name) {
  const auto turn = co_await turn_of(project);
  const auto move = [project, key, name](ProjectRegistry& records) {
    const auto current = records.files().path_of(key);
    if (!current) {
      throw FileError(NO_FILE);
    }
    const std::string wanted = current->substr(0, current->size() - after_last(*current, "/").size()) + name;
    move_file(project.destination, *current, wanted);
    try {
      records.files().rename(key, wanted);
    } catch (const storage::DatabaseError&) {
      move_file(project.destination, wanted, *current);  // or the project would have lost it
      throw;
    }
    return wanted;
  };
  const std::string path =
      co_await core_.pool.run([move, plugin_id = project.plugin_id, project_dir = core_.paths.project_dir(project.id)] {
        return with_any_records(project_dir, plugin_id, move);
      });
  if (path.empty()) {
    throw FileError(NO_FILE);
  }
  core_.events.publish(ITEMS_RENAMED, {{"project_id", project.id}, {"key", key}, {"path", path}});
  co_return path;
}

awaitable<cleanup::Removal> FileChanges::remove_all(Project project) {
  const auto turn = co_await turn_of(project);
  co_return co_await core_.pool.run([project, project_dir = core_.paths.project_dir(project.id)] {
    std::vector<std::string> paths;
    std::vector<std::string> plugins_with_traces;
    for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
      if (const auto traces = transfer::traces_in(state_dir)) {
        plugins_with_traces.push_back(state_dir.filename().string());
        for (const auto& [key, trace] : *traces) {
          paths.push_back(trace.part);
        }
      }
    }
    std::ranges::move(
        with_any_records(project_dir, "",
                         [&](const ProjectRegistry& records) { return records.downloaded_paths(plugins_with_traces); }),
        std::back_inserter(paths));
    return cleanup::remove_downloads(project.destination, paths, project.destination_created);
  });
}

awaitable<transfer::CountingGate::Place> FileChanges::turn_of(const Project& project) {
  return turns_.try_emplace(project.id, 1).first->second.enter();
}

}  // namespace qv_core::run
