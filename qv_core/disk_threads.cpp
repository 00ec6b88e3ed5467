#include "qv_core/disk_threads.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <tuple>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Mounts;

constexpr int MAX_DISKS = 10;  ///< that links may lead to, one after the other

}  // namespace

DiskTimeout::DiskTimeout(const fs::path& folder)
    : std::runtime_error(fmt::format("The folder “{}” doesn't answer. Its disk or server may be asleep or away.",
                                     text::replace_invalid(folder.string()))),
      folder_(text::replace_invalid(folder.string())) {}

struct DiskThreads::Probe {
  fs::path folder;
  bool has_ended = false;
  std::optional<fs::path> other_disk_path{};  ///< where a link on the way leads to another disk
  loop::Condition end{};
};

DiskThreads::DiskThreads(loop::Executor executor, RealSeconds timeout)
    : executor_(std::move(executor)), timeout_(timeout), probes_(executor_, "the questions to disks") {}

awaitable<loop::ThreadPool*> DiskThreads::threads_for(fs::path folder) {
  fs::path path = fs::current_path() / folder;
  for (int disks = 1;; ++disks) {
    const auto mounts = mounts_now();
    Disk& disk = disks_.try_emplace(mounts->find_mount(path).id, executor_.context()).first->second;
    const auto probe = std::make_shared<Probe>(path);
    const loop::Deadline latest = disk.pending_probes.empty() ? loop::after(timeout_) : disk.pending_probes.front();
    if (loop::now() < latest) {
      probes_.start(run_probe(disk, probe, mounts));
    }
    if (!co_await probe->end.wait([&] { return probe->has_ended; }, latest)) {
      throw DiskTimeout(folder);
    }
    if (!probe->other_disk_path || disks == MAX_DISKS) {
      co_return &disk.threads;
    }
    path = *std::move(probe->other_disk_path);
  }
}

/// Reads the list once a second at most: with a hundred mounts, that takes longer than most of the work.
std::shared_ptr<const Mounts> DiskThreads::mounts_now() {
  if (!mounts_ || loop::now() >= mounts_end_) {
    mounts_ = std::make_shared<const Mounts>();
    mounts_end_ = loop::after(RealSeconds(1));
  }
  return mounts_;
}

awaitable<void> DiskThreads::run_probe(Disk& disk, std::shared_ptr<Probe> probe, std::shared_ptr<const Mounts> mounts) {
  const auto deadline = disk.pending_probes.insert(disk.pending_probes.end(), loop::after(timeout_));
  probe->other_disk_path = co_await disk.threads.run([mounts, folder = probe->folder] {
    std::error_code unknown;
    std::ignore = fs::space(mounts->find_mount(folder).folder, unknown);  // a share may remember all else, but not this
    return mounts->path_on_other_disk(folder);
  });
  disk.pending_probes.erase(deadline);
  probe->has_ended = true;
  probe->end.notify();
}

awaitable<loop::ThreadPool*> DiskThreads::wait_for(fs::path folder, RealSeconds timeout) {
  constexpr RealSeconds PAUSE(1);
  for (const loop::Deadline latest = loop::after(timeout);; co_await loop::sleep(PAUSE)) {
    try {
      co_return co_await threads_for(folder);
    } catch (const DiskTimeout&) {
      if (loop::now() >= latest) {
        throw;
      }
    }
  }
}

awaitable<void> DiskThreads::until_timeout(fs::path folder, RealSeconds timeout) {
  try {
    while (true) {
      co_await loop::sleep(timeout_);
      co_await wait_for(folder, timeout);
    }
  } catch (const DiskTimeout&) {  // as expected  NOLINT(bugprone-empty-catch)
  }
}

awaitable<std::vector<DiskThreads::ResolvedPath>> DiskThreads::resolve(std::vector<fs::path> folders,
                                                                       RealSeconds timeout) {
  const auto resolved = std::make_shared<std::vector<ResolvedPath>>();
  std::vector<ResolvedPath> paths;
  std::ranges::transform(folders, std::back_inserter(paths),
                         [](const fs::path& folder) { return ResolvedPath(folder, folder); });
  co_await loop::with_timeout(resolve_across_disks(std::move(paths), 1, resolved), timeout);
  co_return std::move(*resolved);
}

/// Each disk resolves its paths in its own threads, and all of them at once. `disks` is how many disks the links have
/// led over.
awaitable<void> DiskThreads::resolve_across_disks(std::vector<ResolvedPath> paths, int disks,
                                                  std::shared_ptr<std::vector<ResolvedPath>> resolved) {
  const auto mounts = mounts_now();
  std::map<fs::path, std::vector<ResolvedPath>> by_disk;
  for (ResolvedPath& path : paths) {
    by_disk[mounts->find_mount(path.second).folder].push_back(std::move(path));
  }
  const auto resolve_on_disk = [=, this](fs::path disk, std::vector<ResolvedPath> disk_paths) -> awaitable<void> {
    const auto resolve_links = [mounts, disk_paths = std::move(disk_paths)] {
      std::vector<ResolvedPath> found;
      std::vector<ResolvedPath> others;
      for (const auto& [folder, path] : disk_paths) {
        if (qv_sdk::platform::is_free_of_links(path)) {
          found.emplace_back(folder, path);
        } else if (auto other_disk_path = mounts->path_on_other_disk(path)) {
          others.emplace_back(folder, *std::move(other_disk_path));
        } else {
          found.emplace_back(folder, qv_sdk::platform::real_path(path));
        }
      }
      return std::pair(std::move(found), std::move(others));
    };
    try {
      auto [found, others] = co_await run(std::move(disk), resolve_links);
      std::ranges::move(found, std::back_inserter(*resolved));
      if (!others.empty() && disks < MAX_DISKS) {
        co_await resolve_across_disks(std::move(others), disks + 1, resolved);
      }
    } catch (const DiskTimeout&) {  // its folders are left out  NOLINT(bugprone-empty-catch)
    }
  };
  std::vector<awaitable<void>> tasks;
  tasks.reserve(by_disk.size());
  for (auto& [disk, disk_paths] : by_disk) {
    tasks.push_back(resolve_on_disk(disk, std::move(disk_paths)));
  }
  co_await loop::when_all(std::move(tasks));
}

awaitable<void> DiskThreads::close() {
  co_await loop::stop_background(probes_);
  for (auto& [id, disk] : disks_) {
    disk.threads.close();
  }
}

}  // namespace qv_core
