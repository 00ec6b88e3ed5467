/*
 * Puts a function of the program's own in place of fdatasync, which asks the registered listener
 * first and then flushes or fails with EIO.
 */
#include "tests/qv_core/storage/flushes.hpp"

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>

namespace {

std::mutex mutex;
std::function<bool(int)> listener;

}  // namespace

Flushes::Flushes(std::function<bool(int descriptor)> on_flush) {
  const std::scoped_lock lock(mutex);
  listener = std::move(on_flush);
}

Flushes::~Flushes() {
  const std::scoped_lock lock(mutex);
  listener = nullptr;
}

/// Replaces the system's function, for the whole program and its libraries.
extern "C" [[gnu::visibility("default")]] int fdatasync(int descriptor) {
  const std::scoped_lock lock(mutex);
  if (listener && !listener(descriptor)) {
    errno = EIO;
    return -1;
  }
  // Goes straight to the kernel, since calling fdatasync here would call this function again.
  return static_cast<int>(syscall(SYS_fdatasync, descriptor));
}
