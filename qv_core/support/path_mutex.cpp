#include "qv_core/support/path_mutex.hpp"

#include <map>

namespace qv_core {

std::mutex& mutex_for(const std::filesystem::path& path) {
  static std::mutex changing;
  static std::map<std::filesystem::path, std::mutex> turns;
  const std::lock_guard lock(changing);
  return turns[path];
}

}  // namespace qv_core
