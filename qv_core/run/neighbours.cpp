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

using ByName = std::multimap<std::string, Holder, std::less<>>;

/// Returns the files that pumps of earlier runs have fetched or begun, and that the records don't have.
ByName leftovers_in(const fs::path& project_dir, const ProjectRegistry& records) {
  ByName leftovers;
  for (const fs::path& state_dir : entries_of(qv_sdk::commands::state_dir_of(project_dir, ""))) {
    for (const auto& [key, trace] : transfer::traces_in(state_dir).value_or(transfer::Traces())) {
      if (!records.has_file(key)) {
        leftovers.emplace(trace.name, Holder{.key = key, .url = trace.url});
      }
    }
  }
  return leftovers;
}

}  // namespace

struct NeighbourRecords::Held {
  Held(CorePaths its_paths, fs::path its_destination)
      : paths(std::move(its_paths)), destination(std::move(its_destination)) {}

  /// Returns what `work` makes of a project's records, or a default-constructed result if there are none or they can't
  /// be read.
  template <class Work>
  auto ask(const std::string& project_id, const Work& work) {
    using Found = std::invoke_result_t<Work, const ProjectRegistry&>;
    const fs::path project_dir = paths.project_dir(project_id);
    try {
      if (const auto found = open.find(project_id); found != open.end()) {
        found->second.take_over();
        return work(ProjectRegistry(found->second, ""));
      }
      if (unreadable.contains(project_id) || !has_records(project_dir)) {
        return Found();
      }
      storage::Database db = storage::open_project_db(project_dir, {.create_parents = false});
      Found found = work(ProjectRegistry(db, ""));
      if (!is_closed && open.size() < most_open()) {
        db.execute("PRAGMA cache_size = -256");  // in KB: there may be hundreds
        open.emplace(project_id, std::move(db));
      }
      return found;
    } catch (const std::exception&) {
      warn_of_unreadable(project_dir);
      open.erase(project_id);
      unreadable.insert(project_id);
      return Found();
    }
  }

  std::vector<Holder> holders_of(const Question& question) {
    const std::lock_guard lock(mutex);
    if (std::exchange(asked, question.neighbours) != question.neighbours) {
      let_go_of_others();
    }
    std::vector<Holder> holders = question.holders;
    const auto ask_all = [&](const auto& holders_at) {
      for (const Neighbour& neighbour : *asked) {
        if (const auto name = neighbour.name_of(question.name)) {
          std::ranges::move(holders_at(neighbour.id, *name), std::back_inserter(holders));
        }
      }
    };
    ask_all([this](const std::string& project_id, const std::string& name) {
      return ask(project_id, [&](const ProjectRegistry& records) { return records.holders_of(name); });
    });
    if (holders.empty()) {
      ask_all(std::bind_front(&Held::left_of, this));
    }
    if (holders.empty() && question.live_since && has_landed_since(*question.live_since, question.name)) {
      holders.emplace_back();
    }
    return holders;
  }

  std::vector<Holder> left_of(const std::string& project_id, const std::string& name) {
    auto found = leftovers.find(project_id);
    if (found == leftovers.end()) {
      const auto read = [&](const auto& records) { return leftovers_in(paths.project_dir(project_id), records); };
      found = leftovers.emplace(project_id, ask(project_id, read)).first;
    }
    const auto [first, last] = found->second.equal_range(name);
    std::vector<Holder> holders;
    std::transform(first, last, std::back_inserter(holders), [](const auto& entry) { return entry.second; });
    return holders;
  }

  bool has_landed_since(Time moment, const std::string& name) const {
    constexpr std::chrono::seconds COARSEST(2);  // the step in which a disk keeps times
    const auto file = qv_sdk::platform::status_of(destination / qv_sdk::text::to_path(name));
    return file && file->modified >= moment - COARSEST;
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
  const fs::path destination;
  std::mutex mutex;
  Neighbours asked;
  bool is_closed = false;  ///< a question that a cancelled task has left behind may come later

  // By the ids of their projects.
  std::map<std::string, storage::Database> open;
  std::map<std::string, ByName> leftovers;
  std::set<std::string> unreadable;
};

NeighbourRecords::NeighbourRecords(loop::Pool& pool, CorePaths paths, fs::path destination)
    : pool_(pool), held_(std::make_shared<Held>(std::move(paths), std::move(destination))) {}

awaitable<std::vector<Holder>> NeighbourRecords::holders_of(Question question) {
  return pool_.run([held = held_, question = std::move(question)] { return held->holders_of(question); });
}

awaitable<void> NeighbourRecords::close() {
  return pool_.run([held = held_] {
    const std::lock_guard lock(held->mutex);
    held->is_closed = true;
    held->open.clear();
  });
}

std::vector<std::string> names_held_by(const std::vector<Neighbour>& neighbours, const CorePaths& paths,
                                       const std::vector<std::string>& names) {
  std::vector<std::string> held;
  for (const Neighbour& neighbour : neighbours) {
    std::vector<std::string> there;
    for (const std::string& name : names) {
      if (auto other = neighbour.name_of(name)) {
        there.push_back(*std::move(other));
      }
    }
    const auto found = there.empty()
                           ? std::nullopt
                           : try_records(paths.project_dir(neighbour.id), "",
                                         [&](const ProjectRegistry& records) { return records.held_among(there); });
    for (const std::string& name : found.value_or(std::vector<std::string>())) {
      held.push_back(neighbour.below + name.substr(neighbour.above.size()));
    }
  }
  return held;
}

}  // namespace qv_core::run
