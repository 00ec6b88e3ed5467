#include "qv_core/run/neighbours.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <ranges>
#include <set>
#include <utility>

#include "qv_core/platform/process.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;

/// Returns how many databases one run may keep open. Each has three descriptors, and other runs may be in the same
/// folder.
std::size_t most_open() { return platform::descriptor_limit() / 32; }

/// A file that a pump has fetched or begun, and that the records don't have.
struct Leftover {
  ItemFile holder;
  bool is_whole = false;  ///< otherwise, a file that has its name is somebody else's
};
using ByPath = std::multimap<std::string, Leftover, std::less<>>;

ByPath leftovers_in(const fs::path& project_dir, const ProjectRegistry& records, const qv_sdk::NameRules& names) {
  ByPath leftovers;
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    for (const auto& [key, trace] : transfer::traces_in(state_dir).value_or(transfer::Traces())) {
      if (!records.has_file(key)) {
        ItemFile holder{.key = key, .size = trace.size, .url = trace.url, .has_fetched = true};
        if (!trace.replaces) {  // otherwise, the older file may still be there
          holder.version = qv_sdk::text::write_json(trace.version().to_json(), qv_sdk::text::COMPACT);
        }
        leftovers.emplace(names.fold(trace.name), Leftover{std::move(holder), trace.written.has_value()});
      }
    }
  }
  return leftovers;
}

/// Returns what `look` makes of a project's records, or a default-constructed result if there are none.
auto look_into(const fs::path& project_dir, const auto& look) {
  const auto glance = [&](storage::Database& db) { return look(ProjectRegistry(db, "")); };
  const auto found = storage::try_read_project_db(project_dir, glance);
  return found ? *found : with_existing_records(project_dir, "", look);
}

/// Returns which of these files the neighbour has on record.
FilesOfOthers on_record(const CorePaths& core_paths, const Neighbour& neighbour, const std::vector<std::string>& paths,
                        const qv_sdk::NameRules& names) {
  std::vector<std::string> theirs;
  for (const std::string& path : paths) {
    if (auto there = neighbour.path_of(path)) {
      theirs.push_back(*std::move(there));
    }
  }
  FilesOfOthers held;
  if (theirs.empty()) {
    return held;
  }
  const fs::path project_dir = core_paths.project_dir(neighbour.id);
  try {
    const auto look = [&](const ProjectRegistry& records) { return records.held_among(theirs, names); };
    for (const std::string& path : look_into(project_dir, look)) {
      held.emplace(neighbour.path_from(path).value(), neighbour.name);
    }
    return held;
  } catch (const std::exception&) {
    warn_of_unreadable(project_dir);
    throw FileError(
        fmt::format("The records of “{0}”, which uses the same folder, can't be read. Try again later, or delete “{0}” "
                    "without its files first.",
                    neighbour.name));
  }
}

}  // namespace

std::vector<std::string> folded(const std::vector<std::string>& paths, const qv_sdk::NameRules& names) {
  std::vector<std::string> each;
  std::ranges::transform(paths, std::back_inserter(each), [&](const std::string& path) { return names.fold(path); });
  return each;
}

awaitable<FilesOfOthers> on_record_among(loop::ThreadPool& pool, CorePaths core_paths,
                                         std::vector<Neighbour> neighbours, Paths paths, qv_sdk::NameRules names) {
  if (neighbours.empty()) {
    co_return FilesOfOthers();
  }
  co_return co_await pool.run([=, neighbours = std::move(neighbours)] {
    const std::vector<std::string> wanted = folded(*paths, names);
    FilesOfOthers held;
    for (const Neighbour& neighbour : neighbours) {
      held.merge(on_record(core_paths, neighbour, wanted, names));
    }
    return held;
  });
}

