#include "qv_sdk/transfer/planned_names.hpp"

#include <algorithm>
#include <functional>
#include <utility>

namespace qv_sdk::transfer {
namespace {

constexpr std::hash<std::string_view> HASH;

}  // namespace

std::int64_t PlannedNames::take_number(const std::string& name) {
  const std::lock_guard lock(mutex_);
  latest_ = system_monotonic();
  return ++files_[HASH(name)].submitted;
}

void PlannedNames::add(std::string_view key, const std::string& name, std::int64_t number) {
  const std::lock_guard lock(mutex_);
  Files& files = files_[HASH(name)];
  files.last_number = std::max(files.last_number, static_cast<std::uint32_t>(number));
  if (files.key == 0) {
    files.key = HASH(key);
  } else if (files.key != HASH(key) && !std::exchange(files.are_several, true)) {
    repeated_.push_back(name);
  }
}

std::int64_t PlannedNames::last_number(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  const Files* const files = find(name);
  return files == nullptr ? 0 : files->last_number;
}

const PlannedNames::Files* PlannedNames::find(std::string_view name) const {
  const auto files = files_.find(HASH(name));
  return files == files_.end() ? nullptr : &files->second;
}

void PlannedNames::close(bool are_some_missing) {
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  are_some_missing_ = are_some_missing;
}

bool PlannedNames::are_all_known() const {
  const std::lock_guard lock(mutex_);
  return is_closed_ || system_monotonic() - latest_ >= SITE_TIMEOUT;
}

bool PlannedNames::are_some_missing() const {
  const std::lock_guard lock(mutex_);
  return are_some_missing_;
}

bool PlannedNames::is_repeated(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  const Files* const files = find(name);
  return files != nullptr && files->are_several;
}

std::vector<std::string> PlannedNames::take_repeated() {
  const std::lock_guard lock(mutex_);
  return std::exchange(repeated_, {});
}

}  // namespace qv_sdk::transfer
