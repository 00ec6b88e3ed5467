#include "qv_core/cleanup.hpp"

#include <algorithm>
#include <ranges>
#include <set>
#include <vector>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::cleanup {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Folder;

constexpr qv_sdk::Logger LOG("qv_core.cleanup");

/// Removes files and folders by their real paths, and remembers which folders have lost something.
class Broom {
 public:
  /// Returns false if the file can't be removed: its folder may be read-only, it may itself be a folder, or a link may
  /// have taken the place of its folder.
  bool remove_file(const fs::path& file) {
    try {
      if (!open_ || open_->path() != file.parent_path()) {  // many files in a row lie in one folder
        open_.emplace(Folder::of(file));
      }
      open_->remove(file.filename());
      swept_.insert(open_->path());
      return true;
    } catch (const fs::filesystem_error&) {
      LOG.because(std::current_exception()).info("could not delete {}", file.string());
      return false;
    }
  }

  bool remove_empty_folder(const fs::path& folder) {
    try {
      const Folder above = Folder::of(folder);
      if (!above.remove_empty_folder(folder.filename())) {
        return false;
      }
      swept_.erase(folder);
      swept_.insert(above.path());
      return true;
    } catch (const fs::filesystem_error& error) {
      LOG.debug("{} stays: {}", folder.string(), error.what());
      return false;
    }
  }

  /// Waits until the removals are on the disk. Otherwise a power cut could bring back what a person was told is gone.
  void flush() const {
    for (const fs::path& folder : swept_) {
      try {
        Folder(folder).flush();
      } catch (const fs::filesystem_error&) {
        LOG.because(std::current_exception()).warning("a power cut may bring back files in {}", folder.string());
      }
    }
  }

 private:
  std::optional<Folder> open_;
  std::set<fs::path> swept_;
};

/// Removes the folders that are empty now, but only those in which the files stood, and those above them. The
/// destination may be a whole drive, where any other empty folder may be somebody's.
void prune_what_it_left(const fs::path& root, const std::set<fs::path>& stood_in, Broom& broom) {
  std::set<fs::path> chain;
  for (fs::path folder : stood_in) {
    for (; folder != root && chain.insert(folder).second; folder = folder.parent_path()) {
    }
  }
  for (const fs::path& folder : chain | std::views::reverse) {  // subfolders come after their parents
    broom.remove_empty_folder(folder);
  }
}

/// Removes all empty folders below `root`. Links are neither followed nor removed. If the folders can't be listed, they
/// all stay.
void prune_empty_folders(const fs::path& root, Broom& broom) {
  std::vector<fs::path> folders;
  try {
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root)) {
      if (!entry.is_symlink() && entry.is_directory()) {
        folders.push_back(entry.path());
      }
    }
  } catch (const fs::filesystem_error& error) {
    LOG.debug("the empty folders in {} stay: {}", root.string(), error.what());
    return;
  }
  for (const fs::path& folder : folders | std::views::reverse) {  // subfolders come after their parents
    broom.remove_empty_folder(folder);
  }
}

/// Returns whether it is the file itself that has the name already: some disks don't distinguish "a" from "A".
bool differs_in_case_alone(const fs::path& file, const fs::path& name) {
  const auto is_name = [&](const fs::directory_entry& entry) { return entry.path().filename() == name; };
  return text::lower(file.filename().string()) == text::lower(name.string()) &&
         std::ranges::none_of(fs::directory_iterator(file.parent_path()), is_name);
}

}  // namespace

Removal remove_downloads(const fs::path& destination, std::span<const std::string> relative_paths,
                         std::span<const std::string> somebody_elses, const std::stop_token& stop) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  std::set<fs::path> kept;
  for (const std::string& recorded : somebody_elses) {
    if (auto file = inside(root, recorded)) {
      kept.insert(*std::move(file));
    }
  }
  Removal removal;
  Broom broom;
  std::set<fs::path> stood_in;
  for (const std::string& recorded : relative_paths) {
    if (stop.stop_requested()) {
      return removal;
    }
    const auto file = inside(root, recorded);
    if (!file) {
      LOG.warning("refusing to delete a path outside the destination: {}", text::quote(recorded));
      ++removal.files_kept;
      continue;
    }
    stood_in.insert(file->parent_path());
    if (is_there(*file)) {
      ++(!kept.contains(*file) && broom.remove_file(*file) ? removal.files_removed : removal.files_kept);
    }
  }
  prune_what_it_left(root, stood_in, broom);
  broom.flush();
  return removal;
}

bool remove_if_empty(const fs::path& destination) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  Broom broom;
  prune_empty_folders(root, broom);
  const bool is_removed = broom.remove_empty_folder(root);
  broom.flush();
  return is_removed;
}

std::optional<fs::path> inside(const fs::path& root, std::string_view relative) {
  if (text::has_nul(relative)) {
    return std::nullopt;  // the system would stop reading there, and find another file
  }
  fs::path place = root / text::to_path(relative);
  while (place.has_relative_path() && (!place.has_filename() || place.filename() == ".")) {
    place = place.parent_path();
  }
  const fs::path name = place.filename();
  if (name == "..") {
    return std::nullopt;
  }
  place = qv_sdk::platform::real_path(place.parent_path()) / name;
  return place != root && qv_sdk::is_within(root, place) ? std::optional(place) : std::nullopt;
}

bool rename_file(const fs::path& file, const fs::path& name) {
  const Folder folder = Folder::of(file);
  if (!folder.move(file.filename(), folder, name)) {
    if (!differs_in_case_alone(file, name)) {
      return false;
    }
    folder.replace(file.filename(), folder, name);
  }
  folder.flush();
  return true;
}

bool is_there(const fs::path& path) {
  std::error_code error;
  const fs::file_type type = fs::symlink_status(path, error).type();
  if (type == fs::file_type::none) {
    LOG.warning("a recorded path cannot be examined, treating it as gone: {}", text::quote(path.string()));
  }
  return type != fs::file_type::none && type != fs::file_type::not_found;
}

}  // namespace qv_core::cleanup
