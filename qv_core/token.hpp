#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

/// The lock on the port. Whoever can read its file may use the API: that keeps out other accounts and pages in a
/// browser, and no program of the same person's. It stays the same across restarts, so scripts keep working.
namespace qv_core {

inline constexpr std::string_view TOKEN_FILE_NAME = "access-token";
inline constexpr std::size_t TOKEN_BYTES = 32;

/// The file is there, and can't be used.
class TokenError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

std::filesystem::path token_path(const std::filesystem::path& install_dir);

/// The installation's token, which the first start makes.
std::string ensure_token(const std::filesystem::path& install_dir);

/// The time that it takes doesn't tell how much of `presented` is right.
bool token_is_valid(std::string_view presented, std::string_view expected);

}  // namespace qv_core
