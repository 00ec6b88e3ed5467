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
  explicit MountedFolder(const DestinationDisk& home)
      : destination_(home.destination()), mount_(qv_sdk::platform::mount_of(destination_)) {
    if (home.is_away()) {
      refuse();
    }
  }

  /// Throws FileError if the disk has gone since. `DestinationDisk::is_away` can't tell that: it takes a folder that
  /// the removal has emptied for one without its disk.
  void ensure_there() const {
    try {
      qv_sdk::platform::ensure_mounted(mount_);
      qv_sdk::platform::status_of(destination_);
    } catch (const std::filesystem::filesystem_error&) {
      refuse();
    }
  }

 private:
  [[noreturn]] void refuse() const {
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
std::ptrdiff_t remove_for_a_moment(cleanup::DownloadRemover& clearance, std::span<const std::string> paths,
                                   std::optional<FileTime> since) {
  constexpr std::size_t AT_ONCE = 20;
  std::span<const std::string> left = paths;
  for (const loop::Deadline end = loop::after(RealSeconds(0.1)); !left.empty() && loop::now() < end;) {
    const auto next = left.first(std::min(AT_ONCE, left.size()));
    clearance.remove(next, since);
    left = left.subspan(next.size());
  }
  return std::ssize(paths) - std::ssize(left);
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

awaitable<cleanup::Removal> remove_files(Owners& owners, RemovalOrder order) {
  constexpr std::ptrdiff_t AT_ONCE = 1000;
  constexpr RealSeconds PATIENCE(1);  // with runs that may have only looked at a file
  if (order.paths->empty()) {
    co_return cleanup::Removal();
  }
  RemovalState state = order.state.value_or(RemovalState());
  const FileReservations::Moment beginning = owners.now();
  const loop::Deadline patience = loop::after(PATIENCE);
  FilesOfOthers others = co_await owners.on_record(order.paths);
  const auto begin = [home = owners.destination_disk(), names = owners.disk().names, kept = order.kept] {
    MountedFolder folder(home);
    auto clearance = std::make_shared<cleanup::DownloadRemover>(home.destination(), names);
    clearance->keep(kept);
    return std::pair(std::move(folder), std::move(clearance));
  };
  const auto [folder, clearance] = co_await owners.threads().run(begin);
  order.note(state);
  for (auto next = std::ranges::upper_bound(*order.paths, state.last); next != order.paths->end();) {
    const auto portion = std::make_shared<const PathList>(next, next + std::min(AT_ONCE, order.paths->end() - next));
    co_await owners.until_released(*portion, patience);
    const FileReservations::RemovalGuard sweep = owners.begin_removal(*portion);
    others.merge(owners.reserved(*portion));
    others.merge(co_await owners.on_record_since(beginning, portion));
    const bool may_have_changed = state.is_resumed || owners.are_others_active_since(beginning);
    const auto since = order.state && may_have_changed ? std::optional(state.since) : std::nullopt;
    const auto kept = others | std::views::keys;
    next += co_await owners.threads().run([=, kept = PathList(kept.begin(), kept.end())] {
      clearance->keep(kept);
      const std::ptrdiff_t count = remove_for_a_moment(*clearance, *portion, since);
      folder.ensure_there();
      return count;
    });
    others.clear();
    state.last = *std::prev(next);
    order.note(state);
  }
  co_return co_await owners.threads().run([=] {
    const cleanup::Removal removal = clearance->finish();
    folder.ensure_there();
    return removal;
  });
}

}  // namespace qv_core::run
