#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

#include "qv_sdk/loop/pool.hpp"

namespace qv_sdk::transfer {

/// Keeps downloads from taking the last of a disk. The core's records may lie on the same one, and without room for
/// those a person couldn't even delete a file. It belongs to the loop's thread.
class Room {
 public:
  static constexpr std::uintmax_t KEPT_FREE = 16 << 20;  ///< bytes

  /// It may wait for the disk. A capacity of 0 says that the disk doesn't tell.
  using Look = std::function<std::filesystem::space_info(const std::filesystem::path& folder)>;

  Room(std::filesystem::path folder, loop::Pool& pool, Look look = look_at_disk);

  /// To be called before so many bytes are fetched. Throws std::filesystem::filesystem_error, as a disk does that is
  /// full, if there is no room for more.
  ///
  /// It looks again when an eighth of what was left is taken: hardly ever on a disk with room, and often enough on one
  /// that gets full, even if a few runs and others take from it, too.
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
