#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

/// The API's access token. Everyone who can read its file may use the API. That keeps out other accounts and pages in a
/// browser, but not other programs of the same person. The token stays the same across restarts, so scripts keep
/// working.
namespace qv_core {

inline constexpr std::string_view TOKEN_FILE_NAME = "access-token";
inline constexpr std::size_t TOKEN_BYTES = 32;

/// The token's file exists, but can't be used.
class TokenError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

std::filesystem::path token_path(const std::filesystem::path& install_dir);

/// Returns the installation's token, and creates it if there is none. Throws TokenError.
std::string ensure_token(const std::filesystem::path& install_dir);

/// Compares two tokens. The time that this takes doesn't reveal how much of `presented` is right.
bool token_is_valid(std::string_view presented, std::string_view expected);

}  // namespace qv_core
