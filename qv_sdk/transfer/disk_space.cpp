#include "qv_sdk/transfer/disk_space.hpp"

#include <algorithm>
#include <limits>
#include <utility>

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

namespace {

constexpr std::uintmax_t MEGABYTE = 1'000'000;  // as sizes of files and disks are usually told

/// If no more than this is left for files, thousands would be refused one by one. Also what a file under way may use of
/// the room that is kept free: its disk needs some more for its own records of the file.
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

DiskSpace::DiskSpace(fs::path folder, loop::ThreadPool& pool, Query look)
    : folder_(std::move(folder)), pool_(pool), query_(std::move(look)) {}

awaitable<void> DiskSpace::reserve(std::uintmax_t bytes) {
  if (take(bytes)) {
    co_await refresh();
    if (is_full() && unsized_ <= HARDLY_ANY) {
      fail_as_full(folder_);
    }
  }
}

bool DiskSpace::is_full() const { return free_ <= KEPT_FREE - (reserved_ > 0 ? HARDLY_ANY : 0); }

/// Notes that so many bytes were or will be written. Returns whether that is worth another look at the disk.
bool DiskSpace::take(std::uintmax_t bytes) {
  taken_ += bytes;
  return taken_ > less(free_, KEPT_FREE) / 8;
}

awaitable<void> DiskSpace::refresh() {
  const fs::space_info disk = co_await pool_.run([look = query_, folder = folder_] { return look(folder); });
  free_ = disk.capacity == 0 ? UNKNOWN : disk.available;
  taken_ = 0;
}

/// Returns how much a new file may take.
std::uintmax_t DiskSpace::left_for_others() const { return less(less(less(free_, KEPT_FREE), taken_), reserved_); }

/// Small files are there within a moment, so they are promised nothing. They only must leave the others their room.
awaitable<void> DiskSpace::Reservation::reserve(std::uintmax_t bytes, std::uintmax_t freed) {
  const bool is_small = bytes <= SMALL_FILE;
  if (is_small && room_.reserved_ == 0) {
    co_return;
  }
  const std::uintmax_t more = less(bytes, freed);
  if (more > room_.left_for_others() / 2) {  // others may have taken some since the last look
    co_await room_.refresh();
  }
  if (const std::uintmax_t free = room_.left_for_others(); more > free) {
    if (free <= HARDLY_ANY && room_.reserved_ == 0) {
      fail_as_full(room_.folder_);
    }
    throw TooLarge(more, free);
  }
  if (!is_small && room_.free_ != UNKNOWN) {
    left_ = bytes;
    room_.reserved_ += bytes;
    room_.free_ += freed;
  }
}

awaitable<bool> DiskSpace::Reservation::use(std::uintmax_t bytes) {
  if (left_ == 0) {
    unsized_ += bytes;
    room_.unsized_ += bytes;
    co_await room_.reserve(bytes);
    co_return unsized_ <= HARDLY_ANY || !room_.is_full();
  }
  const std::uintmax_t used = std::min(bytes, left_);
  left_ -= used;
  room_.reserved_ -= used;
  if (room_.take(bytes)) {
    co_await room_.refresh();
    if (less(room_.free_, KEPT_FREE - HARDLY_ANY) < room_.reserved_) {
      throw TooLarge(left_, less(less(room_.free_, KEPT_FREE), room_.reserved_ - left_));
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
