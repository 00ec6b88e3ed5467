// A laptop that sleeps, for tests of the real program. With this library in LD_PRELOAD, a process finds that it has
// slept for nine hours once the file exists that WAS_SUSPENDED names.

#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* now) noexcept {
  // Not by way of `dlsym`, which allocates: the address sanitizer's allocator asks for the time.
  const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
  const char* const marker = getenv("WAS_SUSPENDED");
  if (clock == CLOCK_BOOTTIME && marker != nullptr && access(marker, F_OK) == 0) {
    now->tv_sec += 9L * 3600;
  }
  return result;
}
