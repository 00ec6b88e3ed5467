/*
 * Writes a small file by filling a staging file beside it and then giving that the final name in
 * one step. The three public functions differ in the mode and model that they hand to write_whole,
 * which does all the work. After a filesystem error the staging file is removed and the caller
 * gets the error.
 */
#include "qv_sdk/support/files.hpp"

#include <fmt/core.h>

#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/platform/real_path.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using platform::File;
using platform::Folder;

enum class Use {
  REPLACE,
  REPLACE_SOON,
  CREATE,
};

void write_whole(const fs::path& path, std::string_view content, const fs::path& model, Use use) {
  const fs::path staging = fs::path(path) += fmt::format(".{}.part", platform::process_id());
  try {
    fs::remove(staging);  // a killed process may have had this one's id
    platform::create_private_file(staging);
    File file(staging, File::Use::APPEND);
    file.write(content);
    if (!model.empty()) {
      platform::copy_owner_and_permissions(staging, model);
    }
    if (use == Use::REPLACE_SOON) {
      fs::rename(staging, path);
      return;
    }
    // The content must be on the disk before the name points to it, or a power cut could leave the
    // name on an empty file.
    file.flush();
    const Folder folder(platform::real_path(path.parent_path()));
    if (use == Use::REPLACE) {
      folder.replace(staging.filename(), folder, path.filename());
    } else if (!folder.move(staging.filename(), folder, path.filename())) {
      throw fs::filesystem_error("cannot create", path, std::make_error_code(std::errc::file_exists));
    }
    folder.flush();  // otherwise the name may still be that of the old file after a power cut
  } catch (const fs::filesystem_error&) {
    // A failed removal must not take the place of the error that is rethrown.
    std::error_code ignored;
    fs::remove(staging, ignored);
    throw;
  }
}

}  // namespace

void replace_file(const fs::path& path, std::string_view content, const fs::path& model) {
  write_whole(path, content, model, Use::REPLACE);
}

void replace_without_flush(const fs::path& path, std::string_view content) {
  write_whole(path, content, {}, Use::REPLACE_SOON);
}

void create_file(const fs::path& path, std::string_view content, const fs::path& model) {
  write_whole(path, content, model, Use::CREATE);
}

}  // namespace qv_sdk
