#include "qv_core/cleanup.hpp"

#include <algorithm>
#include <ranges>
#include <set>
#include <unordered_set>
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
using qv_sdk::platform::FileTime;
using qv_sdk::platform::Folder;

constexpr qv_sdk::Logger LOG("qv_core.cleanup");

/// Removes files and folders by their real paths, and remembers which folders have lost something.
class FileRemover {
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
void prune_what_it_left(const fs::path& root, const std::set<fs::path>& stood_in, FileRemover& broom) {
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
void prune_empty_folders(const fs::path& root, FileRemover& broom) {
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

Removal& Removal::operator+=(const Removal& more) {
  files_removed += more.files_removed;
  files_kept += more.files_kept;
  return *this;
}

struct DownloadRemover::Impl {
  fs::path root;
  qv_sdk::NameRules names;
  std::unordered_set<std::string> kept{};  ///< real paths, folded
  FileRemover remover{};
  std::set<fs::path> stood_in{};
  Removal removal{};
  std::string folder{};             ///< of the last file, as it was recorded
  std::optional<fs::path> place{};  ///< where that leads

  /// Returns what `inside` does. Many files in a row lie in one folder, and it takes a look at each part of the path to
  /// find out where that is.
  std::optional<fs::path> find(const std::string& recorded) {
    const std::string_view name = text::after_last(recorded, "/");
    const std::string_view above = std::string_view(recorded).substr(0, recorded.size() - name.size());
    const bool is_plain = !name.empty() && name != "." && name != ".." && !text::has_nul(name);
    if (is_plain && place && above == folder) {
      return *place / text::to_path(name);
    }
    auto file = inside(root, recorded);
    if (is_plain && file) {
      folder = above;
      place = file->parent_path();
    }
    return file;
  }
};

DownloadRemover::DownloadRemover(const fs::path& destination, qv_sdk::NameRules names)
    : impl_(std::make_unique<Impl>(Impl{qv_sdk::platform::real_path(destination), std::move(names)})) {}
DownloadRemover::~DownloadRemover() = default;

void DownloadRemover::keep(std::span<const std::string> paths) {
  for (const std::string& recorded : paths) {
    if (const auto file = impl_->find(recorded)) {
      impl_->kept.insert(impl_->names.fold(file->native()));
    }
  }
}

void DownloadRemover::remove(std::span<const std::string> paths, std::optional<FileTime> since) {
  Impl& all = *impl_;
  for (const std::string& recorded : paths) {
    const auto file = all.find(recorded);
    if (!file) {
      LOG.warning("refusing to delete a path outside the destination: {}", text::quote(recorded));
      ++all.removal.files_kept;
      continue;
    }
    all.stood_in.insert(file->parent_path());
    if (is_there(*file)) {
      const bool is_ours = !all.kept.contains(all.names.fold(file->native())) &&
                           !(since && qv_sdk::platform::changed_at(*file).value_or(FileTime::min()) > *since);
      ++(is_ours && all.remover.remove_file(*file) ? all.removal.files_removed : all.removal.files_kept);
    }
  }
}

Removal DownloadRemover::finish() {
  prune_what_it_left(impl_->root, impl_->stood_in, impl_->remover);
  impl_->remover.flush();
  return impl_->removal;
}

Removal remove_downloads(const fs::path& destination, std::span<const std::string> paths) {
  DownloadRemover clearance(destination);
  clearance.remove(paths);
  return clearance.finish();
}

bool remove_if_empty(const fs::path& destination) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  FileRemover broom;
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
