/*
 * Creates a uniquely named folder and deletes it with its contents unless kept.
 */
#include "tests/temporary_folder.hpp"

#include <cstdlib>
#include <fstream>

TemporaryFolder::TemporaryFolder(const std::filesystem::path& place) {
  // `mkdtemp` overwrites the six X in place, so this must be mutable.
  std::string name = place / "quivane-test-XXXXXX";
  path_ = mkdtemp(name.data());
}

TemporaryFolder::~TemporaryFolder() {
  if (!is_kept_) {
    std::filesystem::remove_all(path_);
  }
}

std::filesystem::path TemporaryFolder::write(const std::filesystem::path& name, const std::string& text) const {
  // An absolute `name` would replace `path_` here, so pass a relative one.
  const std::filesystem::path path = path_ / name;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << text;
  return path;
}
