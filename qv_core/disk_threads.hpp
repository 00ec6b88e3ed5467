#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <list>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/platform/disks.hpp"

namespace qv_core {

/// Thrown if a disk doesn't respond in time. `what()` is a sentence for a person, with the folder.
class DiskTimeout : public std::runtime_error {
 public:
  explicit DiskTimeout(const std::filesystem::path& folder);

  /// Returns the folder as text, without what isn't UTF-8.
  const std::string& folder() const { return folder_; }

 private:
  std::string folder_;
};

/// Threads for work in the folders that a person has chosen, which may be on any disk. Calls to a share whose server is
/// away may last for hours, and nothing can end them. So each disk has a few threads of its own, and holds up neither
/// other disks nor the databases, nor the end of the core. Belongs to the loop's thread.
class DiskThreads {
 public:
  static constexpr std::size_t MAX_THREADS = 16;       ///< for each disk
  static constexpr RealSeconds DEFAULT_TIMEOUT{20.0};  ///< with one that sleeps

  explicit DiskThreads(loop::Executor executor, RealSeconds timeout = DEFAULT_TIMEOUT);

  /// Returns the threads for work in this folder, which needn't exist. First waits until its disk responds. Throws
  /// DiskTimeout if it hasn't within the timeout, and from then on at once until it does. The threads last as long as
  /// this object.
  awaitable<loop::ThreadPool*> threads_for(std::filesystem::path folder);

  /// Waits like `threads_for`, and then calls `work` like `loop::ThreadPool::run`. Work that has begun isn't limited:
  /// it may be a deletion.
  template <qv_sdk::PlainFunction Work>
  awaitable<std::invoke_result_t<Work>> run(std::filesystem::path folder, Work work) {
    loop::ThreadPool* const threads = co_await threads_for(std::move(folder));
    co_return co_await threads->run(std::move(work));
  }

  /// Like `threads_for`, but gives the disk at least this much time. For work that nobody waits for.
  awaitable<loop::ThreadPool*> wait_for(std::filesystem::path folder, RealSeconds timeout);

  /// Returns once `wait_for` would throw. For work on the disk that isn't done in these threads.
  awaitable<void> until_timeout(std::filesystem::path folder, RealSeconds timeout = {});

  /// An absolute path, and the same one with its links resolved.
  using ResolvedPath = std::pair<std::filesystem::path, std::filesystem::path>;

  /// Returns each of these absolute paths with the path to which it leads now, with every link resolved. Leaves out
  /// what isn't known after `timeout`, since some disks may not respond.
  awaitable<std::vector<ResolvedPath>> resolve(std::vector<std::filesystem::path> folders, RealSeconds timeout);

  /// Rejects new work. Work that has begun gets a moment to end, and is left behind then.
  awaitable<void> close();

 private:
  struct Disk {
    explicit Disk(boost::asio::io_context& loop) : threads(loop, MAX_THREADS) {}

    loop::ThreadPool threads;
    std::list<loop::Deadline> pending_probes{};  ///< the deadlines of the probes that are under way, the oldest first
  };
  struct Probe;

  awaitable<void> run_probe(Disk& disk, std::shared_ptr<Probe> probe,
                            std::shared_ptr<const qv_sdk::platform::Mounts> mounts);

  awaitable<void> resolve_across_disks(std::vector<ResolvedPath> paths, int disks,
                                       std::shared_ptr<std::vector<ResolvedPath>> resolved);

  std::shared_ptr<const qv_sdk::platform::Mounts> mounts_now();

  const loop::Executor executor_;
  const RealSeconds timeout_;
  std::shared_ptr<const qv_sdk::platform::Mounts> mounts_;
  loop::Deadline mounts_end_{};          ///< until then, they are up to date enough
  std::map<std::uint64_t, Disk> disks_;  ///< by the ids of their mounts
  loop::TaskGroup probes_;  ///< each outlasts the timeout of its caller, and so tells when the disk is back
};

}  // namespace qv_core
