#include "qv_core/run/neighbours.hpp"

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "qv_core/platform/process.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;
namespace transfer = qv_sdk::transfer;

/// Returns how many databases one run may keep open. Each has three descriptors, and other runs may be in the same
/// folder.
std::size_t most_open() { return platform::descriptor_limit() / 32; }

using ByPath = std::multimap<std::string, Holder, std::less<>>;

/// Returns the files that pumps of earlier runs have fetched or begun, and that the records don't have.
ByPath leftovers_in(const fs::path& project_dir, const ProjectRegistry& records, const qv_sdk::NameRules& names) {
  ByPath leftovers;
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    for (const auto& [key, trace] : transfer::traces_in(state_dir).value_or(transfer::Traces())) {
      if (!records.has_file(key)) {
        leftovers.emplace(names.fold(trace.name),
                          Holder{.key = key, .size = trace.size, .url = trace.url, .has_fetched = true});
      }
    }
  }
  return leftovers;
}

}  // namespace

struct NeighbourRecords::Held {
  Held(CorePaths its_paths, qv_sdk::NameRules its_names) : paths(std::move(its_paths)), names(std::move(its_names)) {}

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
    std::vector<Holder> holders = question.holders;
    std::optional<Holder> elsewhere;
    bool is_in_doubt = false;
    for (const Neighbour& neighbour : *asked) {
      const auto path = neighbour.path_of(question.path);
      if (!path) {
        continue;
      }
      auto found = ask(neighbour.id, [&](const ProjectRegistry& records) {
        return std::pair(records.holders_of(*path, names), records.holder(question.key));
      });
      if (!found) {
        is_in_doubt = true;
        continue;
      }
      auto& [there, same_key] = *found;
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
          std::ranges::move(left_of(neighbour.id, *path), std::back_inserter(holders));
        }
      }
    }
    return {{std::move(holders), std::move(elsewhere)}, is_in_doubt};
  }

  std::vector<Holder> left_of(const std::string& project_id, const std::string& path) {
    auto found = leftovers.find(project_id);
    if (found == leftovers.end()) {
      const auto read = [&](const auto& records) {
        return leftovers_in(paths.project_dir(project_id), records, names);
      };
      found = leftovers.emplace(project_id, ask(project_id, read).value_or(ByPath())).first;
    }
    const auto [first, last] = found->second.equal_range(path);
    std::vector<Holder> holders;
    std::transform(first, last, std::back_inserter(holders), [](const auto& entry) { return entry.second; });
    return holders;
  }

  std::vector<std::string> held_among(const std::vector<Neighbour>& neighbours,
                                      const std::vector<std::string>& wanted) {
    const std::lock_guard lock(mutex);
    std::vector<std::string> folded;
    std::ranges::transform(wanted, std::back_inserter(folded), [&](const auto& path) { return names.fold(path); });
    std::vector<std::string> held;
    for (const Neighbour& neighbour : neighbours) {
      std::vector<std::string> there;
      for (const std::string& path : folded) {
        if (auto other = neighbour.path_of(path)) {
          there.push_back(*std::move(other));
        }
      }
      if (there.empty()) {
        continue;
      }
      const auto found =
          ask(neighbour.id, [&](const ProjectRegistry& records) { return records.held_among(there, names); });
      if (!found) {
        throw UnreadableNeighbour(neighbour.name);
      }
      for (const std::string& path : *found) {
        if (auto own = neighbour.path_from(path)) {
          held.push_back(*std::move(own));
        }
      }
    }
    return held;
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

NeighbourRecords::NeighbourRecords(loop::Pool& pool, loop::Pool& disk, CorePaths paths, fs::path destination,
                                   qv_sdk::NameRules names)
    : pool_(pool),
      disk_(disk),
      destination_(std::move(destination)),
      held_(std::make_shared<Held>(std::move(paths), std::move(names))) {}

awaitable<NeighbourRecords::Answer> NeighbourRecords::ask(Question question) {
  auto [answer, is_in_doubt] = co_await pool_.run([held = held_, question] { return held->answer(question); });
  if (answer.holders.empty() && (is_in_doubt || question.live_since)) {
    const fs::path path = destination_ / qv_sdk::text::to_path(question.path);
    const auto file = co_await disk_.run([path] { return qv_sdk::platform::status_of(path); });
    constexpr std::chrono::seconds COARSEST(2);  // the step in which a disk keeps times
    if (file && (is_in_doubt || file->modified >= *question.live_since - COARSEST)) {
      answer.holders.emplace_back();
    }
  }
  co_return answer;
}

awaitable<std::vector<std::string>> NeighbourRecords::held_among(
    std::vector<Neighbour> neighbours, std::shared_ptr<const std::vector<std::string>> paths) {
  return pool_.run([held = held_, neighbours = std::move(neighbours), paths = std::move(paths)] {
    return held->held_among(neighbours, *paths);
  });
}

awaitable<void> NeighbourRecords::close() {
  return pool_.run([held = held_] {
    const std::lock_guard lock(held->mutex);
    held->is_closed = true;
    held->open.clear();
  });
}

}  // namespace qv_core::run
