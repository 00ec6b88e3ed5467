/*
 * Answers from caches which numbered variants of a name stood on the disk, and which of them
 * resemble a given file. A folder is listed first, then the listed numbers of a name are checked
 * in the pool and grouped by size, and beginnings are hashed only when a size matches. If begin
 * found the root empty, the lookups skip the disk. The caches aren't refreshed, so later changes
 * on the disk go unseen.
 */
#include "qv_sdk/transfer/earlier_files.hpp"

#include <ranges>
#include <stdexcept>
#include <utility>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/contents.hpp"
#include "qv_sdk/transfer/leftovers.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

namespace {

std::optional<std::size_t> beginning_of(const fs::path& root, const std::string& name) {
  try {
    return hash_of_beginning_of(real_path_of(root, name));
  } catch (const work::PermanentError&) {  // a link leads elsewhere by now
    return std::nullopt;
  }
}

}  // namespace

EarlierFiles::EarlierFiles(fs::path root, NameRules rules, loop::ThreadPool& pool)
    : root_(std::move(root)), rules_(std::move(rules)), pool_(pool) {}

void EarlierFiles::begin() {
  // A root that can't be examined counts as not empty, so the lookups still go to the disk.
  std::error_code unknown;
  is_empty_ = fs::is_empty(root_, unknown) && !unknown;
}

awaitable<const std::vector<std::int64_t>*> EarlierFiles::numbers_of(std::string name) {
  co_return &(co_await of(std::move(name)))->numbers;
}

awaitable<bool> EarlierFiles::are_numbered(std::string name) {
  const std::vector<std::int64_t> numbers = co_await listed_numbers_of(std::move(name));
  // Relies on ascending order: 1 and 3 give true, 1 alone gives false.
  co_return !numbers.empty() && numbers.back() > 1;
}

awaitable<std::vector<std::string>> EarlierFiles::find_similar(std::string name, std::int64_t size,
                                                               std::size_t beginning) {
  std::vector<std::string> names;
  // The reference stays valid across the waits below, since map entries don't move and none is
  // erased here.
  auto& by_size = (co_await of(std::move(name)))->by_size;
  const auto found = by_size.find(size);
  if (found == by_size.end()) {
    co_return names;
  }
  SameSize& files = found->second;
  // Taken only after the call of `of`, which may need the same single permit and would otherwise
  // wait forever. Whoever waits here finds the hashes ready afterwards.
  const CountingGate::Permit permit = co_await reading_.acquire();
  if (!files.by_beginning) {
    files.by_beginning = co_await pool_.run([root = root_, all = files.names] {
      std::multimap<std::size_t, std::string> by_beginning;
      for (const std::string& each : all) {
        if (const auto hash = beginning_of(root, each)) {
          by_beginning.emplace(*hash, each);
        }
      }
      return by_beginning;
    });
  }
  const auto [first, last] = files.by_beginning->equal_range(beginning);
  for (const std::string& each : std::ranges::subrange(first, last) | std::views::values) {
    // Checked on each call rather than when hashing, so that files marked since then are left out,
    // too.
    if (!is_found(each)) {
      names.push_back(each);
    }
  }
  co_return names;
}

awaitable<EarlierFiles::Namesakes*> EarlierFiles::of(std::string name) {
  const std::string folded = rules_.fold(name);
  if (const auto known = by_name_.find(folded); known != by_name_.end()) {
    co_return &known->second;
  }
  Namesakes found;
  if (!is_empty_) {
    found = co_await pool_.run(
        [root = root_, name, numbers = co_await listed_numbers_of(name)] { return look(root, name, numbers); });
  }
  // Two callers may have looked at once. The first result stays, because pointers to it may be in
  // use.
  co_return &by_name_.try_emplace(folded, std::move(found)).first->second;
}

/// Returns the numbers that the folder's listing shows, even if nothing can be told of their files.
awaitable<std::vector<std::int64_t>> EarlierFiles::listed_numbers_of(std::string name) {
  if (is_empty_) {
    co_return std::vector<std::int64_t>();
  }
  const std::string_view last = text::after_last(name, "/");
  // For "a/b.jpg", the last 5 of 7 characters are cut off, which leaves "a/".
  std::string folder = name.substr(0, name.size() - last.size());
  const CountingGate::Permit permit = co_await reading_.acquire();
  // Searched under the permit, so that a folder isn't listed twice by simultaneous callers.
  auto known = folders_.find(folder);
  if (known == folders_.end()) {
    NumberedNames names = co_await pool_.run(
        [path = root_ / text::to_path(folder), rules = rules_] { return NumberedNames(path, rules); });
    known = folders_.emplace(std::move(folder), std::move(names)).first;
  }
  co_return known->second.numbers_of(last, rules_);
}

/// Leaves out numbers whose files aren't there, or can't be examined: a link leads elsewhere, or the folder can't be
/// entered.
EarlierFiles::Namesakes EarlierFiles::look(const fs::path& root, const std::string& name,
                                           const std::vector<std::int64_t>& numbers) {
  Namesakes found;
  for (const std::int64_t number : numbers) {
    std::string each = numbered(name, number);
    try {
      if (const auto file = platform::status_of(real_path_of(root, each)); file && file->is_regular) {
        // Keeps the order of the listed numbers.
        found.numbers.push_back(number);
        found.by_size[static_cast<std::int64_t>(file->size)].names.push_back(std::move(each));
      }
    } catch (const std::runtime_error&) {  // see above  NOLINT(bugprone-empty-catch)
    }
  }
  return found;
}

}  // namespace qv_sdk::transfer
