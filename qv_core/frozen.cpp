#include "qv_core/frozen.hpp"

#include <cstdlib>

#include "qv_core/platform/program.hpp"

namespace qv_core {
namespace {

bool is_shipped_program = false;  ///< rather than a test or a benchmark with the same code

}  // namespace

void bootstrap() {
  is_shipped_program = true;
  executable();  // called while the file is surely still where it was started from: an update may move it

  const std::filesystem::path certificates = dist_dir() / LIBS_DIR / "certifi" / "cacert.pem";
  if (std::error_code unknown; std::filesystem::exists(certificates, unknown)) {
    constexpr int KEEP_PRESENT = 0;
    setenv("SSL_CERT_FILE", certificates.c_str(), KEEP_PRESENT);
    setenv("REQUESTS_CA_BUNDLE", certificates.c_str(), KEEP_PRESENT);
  }
}

const std::filesystem::path& executable() {
  static const std::filesystem::path program =
      is_shipped_program ? platform::running_program()
                         : platform::running_program().parent_path().parent_path() / "dist/qv-core";
  return program;
}

std::filesystem::path dist_dir() { return executable().parent_path(); }

std::vector<std::filesystem::path> program_folders() {
  std::vector<std::filesystem::path> folders = platform::search_path();
  folders.insert(folders.begin(), dist_dir() / TOOLS_DIR);
  return folders;
}

std::vector<std::filesystem::path> shipped_search_path() {
  std::vector<std::filesystem::path> entries;
  for (const std::string_view name : {LIBS_DIR, LIBS_ZIP}) {
    if (std::error_code unknown; std::filesystem::exists(dist_dir() / name, unknown)) {
      entries.push_back(dist_dir() / name);
    }
  }
  entries.push_back(dist_dir());
  return entries;
}

}  // namespace qv_core
