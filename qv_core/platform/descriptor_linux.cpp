/*
 * Closes a descriptor with its owner, and skips negative numbers.
 */
#include <unistd.h>

#include "qv_core/platform/descriptor.hpp"

namespace qv_core::platform {

Descriptor::~Descriptor() {
  if (number_ >= 0) {
    close(number_);
  }
}

}  // namespace qv_core::platform
