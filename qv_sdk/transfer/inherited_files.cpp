/*
 * Remembers inherited files by key, under one mutex, until they fail with no newer form left to
 * try. `update` stores such a form, and `take_newer` or `end` hands it out once.
 */
#include "qv_sdk/transfer/inherited_files.hpp"

#include <utility>

namespace qv_sdk::transfer {

void InheritedFiles::add(const Wanted& file) {
  const std::lock_guard lock(mutex_);
  files_.try_emplace(file.key(), File{.number = file.number});
}

bool InheritedFiles::update(Wanted& file) {
  const std::lock_guard lock(mutex_);
  const auto known = files_.find(file.key());
  if (known == files_.end()) {
    return false;
  }
  // Set before the text is made, so that the form is written from a file with its old number.
  file.number = known->second.number;
  if (!known->second.has_ended) {
    known->second.newer_form = file.to_text();
  }
  return true;
}

std::optional<std::string> InheritedFiles::take_newer(const std::string& key) {
  const std::lock_guard lock(mutex_);
  const auto file = files_.find(key);
  if (file == files_.end() || file->second.newer_form.empty()) {
    return std::nullopt;
  }
  return std::exchange(file->second.newer_form, {});
}

std::optional<std::string> InheritedFiles::end(const std::string& key, bool has_failed) {
  const std::lock_guard lock(mutex_);
  const auto file = files_.find(key);
  if (file == files_.end()) {
    return std::nullopt;
  }
  std::string newer = std::exchange(file->second.newer_form, {});
  // The file doesn't count as ended yet, so `update` can still store another form during the next
  // attempt.
  if (has_failed && !newer.empty()) {
    return newer;
  }
  file->second.has_ended = true;
  if (has_failed) {
    files_.erase(file);
  }
  return std::nullopt;
}

}  // namespace qv_sdk::transfer
