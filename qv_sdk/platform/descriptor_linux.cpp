/*
 * Closes descriptors, and marks those it takes on or duplicates as close-on-exec.
 */
#include <fcntl.h>
#include <unistd.h>

#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/descriptor.hpp"

namespace qv_sdk::platform {

Descriptor::~Descriptor() {
  if (number_ >= 0) {
    close(number_);
  }
}

Descriptor inherited(int number) {
  checked(fcntl(number, F_SETFD, FD_CLOEXEC), "cannot take on an inherited descriptor");
  return Descriptor(number);
}

Descriptor duplicate(int number) {
  // Picks the lowest free number from 3 upwards, and sets the flag in the same call.
  return Descriptor(checked(fcntl(number, F_DUPFD_CLOEXEC, STDERR_FILENO + 1), "cannot duplicate a descriptor"));
}

}  // namespace qv_sdk::platform
