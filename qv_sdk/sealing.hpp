#pragma once

#include <array>
#include <filesystem>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Encrypts a person's secrets before they are stored, so that no copy of a database, no backup and no log reveals a
/// password. The key stays with the person's account on this machine, outside every installation.
///
///   row = write_json(sealer.seal(password), SPACED_ASCII);                  // a different text each time
///   if (const auto password = sealer.open(read_json(row))) ...
namespace qv_sdk {

/// A secret can't be sealed, mostly because the key can be neither read nor created. `what()` says why.
class SealingFailed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Thread-safe.
class Sealer {
 public:
  /// `key_file` is created when the first secret is sealed. With an empty path, `seal` always throws.
  explicit Sealer(std::filesystem::path key_file) : key_file_(std::move(key_file)) {}

  /// Returns the value in its sealed form, itself a JSON value. Throws SealingFailed.
  text::Json seal(const text::Json& value);

  /// Returns the value that was sealed. A value that isn't sealed is returned as it is. Returns `std::nullopt` if
  /// another account or machine has sealed it, or if the key is lost: callers treat it as if it had never been stored.
  std::optional<text::Json> open(text::Json stored);

 private:
  struct Key {
    std::string secret;  ///< the content of the file
    std::array<unsigned char, 32> derived;
  };

  Key read_key() const;
  void make_key() const;
  Key key_to_seal();
  std::optional<Key> key_to_open();
  void warn_once(std::string_view reason);

  std::filesystem::path key_file_;
  std::mutex mutex_;
  std::optional<Key> key_;
  std::once_flag warned_;
};

bool is_sealed(const text::Json& stored);

/// Returns the path of this person's key, or an empty one if the system has no folder for it.
std::filesystem::path own_key_file();

}  // namespace qv_sdk
