#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/numbered_names.hpp"

namespace qv_sdk::transfer {

/// The files that were in the destination before this run, by the names that its files want: each name with its
/// numbers. Some of them may be files of this run, fetched long ago by a project that was deleted since.
///
/// Belongs to the loop's thread, and looks at the disk in the pool, once for each folder and each name. All names are
/// planned ones, as `Destination::fitted` returns them.
class EarlierFiles {
 public:
  EarlierFiles(std::filesystem::path root, NameRules rules, loop::ThreadPool& pool);

  /// Notes whether there are any at all. Must be called before the run creates a file. Blocks on the disk.
  void begin();

  /// Returns false if there may be some. Thread-safe.
  bool is_empty() const { return is_empty_; }

  /// Returns the numbers under which files stand, sorted: 1 is the name itself. Valid as long as this object.
  awaitable<const std::vector<std::int64_t>*> numbers_of(std::string name);

  /// Returns whether a "name (2).jpg" was there, or one with a higher number.
  awaitable<bool> are_numbered(std::string name);

  /// Returns the names of those that have this size, and the same `hash_of_beginning`. Leaves out those from
  /// `mark_found`.
  awaitable<std::vector<std::string>> find_similar(std::string name, std::int64_t size, std::size_t beginning);

  /// To be called when a file of this run has turned out to be this one. No other will.
  void mark_found(std::string name) { found_.insert(std::move(name)); }
  bool is_found(const std::string& name) const { return found_.contains(name); }

 private:
  struct SameSize {
    std::vector<std::string> names{};
    std::optional<std::multimap<std::size_t, std::string>> by_beginning{};  ///< once somebody has asked
  };

  struct Namesakes {
    std::vector<std::int64_t> numbers{};
    std::map<std::int64_t, SameSize> by_size{};
  };

  awaitable<Namesakes*> of(std::string name);
  awaitable<std::vector<std::int64_t>> listed_numbers_of(std::string name);
  static Namesakes look(const std::filesystem::path& root, const std::string& name,
                        const std::vector<std::int64_t>& numbers);

  const std::filesystem::path root_;
  const NameRules rules_;
  loop::ThreadPool& pool_;
  bool is_empty_ = false;
  CountingGate reading_{1};
  std::map<std::string, NumberedNames> folders_;
  std::map<std::string, Namesakes> by_name_;
  std::unordered_set<std::string> found_;
};

}  // namespace qv_sdk::transfer
