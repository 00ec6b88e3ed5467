#pragma once

#include <string>

namespace qv_sdk::platform {

/// The names of the operating system and of the machine's processor.
struct SystemNames {
  std::string name;       ///< "Linux"
  std::string release;    ///< "6.1.0-49-amd64"
  std::string version;    ///< "#1 SMP PREEMPT_DYNAMIC Debian 6.1.174-1"
  std::string processor;  ///< "x86_64"
};
SystemNames system_names();

}  // namespace qv_sdk::platform
