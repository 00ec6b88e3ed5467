#include "qv_sdk/transfer/disk_space.hpp"

#include <algorithm>
#include <limits>
#include <utility>

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

namespace {

constexpr std::uintmax_t MEGABYTE = 1'000'000;  // as sizes of files and disks are usually told

/// If no more than this is left for files, thousands would be refused one by one. Also what a file under way may use of
/// the space that is kept free: its disk needs some more for its own records of the file.
constexpr std::uintmax_t HARDLY_ANY = 1 << 20;

constexpr std::uintmax_t UNKNOWN = std::numeric_limits<std::uintmax_t>::max();

/// Returns 0 rather than less.
constexpr std::uintmax_t less(std::uintmax_t bytes, std::uintmax_t others) {
  return bytes > others ? bytes - others : 0;
}

[[noreturn]] void fail_as_full(const fs::path& folder) {
  throw fs::filesystem_error("hardly any room is left", folder, make_error_code(std::errc::no_space_on_device));
}

}  // namespace

/// Rounds so that the file is never said to need less than is free.
TooLarge::TooLarge(std::uintmax_t needed, std::uintmax_t free)
    : PermanentError("download.no_room", {{"needed", static_cast<std::int64_t>((needed + MEGABYTE - 1) / MEGABYTE)},
                                          {"free", static_cast<std::int64_t>(free / MEGABYTE)}}) {}

DiskSpace::DiskSpace(fs::path folder, loop::ThreadPool& pool, Query query)
    : folder_(std::move(folder)), pool_(pool), query_(std::move(query)) {}

awaitable<void> DiskSpace::reserve(std::uintmax_t bytes) {
  if (take(bytes)) {
    co_await refresh();
    if (is_full() && unsized_ <= HARDLY_ANY) {
      fail_as_full(folder_);
    }
  }
}

bool DiskSpace::is_full() const { return free_ <= KEPT_FREE - (reserved_ > 0 ? HARDLY_ANY : 0); }

/// Notes that so many bytes were or will be written. Returns whether that is worth another query.
bool DiskSpace::take(std::uintmax_t bytes) {
  taken_ += bytes;
  return taken_ > less(free_, KEPT_FREE) / 8;
}

awaitable<void> DiskSpace::refresh() {
  const fs::space_info disk = co_await pool_.run([query = query_, folder = folder_] { return query(folder); });
  free_ = disk.capacity == 0 ? UNKNOWN : disk.available;
  taken_ = 0;
}

/// Returns how much a new file may take.
std::uintmax_t DiskSpace::left_for_others() const { return less(less(less(free_, KEPT_FREE), taken_), reserved_); }

/// Small files are there within a moment, so nothing is reserved for them. They only must leave the others their space.
awaitable<void> DiskSpace::Share::reserve(std::uintmax_t bytes, std::uintmax_t freed) {
  const bool is_small = bytes <= SMALL_FILE;
  if (is_small && space_.reserved_ == 0) {
    co_return;
  }
  const std::uintmax_t more = less(bytes, freed);
  if (more > space_.left_for_others() / 2) {  // others may have taken some since the last query
    co_await space_.refresh();
  }
  if (const std::uintmax_t free = space_.left_for_others(); more > free) {
    if (free <= HARDLY_ANY && space_.reserved_ == 0) {
      fail_as_full(space_.folder_);
    }
    throw TooLarge(more, free);
  }
  if (!is_small && space_.free_ != UNKNOWN) {
    left_ = bytes;
    space_.reserved_ += bytes;
    space_.free_ += freed;
  }
}

awaitable<bool> DiskSpace::Share::use(std::uintmax_t bytes) {
  if (left_ == 0) {
    unsized_ += bytes;
    space_.unsized_ += bytes;
    co_await space_.reserve(bytes);
    co_return unsized_ <= HARDLY_ANY || !space_.is_full();
  }
  const std::uintmax_t used = std::min(bytes, left_);
  left_ -= used;
  space_.reserved_ -= used;
  if (space_.take(bytes)) {
    co_await space_.refresh();
    if (less(space_.free_, KEPT_FREE - HARDLY_ANY) < space_.reserved_) {
      throw TooLarge(left_, less(less(space_.free_, KEPT_FREE), space_.reserved_ - left_));
    }
  }
  co_return true;
}

/// Returns a capacity of 0 if the folder can't be examined: the first write there will fail and say why.
fs::space_info DiskSpace::query_disk(const fs::path& folder) {
  std::error_code failure;
  const fs::space_info disk = fs::space(folder, failure);
  return failure ? fs::space_info() : disk;
}

}  // namespace qv_sdk::transfer
