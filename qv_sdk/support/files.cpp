#include "qv_sdk/support/files.hpp"

#include <fmt/core.h>

#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/process.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using platform::File;

enum class Wait { FOR_THE_DISK, NOT_AT_ALL };

void write_whole(const fs::path& path, std::string_view content, const fs::path& model, Wait wait,
                 void (*put_in_place)(const fs::path&, const fs::path&)) {
  const fs::path staging = fs::path(path) += fmt::format(".{}.part", platform::process_id());
  try {
    fs::remove(staging);  // a killed process may have had this one's id
    platform::create_private_file(staging);
    File file(staging, File::Use::APPEND);
    file.write(content);
    if (!model.empty()) {
      platform::share_like(staging, model);
    }
    if (wait == Wait::FOR_THE_DISK) {
      file.flush();
    }
    put_in_place(staging, path);
  } catch (const fs::filesystem_error&) {
    std::error_code lesser;
    fs::remove(staging, lesser);
    throw;
  }
}

void replace(const fs::path& from, const fs::path& to) { fs::rename(from, to); }

}  // namespace

void replace_file(const fs::path& path, std::string_view content, const fs::path& model) {
  write_whole(path, content, model, Wait::FOR_THE_DISK, replace);
}

void replace_soon(const fs::path& path, std::string_view content) {
  write_whole(path, content, {}, Wait::NOT_AT_ALL, replace);
}

void create_file(const fs::path& path, std::string_view content, const fs::path& model) {
  write_whole(path, content, model, Wait::FOR_THE_DISK, platform::rename_unless_taken);
}

}  // namespace qv_sdk
