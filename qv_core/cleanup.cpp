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
      if (!last_folder_ || last_folder_->path() != file.parent_path()) {  // many files in a row lie in one folder
        last_folder_.emplace(Folder::of(file));
      }
      last_folder_->remove(file.filename());
      changed_folders_.insert(last_folder_->path());
      return true;
    } catch (const fs::filesystem_error&) {
      LOG.because(std::current_exception()).info("could not delete {}", file.string());
      return false;
    }
  }

  bool remove_empty_folder(const fs::path& folder) {
    try {
      const Folder parent = Folder::of(folder);
      if (!parent.remove_empty_folder(folder.filename())) {
        return false;
      }
      changed_folders_.erase(folder);
      changed_folders_.insert(parent.path());
      return true;
    } catch (const fs::filesystem_error& error) {
      LOG.debug("{} stays: {}", folder.string(), error.what());
      return false;
    }
  }

  /// Waits until the removals are on the disk. Otherwise a power cut could bring back what a person was told is gone.
  void flush() const {
    for (const fs::path& folder : changed_folders_) {
      try {
        Folder(folder).flush();
      } catch (const fs::filesystem_error&) {
        LOG.because(std::current_exception()).warning("a power cut may bring back files in {}", folder.string());
      }
    }
  }

 private:
  std::optional<Folder> last_folder_;
  std::set<fs::path> changed_folders_;
};

/// Removes the folders that are empty now, but only those in which the files stood, and those above them. The
/// destination may be a whole drive, where any other empty folder may be somebody's.
void remove_folders_left_empty(const fs::path& root, const std::set<fs::path>& folders_of_files, FileRemover& remover) {
  std::set<fs::path> candidates;
  for (fs::path folder : folders_of_files) {
    for (; folder != root && candidates.insert(folder).second; folder = folder.parent_path()) {
    }
  }
  for (const fs::path& folder : candidates | std::views::reverse) {  // subfolders come after their parents
    remover.remove_empty_folder(folder);
  }
}

/// Removes all empty folders below `root`. Links are neither followed nor removed. If the folders can't be listed, they
/// all stay.
void remove_all_empty_folders(const fs::path& root, FileRemover& remover) {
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
    remover.remove_empty_folder(folder);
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
  std::unordered_set<std::string> kept_files{};  ///< real paths, folded
  FileRemover remover{};
  std::set<fs::path> folders_of_files{};
  Removal removal{};
  std::string recorded_folder{};          ///< of the last file, as it was recorded
  std::optional<fs::path> real_folder{};  ///< where that leads

  /// Returns what `inside` does. Many files in a row lie in one folder, and it takes a look at each part of the path to
  /// find out where that is.
  std::optional<fs::path> find(const std::string& recorded) {
    const std::string_view name = text::after_last(recorded, "/");
    const std::string_view folder = std::string_view(recorded).substr(0, recorded.size() - name.size());
    const bool is_plain = !name.empty() && name != "." && name != ".." && !text::has_nul(name);
    if (is_plain && real_folder && folder == recorded_folder) {
      return *real_folder / text::to_path(name);
    }
    auto file = inside(root, recorded);
    if (is_plain && file) {
      recorded_folder = folder;
      real_folder = file->parent_path();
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
      impl_->kept_files.insert(impl_->names.fold(file->native()));
    }
  }
}

void DownloadRemover::remove(std::span<const std::string> paths, std::optional<FileTime> since) {
  Impl& impl = *impl_;
  for (const std::string& recorded : paths) {
    const auto file = impl.find(recorded);
    if (!file) {
      LOG.warning("refusing to delete a path outside the destination: {}", text::quote(recorded));
      ++impl.removal.files_kept;
      continue;
    }
    impl.folders_of_files.insert(file->parent_path());
    if (is_there(*file)) {
      const bool is_ours = !impl.kept_files.contains(impl.names.fold(file->native())) &&
                           !(since && qv_sdk::platform::changed_at(*file).value_or(FileTime::min()) > *since);
      ++(is_ours && impl.remover.remove_file(*file) ? impl.removal.files_removed : impl.removal.files_kept);
    }
  }
}

Removal DownloadRemover::finish() {
  remove_folders_left_empty(impl_->root, impl_->folders_of_files, impl_->remover);
  impl_->remover.flush();
  return impl_->removal;
}

Removal remove_downloads(const fs::path& destination, std::span<const std::string> paths) {
  DownloadRemover remover(destination);
  remover.remove(paths);
  return remover.finish();
}

bool remove_if_empty(const fs::path& destination) {
  const fs::path root = qv_sdk::platform::real_path(destination);
  FileRemover remover;
  remove_all_empty_folders(root, remover);
  const bool is_removed = remover.remove_empty_folder(root);
  remover.flush();
  return is_removed;
}

std::optional<fs::path> inside(const fs::path& root, std::string_view relative) {
  if (text::has_nul(relative)) {
    return std::nullopt;  // the system would stop reading there, and find another file
  }
  fs::path path = root / text::to_path(relative);
  while (path.has_relative_path() && (!path.has_filename() || path.filename() == ".")) {
    path = path.parent_path();
  }
  const fs::path name = path.filename();
  if (name == "..") {
    return std::nullopt;
  }
  path = qv_sdk::platform::real_path(path.parent_path()) / name;
  return path != root && qv_sdk::is_within(root, path) ? std::optional(path) : std::nullopt;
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
