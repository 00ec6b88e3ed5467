#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

/// Thrown for a file that doesn't fit on its disk, while others may.
class TooLarge : public work::PermanentError {
 public:
  TooLarge(std::uintmax_t needed, std::uintmax_t free);
};

/// Keeps downloads from filling up a disk. The core's records may lie on the same one, and without space for those, a
/// person couldn't even delete a file. Also keeps a file that doesn't fit from taking the space of all others.
///
/// Queries the disk again when an eighth of the space is taken: hardly ever on a disk with much space, and often enough
/// on one that gets full, even if a few other runs write there, too. Belongs to the loop's thread.
class DiskSpace {
 public:
  static constexpr std::uintmax_t KEPT_FREE = 16 << 20;  ///< bytes

  /// A file up to this size isn't worth a query.
  static constexpr std::uintmax_t SMALL_FILE = 64 << 10;

  /// Returns how much space a disk has. May block. A capacity of 0 means that the disk doesn't tell.
  using Query = std::function<std::filesystem::space_info(const std::filesystem::path& folder)>;

  DiskSpace(std::filesystem::path folder, loop::ThreadPool& pool, Query query = query_disk);

  /// Call it before so many bytes are fetched. Throws std::filesystem::filesystem_error, like a write to a full disk,
  /// if no more than KEPT_FREE is left.
  awaitable<void> reserve(std::uintmax_t bytes);

  /// The space that one file needs for what is still to come of it. Given back when this is destroyed. Must not outlive
  /// the `DiskSpace`.
  class Share {
   public:
    explicit Share(DiskSpace& space) : space_(space) {}
    Share(const Share&) = delete;
    Share& operator=(const Share&) = delete;
    ~Share() {
      space_.reserved_ -= left_;
      space_.unsized_ -= unsized_;
    }

    /// Reserves the space for a file of which so many bytes are still to come. Throws TooLarge if the disk hasn't that
    /// much beside what the files under way still need. Throws what `reserve` does if hardly any file would fit.
    /// `freed` is the size of an older file that is removed before the bytes are written.
    awaitable<void> reserve(std::uintmax_t bytes, std::uintmax_t freed);

    /// Call it when so many bytes were written, and more are to come. Throws TooLarge if somebody else has taken the
    /// reserved space meanwhile. If none was reserved, since nobody knows the file's size, returns false once the file
    /// has filled the disk.
    awaitable<bool> use(std::uintmax_t bytes);

   private:
    DiskSpace& space_;
    std::uintmax_t left_ = 0;
    std::uintmax_t unsized_ = 0;  ///< used without having been reserved
  };

 private:
  static std::filesystem::space_info query_disk(const std::filesystem::path& folder);

  bool take(std::uintmax_t bytes);
  bool is_full() const;
  awaitable<void> refresh();
  std::uintmax_t left_for_others() const;

  const std::filesystem::path folder_;
  loop::ThreadPool& pool_;
  const Query query_;
  std::uintmax_t free_ = 0;      ///< at the last query
  std::uintmax_t taken_ = 0;     ///< since then
  std::uintmax_t reserved_ = 0;  ///< to the files under way, without what they have used
  std::uintmax_t unsized_ = 0;   ///< used by files under way of unknown size, which give it back if the disk gets full
};

}  // namespace qv_sdk::transfer
