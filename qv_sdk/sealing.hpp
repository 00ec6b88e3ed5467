#pragma once

#include <array>
#include <filesystem>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// How a person's passwords and keys lie on the disk: sealed, so that no copy of a database, no backup and no log gives
/// one away. What opens them is a key that stays with the person's account on this machine, outside every installation.
///
///   row = write_json(sealer.seal(password), SPACED_ASCII);                  // a different text each time
///   if (const auto password = sealer.open(read_json(row))) ...
namespace qv_sdk {

/// The key can be neither read nor made, so no secret can be kept. `what()` says why.
class SealingFailed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Any thread may use it.
class Sealer {
 public:
  /// `key_file` is made when the first secret is sealed. An empty path means that there is no place for one.
  explicit Sealer(std::filesystem::path key_file) : key_file_(std::move(key_file)) {}

  /// Gives the value in its sealed form, itself a JSON value.
  text::Json seal(const text::Json& value);

  /// The value that was sealed; one that wasn't comes back as it is. Nothing when another account or another machine
  /// has sealed it, or its key is lost: to its reader it was never stored.
  std::optional<text::Json> open(text::Json stored);

 private:
  struct Key {
    std::string secret;  ///< what the file holds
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

/// Where this person's key lies, or an empty path when the system knows of no folder for it.
std::filesystem::path own_key_file();

}  // namespace qv_sdk
