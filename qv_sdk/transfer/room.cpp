#include "qv_sdk/transfer/room.hpp"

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

Room::Room(fs::path folder, loop::Pool& pool, Look look)
    : folder_(std::move(folder)), pool_(pool), look_(std::move(look)) {}

awaitable<void> Room::reserve(std::uintmax_t bytes) {
  if (take(bytes)) {
    co_await look();
    if (is_full() && unsized_ <= HARDLY_ANY) {
      fail_as_full(folder_);
    }
  }
}

bool Room::is_full() const { return free_ <= KEPT_FREE - (promised_ > 0 ? HARDLY_ANY : 0); }

/// Notes that so many bytes were or will be written. Returns whether that is worth another look at the disk.
bool Room::take(std::uintmax_t bytes) {
  taken_ += bytes;
  return taken_ > less(free_, KEPT_FREE) / 8;
}

awaitable<void> Room::look() {
  const fs::space_info disk = co_await pool_.run([look = look_, folder = folder_] { return look(folder); });
  free_ = disk.capacity == 0 ? UNKNOWN : disk.available;
  taken_ = 0;
}

/// Returns how much a new file may take.
std::uintmax_t Room::left_for_others() const { return less(less(less(free_, KEPT_FREE), taken_), promised_); }

/// Small files are there within a moment, so they are promised nothing. They only must leave the others their room.
awaitable<void> Room::Share::promise(std::uintmax_t bytes, std::uintmax_t freed) {
  const bool is_small = bytes <= SMALL_FILE;
  if (is_small && room_.promised_ == 0) {
    co_return;
  }
  const std::uintmax_t more = less(bytes, freed);
  if (more > room_.left_for_others() / 2) {  // others may have taken some since the last look
    co_await room_.look();
  }
  if (const std::uintmax_t free = room_.left_for_others(); more > free) {
    if (free <= HARDLY_ANY && room_.promised_ == 0) {
      fail_as_full(room_.folder_);
    }
    throw TooLarge(more, free);
  }
  if (!is_small && room_.free_ != UNKNOWN) {
    left_ = bytes;
    room_.promised_ += bytes;
    room_.free_ += freed;
  }
}

awaitable<bool> Room::Share::use(std::uintmax_t bytes) {
  if (left_ == 0) {
    unsized_ += bytes;
    room_.unsized_ += bytes;
    co_await room_.reserve(bytes);
    co_return unsized_ <= HARDLY_ANY || !room_.is_full();
  }
  const std::uintmax_t used = std::min(bytes, left_);
  left_ -= used;
  room_.promised_ -= used;
  if (room_.take(bytes)) {
    co_await room_.look();
    if (less(room_.free_, KEPT_FREE - HARDLY_ANY) < room_.promised_) {
      throw TooLarge(left_, less(less(room_.free_, KEPT_FREE), room_.promised_ - left_));
    }
  }
  co_return true;
}

/// Returns a capacity of 0 if the folder can't be examined: the first write there will fail and say why.
fs::space_info Room::look_at_disk(const fs::path& folder) {
  std::error_code failure;
  const fs::space_info disk = fs::space(folder, failure);
  return failure ? fs::space_info() : disk;
}

}  // namespace qv_sdk::transfer
