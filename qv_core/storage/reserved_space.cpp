/*
 * Holds a file of up to 8 MiB as a buffer for a database's write-ahead log. The constructor
 * removes any leftover file, so nothing is held until `reserve` is called. `claim` grows the log
 * first and gives up the buffer only when the disk is full, then refills it as far as it can.
 */
#include "qv_core/storage/reserved_space.hpp"

#include "qv_core/platform/space.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::storage {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.storage.reserved_space");

}  // namespace

ReservedSpace::ReservedSpace(const fs::path& install_dir) : file_(install_dir / "spare-room") { release(); }

void ReservedSpace::reserve() const {
  constexpr std::int64_t STEP = 1 << 16;  // small, since other programs take what isn't reserved here
  // Tries 8 MiB first and 64 KiB last, so at most 128 sizes.
  for (std::int64_t size = SIZE; size >= STEP; size -= STEP) {
    try {
      qv_sdk::platform::create_private_file(file_);
      platform::reserve_space(file_, size);
      return;
    } catch (const fs::filesystem_error& error) {
      LOG.debug("{} bytes can't be kept for deletions: {}", size, error.what());
    }
  }
}

void ReservedSpace::release() const {
  std::error_code error;
  fs::remove(file_, error);
}

void ReservedSpace::claim(const fs::path& database, std::int64_t bytes) const {
  const fs::path log = fs::path(database) += "-wal";
  try {
    platform::reserve_space(log, bytes);
  } catch (const fs::filesystem_error& error) {
    if (!platform::is_out_of_space(error.code())) {
      throw;
    }
    release();
    try {
      platform::reserve_space(log, bytes);
    } catch (const fs::filesystem_error&) {
      // `reserve` catches its own filesystem errors, so `throw` still passes on the one from the
      // second attempt.
      reserve();
      throw;
    }
    reserve();  // there is less of it now, but still some for the next call
  }
}

}  // namespace qv_core::storage
