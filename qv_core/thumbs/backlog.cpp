#include "qv_core/thumbs/backlog.hpp"

#include <iterator>
#include <utility>

namespace qv_core::thumbs {

void Backlog::add(File file) {
  const auto place = places_.find(Name{file.home->project_dir.native(), file.key});
  if (place != places_.end()) {
    (*place)->path = std::move(file.path);
  } else {
    places_.insert(files_.insert(files_.end(), std::move(file)));
  }
}

ThumbRequest Backlog::pop() {
  places_.erase(places_.find(files_.begin()));
  const File file = std::move(files_.front());
  files_.pop_front();
  return file.home->request_for(file.key, file.path);
}

bool Backlog::has(const std::filesystem::path& project_dir, std::string_view key) const {
  return places_.contains(Name{project_dir.native(), key});
}

void Backlog::remove(const std::filesystem::path& project_dir, std::string_view key) {
  if (const auto place = places_.find(Name{project_dir.native(), key}); place != places_.end()) {
    const auto file = *place;
    places_.erase(place);
    files_.erase(file);
  }
}

void Backlog::remove_all(const std::filesystem::path& project_dir) {
  for (auto file = files_.begin(); file != files_.end();) {
    const auto next = std::next(file);
    if (file->home->project_dir == project_dir) {
      places_.erase(places_.find(file));
      files_.erase(file);
    }
    file = next;
  }
}

void Backlog::clear() {
  places_.clear();
  files_.clear();
}

}  // namespace qv_core::thumbs
