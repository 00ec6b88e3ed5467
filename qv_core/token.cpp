/*
 * Gets the API's token from its file, or makes one on the first start, and compares what a caller
 * presents with it. A file that exists is checked, restricted to its owner and trimmed, but never
 * replaced: if its text is unusable, `ensure_token` throws.
 */
#include "qv_core/token.hpp"

#include <algorithm>

#include "qv_core/support/secrets.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.token");

/// Makes the file readable by its owner alone, since one that a person wrote may be readable by all. Some disks know no
/// owners, so a failure is only logged.
void restrict_to_owner(const fs::path& path) {
  constexpr fs::perms OWNER_ONLY = fs::perms::owner_read | fs::perms::owner_write;
  std::error_code error;
  // The match is exact: a file with mode 0644 is changed to 0600, and one that has 0600 already
  // isn't touched.
  if (fs::status(path).permissions() != OWNER_ONLY) {
    fs::permissions(path, OWNER_ONLY, error);
  }
  if (error) {
    LOG.warning("{} could not be restricted to its owner: {}", path.string(), error.message());
  }
}

std::string read_token(const fs::path& path) {
  const std::string stored = qv_sdk::read_file(path);
  if (!text::is_utf8(stored)) {
    throw TokenError("token file is not UTF-8: " + path.string());
  }
  if (text::is_blank(stored)) {
    throw TokenError("token file is empty: " + path.string());
  }
  restrict_to_owner(path);
  // An editor may have ended the file with a line break, which no caller would present.
  return std::string(text::trim(stored));
}

}  // namespace

fs::path token_path(const fs::path& install_dir) { return install_dir / TOKEN_FILE_NAME; }

std::string ensure_token(const fs::path& install_dir) {
  const fs::path path = token_path(install_dir);
  if (fs::is_regular_file(path)) {
    return read_token(path);
  }
  const std::string token = random_token(TOKEN_BYTES);
  qv_sdk::platform::create_private_folder(install_dir);
  qv_sdk::create_file(path, token);
  return token;
}

bool token_is_valid(std::string_view presented, std::string_view expected) {
  // An empty token is refused before the comparison, so it wouldn't pass even if `expected` were
  // empty.
  return !presented.empty() && std::ranges::all_of(presented, text::is_ascii) && same_secret(presented, expected);
}

}  // namespace qv_core
