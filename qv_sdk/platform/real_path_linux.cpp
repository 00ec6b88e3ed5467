#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk::platform {
namespace {

/// Returns `std::nullopt` for what is no link, and for what can't be examined: no call gets through that either.
std::optional<std::string> link_target(const std::string& path) {
  char target[PATH_MAX];
  const ssize_t size = readlink(path.c_str(), target, sizeof target);
  return size < 0 ? std::nullopt : std::optional(std::string(target, static_cast<std::size_t>(size)));
}

/// Returns the path with one slash before each name and no ".". Returns `std::nullopt` if it has a "..", which only a
/// `Walk` can follow.
std::optional<std::string> normalised(std::string_view path) {
  std::string result;
  for (const std::string_view name : text::split(path, "/")) {
    if (name == "..") {
      return std::nullopt;
    }
    if (!name.empty() && name != ".") {
      result.append("/").append(name);
    }
  }
  return result;
}

/// Asks for the current folder only if the path is relative, since that folder may be gone.
std::string absolute_text(const std::filesystem::path& path) {
  return path.is_absolute() ? path.native() : (std::filesystem::current_path() / path).native();
}

/// A walk through the file system, a name at a time. Chains of links may be of any length, so it doesn't recurse.
class Walk {
 public:
  /// Follows `path` from where the walk is, and returns the place that it reaches.
  std::string follow(std::string_view path) {
    add_steps(path);
    while (!steps_.empty()) {
      const Step step = std::move(steps_.back());
      steps_.pop_back();
      if (step.ends_link) {
        links_[step.name] = path_;
      } else if (step.name == "..") {
        path_.resize(path_.empty() ? 0 : path_.rfind('/'));
      } else if (!step.name.empty() && step.name != ".") {
        enter(step.name);
      }
    }
    return path_.empty() ? "/" : path_;
  }

 private:
  struct Step {
    std::string name;
    bool ends_link = false;  ///< not a step but a mark: the link with the path `name` leads to where the walk is now
  };

  void add_steps(std::string_view path) {
    if (path.starts_with('/')) {
      path_.clear();
    }
    for (const std::string_view name : text::split(path, "/") | std::views::reverse) {
      steps_.push_back({std::string(name)});
    }
  }

  void enter(const std::string& name) {
    const std::size_t folder = path_.size();
    path_.append("/").append(name);
    if (const auto known = links_.find(path_); known != links_.end()) {
      path_ = known->second;
    } else if (const auto target = link_target(path_)) {
      links_[path_] = path_;  // while it is followed: a walk that meets it again is in a circle, and stays there
      steps_.push_back({path_, true});
      path_.resize(folder);
      add_steps(*target);
    }
  }

  std::string path_;                          ///< absolute, without a slash at its end: empty at the top
  std::vector<Step> steps_;                   ///< the next one last
  std::map<std::string, std::string> links_;  ///< where each link leads that the walk has met
};

}  // namespace

/// Nearly every path is free of links, and one system call is much cheaper than one for each name. Old kernels have no
/// openat2.
bool is_free_of_links(const std::filesystem::path& path) {
  open_how how{.flags = O_PATH | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_NO_SYMLINKS};
  const auto descriptor = static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how));
  if (descriptor < 0) {
    return errno == ENOENT;
  }
  close(descriptor);
  return true;
}

std::filesystem::path real_path(const std::filesystem::path& path) { return Walk().follow(absolute_text(path)); }

RealPaths real_paths(const std::filesystem::path& root, const std::filesystem::path& relative) {
  const std::string start = absolute_text(root);
  const auto folder = normalised(start);
  const auto below = normalised(relative.native());
  if (folder && below && !folder->empty() && is_free_of_links(*folder + *below)) {
    return {*folder, *folder + *below};
  }
  Walk walk;
  return {walk.follow(start), walk.follow(relative.native())};
}

}  // namespace qv_sdk::platform
