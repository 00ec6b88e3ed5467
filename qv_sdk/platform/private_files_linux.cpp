#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "qv_sdk/platform/private_files.hpp"

namespace qv_sdk::platform {
namespace {

namespace fs = std::filesystem;

void throw_unless_it_exists(const fs::path& path) {
  if (const std::error_code error(errno, std::generic_category()); error != std::errc::file_exists) {
    throw fs::filesystem_error("cannot create", path, error);
  }
}

}  // namespace

bool create_private_file(const fs::path& file) {
  const int made = open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (made < 0) {
    throw_unless_it_exists(file);
    return false;
  }
  close(made);
  return true;
}

void create_private_folder(const fs::path& folder) {
  if (fs::is_directory(folder)) {
    return;
  }
  const fs::path whole = fs::absolute(folder);
  fs::create_directories((whole.has_filename() ? whole : whole.parent_path()).parent_path());
  if (mkdir(whole.c_str(), S_IRWXU) != 0) {
    throw_unless_it_exists(folder);
  }
}

}  // namespace qv_sdk::platform
