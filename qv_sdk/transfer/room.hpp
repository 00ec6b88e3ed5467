#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

#include "qv_sdk/loop/pool.hpp"

namespace qv_sdk::transfer {

/// Keeps downloads from filling up a disk. The core's records may lie on the same one, and without room for those, a
/// person couldn't even delete a file. Belongs to the loop's thread.
class Room {
 public:
  static constexpr std::uintmax_t KEPT_FREE = 16 << 20;  ///< bytes

  /// Returns how much room a disk has. May block. A capacity of 0 means that the disk doesn't tell.
  using Look = std::function<std::filesystem::space_info(const std::filesystem::path& folder)>;

  Room(std::filesystem::path folder, loop::Pool& pool, Look look = look_at_disk);

  /// Call it before so many bytes are fetched. Throws std::filesystem::filesystem_error, like a write to a full disk,
  /// if no more than KEPT_FREE is left.
  ///
  /// Looks at the disk again when an eighth of the room is taken: hardly ever on a disk with much room, and often
  /// enough on one that gets full, even if a few other runs write there, too.
  awaitable<void> reserve(std::uintmax_t bytes);

 private:
  static std::filesystem::space_info look_at_disk(const std::filesystem::path& folder);

  const std::filesystem::path folder_;
  loop::Pool& pool_;
  const Look look_;
  std::uintmax_t taken_ = 0;    ///< since the last look
  std::uintmax_t allowed_ = 0;  ///< until the next one
};

}  // namespace qv_sdk::transfer
