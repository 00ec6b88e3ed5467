#include "qv_core/run/neighbours.hpp"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "qv_core/platform/process.hpp"

namespace qv_core::run {
namespace {

namespace fs = std::filesystem;

/// Databases that one run may keep open. Each has three descriptors, and other runs may be in the same folder.
std::size_t most_open() { return platform::descriptor_limit() / 32; }

}  // namespace

struct NeighbourRecords::Held {
  explicit Held(CorePaths its_paths) : paths(std::move(its_paths)) {}

  std::vector<Holder> holders_of(const Neighbours& neighbours, const std::string& name) {
    const std::lock_guard lock(mutex);
    if (std::exchange(asked, neighbours) != neighbours) {
      let_go_of_others();
    }
    std::vector<Holder> holders;
    for (const Neighbour& neighbour : *neighbours) {
      const auto there = neighbour.name_of(name);
      if (there && !unreadable.contains(neighbour.id)) {
        std::ranges::move(ask(neighbour.id, *there), std::back_inserter(holders));
      }
    }
    return holders;
  }

  /// A project may have been deleted.
  void let_go_of_others() {
    std::erase_if(open, [&](const auto& entry) {
      return std::ranges::find(*asked, entry.first, &Neighbour::id) == asked->end();
    });
  }

  std::vector<Holder> ask(const std::string& project_id, const std::string& name) {
    const fs::path project_dir = paths.project_dir(project_id);
    const auto look = [&](storage::Database& db) { return ProjectRegistry(db, "").holders_of(name); };
    try {
      if (const auto found = open.find(project_id); found != open.end()) {
        found->second.take_over();
        return look(found->second);
      }
      if (!has_records(project_dir)) {  // it has never run, or is being deleted
        return {};
      }
      storage::Database db = storage::open_project_db(project_dir, {.create_parents = false});
      std::vector<Holder> holders = look(db);
      if (open.size() < most_open()) {
        db.execute("PRAGMA cache_size = -256");  // in KB: there may be hundreds
        open.emplace(project_id, std::move(db));
      }
      return holders;
    } catch (const std::exception&) {
      warn_of_unreadable(project_dir);
      open.erase(project_id);
      unreadable.insert(project_id);
      return {};
    }
  }

  const CorePaths paths;
  std::mutex mutex;
  Neighbours asked;
  std::map<std::string, storage::Database> open;  ///< by the ids of their projects
  std::set<std::string> unreadable;
};

NeighbourRecords::NeighbourRecords(loop::Pool& pool, CorePaths paths)
    : pool_(pool), held_(std::make_shared<Held>(std::move(paths))) {}

awaitable<std::vector<Holder>> NeighbourRecords::holders_of(Neighbours neighbours, std::string name) {
  return pool_.run([held = held_, neighbours = std::move(neighbours), name = std::move(name)] {
    return held->holders_of(neighbours, name);
  });
}

awaitable<void> NeighbourRecords::close() {
  return pool_.run([held = held_] {
    const std::lock_guard lock(held->mutex);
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
    const auto found =
        there.empty() ? std::nullopt
                      : look_into_records(paths.project_dir(neighbour.id), "",
                                          [&](const ProjectRegistry& records) { return records.held_among(there); });
    for (const std::string& name : found.value_or(std::vector<std::string>())) {
      held.push_back(neighbour.below + name.substr(neighbour.above.size()));
    }
  }
  return held;
}

}  // namespace qv_core::run
