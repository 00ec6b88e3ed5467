#include "qv_sdk/transfer/room.hpp"

#include <limits>
#include <utility>

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

Room::Room(fs::path folder, loop::Pool& pool, Look look)
    : folder_(std::move(folder)), pool_(pool), look_(std::move(look)) {}

awaitable<void> Room::reserve(std::uintmax_t bytes) {
  taken_ += bytes;
  if (taken_ <= allowed_) {
    co_return;
  }
  const fs::space_info disk = co_await pool_.run([look = look_, folder = folder_] { return look(folder); });
  if (disk.capacity == 0) {
    allowed_ = std::numeric_limits<std::uintmax_t>::max();
  } else if (disk.available > KEPT_FREE) {
    allowed_ = (disk.available - KEPT_FREE) / 8;
  } else {
    throw fs::filesystem_error("hardly any room is left", folder_, make_error_code(std::errc::no_space_on_device));
  }
  taken_ = 0;
}

/// Returns a capacity of 0 if the folder can't be examined: the first write there will fail and say why.
fs::space_info Room::look_at_disk(const fs::path& folder) {
  std::error_code failure;
  const fs::space_info disk = fs::space(folder, failure);
  return failure ? fs::space_info() : disk;
}

}  // namespace qv_sdk::transfer
