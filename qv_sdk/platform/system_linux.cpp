/*
 * Asks the kernel for its names through uname, and copies them out of the local buffer into
 * strings.
 */
#include <sys/utsname.h>

#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/system.hpp"

namespace qv_sdk::platform {

SystemNames system_names() {
  utsname names{};
  checked(uname(&names), "uname");
  return {.name = names.sysname, .release = names.release, .version = names.version, .processor = names.machine};
}

}  // namespace qv_sdk::platform
