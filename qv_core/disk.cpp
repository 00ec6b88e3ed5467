#include "qv_core/disk.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <mutex>
#include <string>

#include "qv_core/support/path_mutex.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/work.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
using qv_sdk::platform::File;
using qv_sdk::platform::Folder;

constexpr qv_sdk::Logger LOG("qv_core.disk");

/// Returns the name with its English letters in the other case.
std::string in_other_case(std::string name) {
  std::ranges::transform(name, name.begin(), [](char letter) {
    const bool is_small = letter >= 'a' && letter <= 'z';
    const bool is_capital = letter >= 'A' && letter <= 'Z';
    return is_small || is_capital ? static_cast<char>(letter ^ ('a' ^ 'A')) : letter;
  });
  return name;
}

bool is_there(const fs::path& file) {
  std::error_code unknown;
  return fs::exists(fs::symlink_status(file, unknown));
}

/// Returns the highest folder from which on the path to `file` can be written in the other case.
fs::path top_above(const fs::path& file) {
  fs::path top = file.parent_path();
  fs::path below = in_other_case(file.filename());
  while (top.has_relative_path() && is_there(top.parent_path() / in_other_case(top.filename()) / below)) {
    below = in_other_case(top.filename()) / below;
    top = top.parent_path();
  }
  return top;
}

}  // namespace

std::optional<Disk> Disk::of(const fs::path& folder, std::string_view mark) {
  const std::string name = fmt::format("{}{}", qv_sdk::work::TRIAL_PREFIX, mark);
  const std::lock_guard lock(mutex_for(folder / name));  // several may ask at once
  try {
    const Folder real_folder(qv_sdk::platform::real_path(folder));
    real_folder.remove(name);
    Disk disk{.mount = qv_sdk::platform::mount_of(real_folder.path()),
              .now = real_folder.open(name, File::Use::CREATE).status().modified};
    disk.names.ignore_case = is_there(folder / in_other_case(name));
    for (const char last : {'.', ' '}) {
      if (is_there(folder / (name + last))) {
        disk.names.dropped_endings += last;
      }
    }
    if (disk.names.ignore_case) {
      disk.top = top_above(real_folder.path() / name);
    }
    real_folder.remove(name);
    return disk;
  } catch (const fs::filesystem_error& error) {
    LOG.info("nobody knows which names are one in {}: {}", folder.string(), error.what());
    return std::nullopt;
  }
}

Disk Disk::unknown() { return {.names = {.ignore_case = true}, .top = "/", .now = std::chrono::system_clock::now()}; }

fs::path Disk::fold(const fs::path& folder) const {
  if (!names.ignore_case || folder == top || !qv_sdk::is_within(top, folder)) {
    return folder;
  }
  return top / qv_sdk::text::to_path(names.fold(folder.lexically_relative(top).string()));
}

}  // namespace qv_core
