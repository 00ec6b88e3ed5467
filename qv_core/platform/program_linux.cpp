#include "qv_core/platform/program.hpp"

namespace qv_core::platform {

std::filesystem::path running_program() { return std::filesystem::read_symlink("/proc/self/exe"); }

}  // namespace qv_core::platform
