/*
 * Tunes and trims the allocator of glibc; with another C library, both functions do nothing.
 */
#include <malloc.h>

#include "qv_sdk/platform/memory.hpp"

namespace qv_sdk::platform {

void keep_freed_memory() {
#ifdef __GLIBC__
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
  mallopt(M_ARENA_MAX, 2);
#endif
}

void give_back_freed_memory() {
#ifdef __GLIBC__
  malloc_trim(0);
#endif
}

}  // namespace qv_sdk::platform