void pass_on_versions(const CorePaths& core_paths, const Project& project, const std::vector<Neighbour>& neighbours,
                      const std::vector<std::string>& paths) {
  const qv_sdk::NameRules as_written;
  std::vector<ItemFile> ours =
      with_existing_records(core_paths.project_dir(project.id), "",
                            [&](const ProjectRegistry& records) { return records.files_among(paths, as_written); });
  // Without a version, a file was only recognised, perhaps after the person had changed it.
  std::erase_if(ours, [](const ItemFile& each) { return !each.version || !each.size; });
  const auto is_still_there = [&](const ItemFile& file) {
    const auto found = qv_sdk::platform::status_of(project.destination / qv_sdk::text::to_path(file.path));
    return found && std::cmp_equal(found->size, *file.size);
  };
  for (const Neighbour& neighbour : neighbours) {
    std::map<std::string, const ItemFile*> by_path;
    for (const ItemFile& each : ours) {
      if (auto path = neighbour.path_of(each.path)) {
        by_path.emplace(*std::move(path), &each);
      }
    }
    const auto shared = by_path | std::views::keys;
    const std::vector<std::string> shared_paths(shared.begin(), shared.end());
    const fs::path project_dir = core_paths.project_dir(neighbour.id);
    try {
      std::vector<ItemFile> theirs = look_into(
          project_dir, [&](const ProjectRegistry& records) { return records.files_among(shared_paths, as_written); });
      std::erase_if(theirs, [&](const ItemFile& each) {
        const ItemFile& latest = *by_path.at(each.path);
        const bool is_newer = each.size != latest.size && is_still_there(latest);
        return each.url != latest.url || (each.version && !is_newer);
      });
      if (!theirs.empty()) {
        with_existing_records(project_dir, "", [&](ProjectRegistry& records) {
          for (const ItemFile& each : theirs) {
            const ItemFile& latest = *by_path.at(each.path);
            records.replace_version(each.key, *latest.size, *latest.version);
          }
        });
      }
    } catch (const std::exception&) {
      warn_of_unreadable(project_dir);
    }
  }
}

struct NeighbourRecords::Impl {
  Impl(CorePaths its_paths, qv_sdk::NameRules its_names) : paths(std::move(its_paths)), names(std::move(its_names)) {}

  /// Returns what `work` makes of a project's records, or a default-constructed result if there are none. Returns
  /// `std::nullopt` if they can't be read.
  template <class Work>
  auto ask(const std::string& project_id, const Work& work) {
    using Found = std::invoke_result_t<Work, const ProjectRegistry&>;
    const fs::path project_dir = paths.project_dir(project_id);
    if (unreadable.contains(project_id)) {
      return std::optional<Found>();
    }
    try {
      if (const auto found = open.find(project_id); found != open.end()) {
        found->second.take_over();
        return std::optional(work(ProjectRegistry(found->second, "")));
      }
      if (!has_records(project_dir)) {
        return std::optional(Found());
      }
      storage::Database db = storage::open_project_db(project_dir, {.create_parents = false});
      Found found = work(ProjectRegistry(db, ""));
      if (!is_closed && open.size() < most_open()) {
        db.execute("PRAGMA cache_size = -256");  // in KB: there may be hundreds
        open.emplace(project_id, std::move(db));
      }
      return std::optional(std::move(found));
    } catch (const std::exception&) {
      open.erase(project_id);
      std::error_code unknown;
      if (!fs::exists(project_dir / storage::PROJECT_DB_NAME, unknown) && !unknown) {
        return std::optional(Found());  // the project was deleted meanwhile
      }
      warn_of_unreadable(project_dir);
      unreadable.insert(project_id);
      return std::optional<Found>();
    }
  }

