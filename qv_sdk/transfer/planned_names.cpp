#include "qv_sdk/transfer/planned_names.hpp"

#include <functional>
#include <utility>

namespace qv_sdk::transfer {
namespace {

constexpr std::hash<std::string_view> HASH;

}  // namespace

void PlannedNames::add(std::string_view key, const std::string& name) {
  const std::lock_guard lock(mutex_);
  const auto [entry, is_new] = keys_.try_emplace(HASH(name), HASH(key));
  if (!is_new && entry->second && entry->second != HASH(key)) {
    entry->second.reset();
    repeated_.push_back(name);
  }
}

void PlannedNames::stir() {
  const std::lock_guard lock(mutex_);
  latest_ = system_monotonic();
}

void PlannedNames::close() {
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
}

bool PlannedNames::are_all_known() const {
  const std::lock_guard lock(mutex_);
  return is_closed_ || system_monotonic() - latest_ >= SILENCE;
}

bool PlannedNames::is_repeated(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  const auto entry = keys_.find(HASH(name));
  return entry != keys_.end() && !entry->second;
}

std::vector<std::string> PlannedNames::take_repeated() {
  const std::lock_guard lock(mutex_);
  return std::exchange(repeated_, {});
}

}  // namespace qv_sdk::transfer
