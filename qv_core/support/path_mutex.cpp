/*
 * Hands out mutexes from a map whose nodes never move or go, so references stay valid.
 */
#include "qv_core/support/path_mutex.hpp"

#include <map>

namespace qv_core {

std::mutex& mutex_for(const std::filesystem::path& path) {
  static std::mutex map_mutex;
  static std::map<std::filesystem::path, std::mutex> mutexes;
  const std::lock_guard lock(map_mutex);
  return mutexes[path];
}

}  // namespace qv_core
