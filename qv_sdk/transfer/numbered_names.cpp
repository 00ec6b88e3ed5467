#include "qv_sdk/transfer/numbered_names.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <random>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t MAX_NAME_LENGTH = 255;
constexpr std::size_t MAX_EXTENSION_LENGTH = 32;  // with its dot
constexpr std::size_t NEVER_CUT = 180;            // bytes at the beginning of a name

/// Returns the name with `ending` after it. Cuts the name if it would get too long.
std::string name_with(std::string_view name, std::string_view ending) {
  while (name.size() + ending.size() > MAX_NAME_LENGTH && !name.empty()) {
    text::take_last(name);
  }
  return std::string(name).append(ending);
}

/// Like the above, for the last name of a path.
std::string with_ending(std::string_view path, std::string_view ending) {
  const std::string_view name = text::after_last(path, "/");
  return std::string(path.substr(0, path.size() - name.size())).append(name_with(name, ending));
}

/// Returns where the extension of a file's name begins, or the end of the name if it has none. Anything long after a
/// dot is a part of the name, as in "Mr. Smith goes on a long journey".
std::size_t extension_begin(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  const bool is_there = dot != 0 && dot != std::string_view::npos && name.size() - dot <= MAX_EXTENSION_LENGTH;
  return is_there ? dot : name.size();
}

std::size_t hash_of(std::string_view stem, std::string_view extension, const NameRules& rules) {
  return std::hash<std::string>()(rules.fold(std::string(stem.substr(0, NEVER_CUT)).append(extension)));
}

/// Removes " (2)" from the end of a name, and returns the number, or 1 if there is none.
std::int64_t take_number(std::string_view& stem) {
  const std::size_t begin = stem.rfind(" (");
  if (begin == std::string_view::npos || !stem.ends_with(')')) {
    return 1;
  }
  const auto number = text::small_number(stem.substr(begin + 2, stem.size() - begin - 3));
  stem = number ? stem.substr(0, begin) : stem;
  return number.value_or(1);
}

}  // namespace

std::string cut_to_fit(std::string_view path) {
  if (path.size() <= MAX_NAME_LENGTH) {
    return std::string(path);
  }
  std::string whole;
  const std::string_view name = text::after_last(path, "/");
  for (std::string_view folders = path.substr(0, path.size() - name.size()); !folders.empty();) {
    whole.append(name_with(text::consume_until(folders, "/"), "")).append("/");
  }
  return whole.append(numbered(name, 1));
}

std::string numbered(std::string_view path, std::int64_t number) {
  const std::string_view name = text::after_last(path, "/");
  const std::size_t stem = path.size() - name.size() + extension_begin(name);
  const std::string mark = number == 1 ? "" : fmt::format(" ({})", number);
  return with_ending(path.substr(0, stem), mark + std::string(path.substr(stem)));
}

std::string part_of(std::string_view path) { return with_ending(path, work::PART_SUFFIX); }

std::string unique_part_of(std::string_view path) {
  return with_ending(path, fmt::format(".{:08x}{}", std::random_device()(), work::PART_SUFFIX));
}

NumberedNames::NumberedNames(const fs::path& folder, const NameRules& rules) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    // Some disks list a name decomposed that was created composed.
    const std::string composed = text::composed(entry->path().filename().string());
    const std::string_view name = composed;
    const std::string_view extension = name.substr(extension_begin(name));
    std::string_view stem = name.substr(0, name.size() - extension.size());
    numbers_.emplace_back(hash_of(stem, extension, rules), 1);
    if (const std::int64_t number = take_number(stem); number > 1) {
      numbers_.emplace_back(hash_of(stem, extension, rules), number);
    }
  }
  std::ranges::sort(numbers_);
}

std::vector<std::int64_t> NumberedNames::numbers_of(std::string_view planned, const NameRules& rules) const {
  const std::string composed = text::composed(std::string(planned));
  const std::string_view name = composed;
  const std::size_t begin = extension_begin(name);
  const std::size_t hash = hash_of(name.substr(0, begin), name.substr(begin), rules);
  std::vector<std::int64_t> numbers;
  for (auto each = std::ranges::lower_bound(numbers_, std::pair(hash, std::numeric_limits<std::int64_t>::min()));
       each != numbers_.end() && each->first == hash; ++each) {
    numbers.push_back(each->second);
  }
  return numbers;
}

}  // namespace qv_sdk::transfer