  /// Also returns whether the records of a neighbour that may have the path can't be read.
  std::pair<Answer, bool> answer(const Question& question) {
    const std::lock_guard lock(mutex);
    if (std::exchange(asked, question.neighbours) != question.neighbours) {
      let_go_of_others();
    }
    std::vector<ItemFile> holders = question.holders;
    std::optional<ItemFile> elsewhere;
    bool is_on_record = false;
    bool is_in_doubt = false;
    for (const Neighbour& neighbour : *asked) {
      const auto path = neighbour.path_of(question.path);
      if (!path) {
        continue;
      }
      auto found = ask(neighbour.id, [&](const ProjectRegistry& records) {
        return std::pair(records.files_at(*path, names), records.file_of(question.key));
      });
      if (!found) {
        is_in_doubt = true;
        continue;
      }
      auto& [there, same_key] = *found;
      is_on_record = is_on_record || !there.empty();
      std::ranges::move(there, std::back_inserter(holders));
      const auto other = same_key ? neighbour.path_from(same_key->path) : std::nullopt;
      if (other && names.fold(*other) != question.path && (!elsewhere || same_key->url == question.url)) {
        elsewhere = std::move(same_key);
        elsewhere->path = *other;
      }
    }
    if (holders.empty()) {
      for (const Neighbour& neighbour : *asked) {
        if (const auto path = neighbour.path_of(question.path)) {
          std::ranges::move(left_of(neighbour.id, *path, question), std::back_inserter(holders));
        }
      }
    }
    return {{std::move(holders), is_on_record, std::move(elsewhere)}, is_in_doubt};
  }

  /// Returns the items of a neighbour that may have brought the file, or that are to have the free path.
  std::vector<ItemFile> left_of(const std::string& project_id, const std::string& path, const Question& question) {
    const auto look = [&] {
      auto found = leftovers.find(project_id);
      if (found == leftovers.end()) {
        const auto read = [&](const auto& records) {
          return leftovers_in(paths.project_dir(project_id), records, names);
        };
        found = leftovers.emplace(project_id, ask(project_id, read).value_or(ByPath())).first;
      }
      const auto [first, last] = found->second.equal_range(path);
      std::vector<ItemFile> holders;
      for (const Leftover& leftover : std::ranges::subrange(first, last) | std::views::values) {
        if (leftover.is_whole || !question.is_there) {
          holders.push_back(leftover.holder);
        }
      }
      return std::pair(std::move(holders), first != last);
    };
    auto [holders, are_any] = look();
    if (holders.empty() && are_any && question.running_since) {  // a run may have finished the file since we read that
      leftovers.erase(project_id);
      holders = look().first;
    }
    return holders;
  }

  /// Forgets what may not hold any more when the neighbours have changed: a project may have been deleted, or a run may
  /// have ended.
  void let_go_of_others() {
    leftovers.clear();
    std::erase_if(open, [&](const auto& entry) {
      return std::ranges::find(*asked, entry.first, &Neighbour::id) == asked->end();
    });
  }

  const CorePaths paths;
  const qv_sdk::NameRules names;
  std::mutex mutex;
  Neighbours asked;
  bool is_closed = false;  ///< a question that a cancelled task has left behind may come later

  // By the ids of their projects.
  std::map<std::string, storage::Database> open;
  std::map<std::string, ByPath> leftovers;
  std::set<std::string> unreadable;
};

NeighbourRecords::NeighbourRecords(loop::ThreadPool& pool, loop::ThreadPool& disk, CorePaths paths,
                                   fs::path destination, qv_sdk::NameRules names)
    : pool_(pool),
      disk_(disk),
      destination_(std::move(destination)),
      impl_(std::make_shared<Impl>(std::move(paths), std::move(names))) {}

awaitable<NeighbourRecords::Answer> NeighbourRecords::ask(Question question) {
  auto [answer, is_in_doubt] = co_await pool_.run([opened = impl_, question] { return opened->answer(question); });
  if (question.is_there && answer.holders.empty() && (is_in_doubt || question.running_since)) {
    const fs::path path = destination_ / qv_sdk::text::to_path(question.path);
    const auto file = co_await disk_.run([path] { return qv_sdk::platform::status_of(path); });
    constexpr std::chrono::seconds COARSEST(2);  // the step in which a disk keeps times
    if (file && (is_in_doubt || file->modified >= *question.running_since - COARSEST)) {
      answer.holders.emplace_back();
    }
  }
  co_return answer;
}

awaitable<void> NeighbourRecords::close() {
  return pool_.run([opened = impl_] {
    const std::lock_guard lock(opened->mutex);
    opened->is_closed = true;
    opened->open.clear();
  });
}

}  // namespace qv_core::run
