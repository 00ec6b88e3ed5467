#include "qv_core/run/removal.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <ranges>
#include <span>
#include <utility>

#include "qv_core/destination_disk.hpp"
#include "qv_core/run/status.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/leftovers.hpp"

namespace qv_core::run {
namespace {

using qv_sdk::platform::FileTime;
using PathList = std::vector<std::string>;

constexpr qv_sdk::Logger LOG("qv_core.run.removal");

/// The folder from which files are removed, on the disk that is mounted there when this is made. Without it, they would
/// seem to be gone. All functions block on the disk.
class MountedFolder {
 public:
  /// Throws FileError if the disk is away.
  explicit MountedFolder(const DestinationDisk& disk)
      : destination_(disk.destination()), mount_(qv_sdk::platform::mount_of(destination_)) {
    if (disk.is_away()) {
      throw_missing_disk();
    }
  }

  /// Throws FileError if the disk has gone since. `DestinationDisk::is_away` can't tell that: it takes a folder that
  /// the removal has emptied for one without its disk.
  void ensure_mounted() const {
    try {
      qv_sdk::platform::ensure_mounted(mount_);
      qv_sdk::platform::status_of(destination_);
    } catch (const std::filesystem::filesystem_error&) {
      throw_missing_disk();
    }
  }

 private:
  [[noreturn]] void throw_missing_disk() const {
    throw FileError(
        fmt::format("the disk with “{}” isn't there, and would bring its files back: connect it first, or delete the "
                    "project without its files",
                    qv_sdk::text::replace_invalid(destination_.string())));
  }

  std::filesystem::path destination_;
  std::filesystem::path mount_;
};

/// Deletes the first of these files, as many as go within a moment: runs of other projects wait for that. Returns how
/// many they are.
std::ptrdiff_t remove_some(cleanup::DownloadRemover& remover, std::span<const std::string> paths,
                           std::optional<FileTime> since) {
  constexpr std::size_t BATCH_SIZE = 20;
  std::span<const std::string> remaining = paths;
  for (const loop::Deadline end = loop::after(RealSeconds(0.1)); !remaining.empty() && loop::now() < end;) {
    const auto next = remaining.first(std::min(BATCH_SIZE, remaining.size()));
    remover.remove(next, since);
    remaining = remaining.subspan(next.size());
  }
  return std::ssize(paths) - std::ssize(remaining);
}

}  // namespace

std::optional<std::string> try_leftover_of(const std::filesystem::path& destination, std::string_view key,
                                           const qv_sdk::transfer::Trace& trace) {
  try {
    return qv_sdk::transfer::leftover_of(destination, trace);
  } catch (const std::exception& error) {
    LOG.warning("what was begun of {} stays: {}", qv_sdk::text::quote(key), error.what());
    return std::nullopt;
  }
}

awaitable<cleanup::Removal> remove_files(Owners& owners, RemovalPlan plan) {
  constexpr std::ptrdiff_t BATCH_SIZE = 1000;
  constexpr RealSeconds RELEASE_TIMEOUT(1);  // with runs that may have only looked at a file
  if (plan.paths->empty()) {
    co_return cleanup::Removal();
  }
  RemovalState state = plan.state.value_or(RemovalState());
  const FileReservations::Moment start = owners.moment();
  const loop::Deadline deadline = loop::after(RELEASE_TIMEOUT);
  FilesOfOthers others = co_await owners.on_record(plan.paths);
  const auto prepare = [disk = owners.destination_disk(), names = owners.disk().names,
                        paths_to_keep = plan.paths_to_keep] {
    MountedFolder folder(disk);
    auto remover = std::make_shared<cleanup::DownloadRemover>(disk.destination(), names);
    remover->keep(paths_to_keep);
    return std::pair(std::move(folder), std::move(remover));
  };
  const auto [folder, remover] = co_await owners.threads().run(prepare);
  plan.on_progress(state);
  for (auto next = std::ranges::upper_bound(*plan.paths, state.last); next != plan.paths->end();) {
    const auto portion = std::make_shared<const PathList>(next, next + std::min(BATCH_SIZE, plan.paths->end() - next));
    co_await owners.until_released(*portion, deadline);
    const FileReservations::RemovalGuard guard = owners.begin_removal(*portion);
    others.merge(owners.reserved(*portion));
    others.merge(co_await owners.on_record_since(start, portion));
    const bool may_have_changed = state.is_resumed || owners.have_others_run_since(start);
    const auto since = plan.state && may_have_changed ? std::optional(state.since) : std::nullopt;
    const auto paths_of_others = others | std::views::keys;
    next += co_await owners.threads().run([=, paths = PathList(paths_of_others.begin(), paths_of_others.end())] {
      remover->keep(paths);
      const std::ptrdiff_t count = remove_some(*remover, *portion, since);
      folder.ensure_mounted();
      return count;
    });
    others.clear();
    state.last = *std::prev(next);
    plan.on_progress(state);
  }
  co_return co_await owners.threads().run([=] {
    const cleanup::Removal removal = remover->finish();
    folder.ensure_mounted();
    return removal;
  });
}

}  // namespace qv_core::run
