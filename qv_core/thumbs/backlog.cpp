/*
 * Keeps waiting files in a list for their order, and a set of list iterators to find them by
 * project folder and key. The set hashes and compares through its iterators, so a list node must
 * outlive its entry in the set.
 */
#include "qv_core/thumbs/backlog.hpp"

#include <iterator>
#include <utility>

namespace qv_core::thumbs {

void Backlog::add(File file) {
  const auto indexed = index_.find(Id{file.project->project_dir.native(), file.key});
  // Only the path changes, which is no part of the hash, so the entry stays valid.
  if (indexed != index_.end()) {
    (*indexed)->path = std::move(file.path);
  } else {
    index_.insert(files_.insert(files_.end(), std::move(file)));
  }
}

ThumbRequest Backlog::pop() {
  // Before `pop_front`, since this lookup reads the file's key.
  index_.erase(index_.find(files_.begin()));
  const File file = std::move(files_.front());
  files_.pop_front();
  return file.project->request_for(file.key, file.path);
}

bool Backlog::has(const std::filesystem::path& project_dir, std::string_view key) const {
  return index_.contains(Id{project_dir.native(), key});
}

void Backlog::remove(const std::filesystem::path& project_dir, std::string_view key) {
  if (const auto indexed = index_.find(Id{project_dir.native(), key}); indexed != index_.end()) {
    // Copied, because erasing the entry destroys the iterator it holds.
    const auto file = *indexed;
    index_.erase(indexed);
    files_.erase(file);
  }
}

void Backlog::remove_all(const std::filesystem::path& project_dir) {
  for (auto file = files_.begin(); file != files_.end();) {
    const auto next = std::next(file);
    if (file->project->project_dir == project_dir) {
      index_.erase(index_.find(file));
      files_.erase(file);
    }
    file = next;
  }
}

void Backlog::clear() {
  index_.clear();
  files_.clear();
}

}  // namespace qv_core::thumbs
