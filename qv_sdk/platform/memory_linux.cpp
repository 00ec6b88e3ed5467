#include <malloc.h>

#include "qv_sdk/platform/memory.hpp"

namespace qv_sdk::platform {

void keep_freed_memory() {
#ifdef __GLIBC__
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  mallopt(M_TRIM_THRESHOLD, 16 << 20);
#endif
}

}  // namespace qv_sdk::platform
