#include "qv_sdk/sealing.hpp"

#include <fmt/core.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <memory>
#include <string>

#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/support/random.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using text::Json;
using text::JsonObject;

constexpr Logger LOG("qv_sdk.sealing");

/// A sealed value is an object with this one member: the nonce, the encrypted JSON and its tag, in hexadecimal.
constexpr const char* MARK = "qv:sealed";
constexpr std::size_t NONCE = 12;
constexpr std::size_t TAG = 16;
constexpr std::size_t KEY = 32;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

unsigned char* bytes_of(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* bytes_of(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }

enum class Direction { OPEN, SEAL };

/// Encrypts or decrypts `text` in place, with AES-256 in Galois/Counter Mode. Sealing sets `tag`, and opening checks
/// it. Returns false if what is opened isn't what was sealed.
bool run_cipher(Direction direction, const unsigned char* key, std::string_view nonce, std::string& text,
                std::string& tag) {
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  const int sealing = direction == Direction::SEAL ? 1 : 0;
  int length = 0;
  return EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key, bytes_of(nonce), sealing) == 1 &&
         EVP_CipherUpdate(cipher.get(), bytes_of(text), &length, bytes_of(text), static_cast<int>(text.size())) == 1 &&
         (sealing == 1 || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TAG, tag.data()) == 1) &&
         EVP_CipherFinal_ex(cipher.get(), bytes_of(text) + length, &length) == 1 &&
         (sealing == 0 || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TAG, tag.data()) == 1);
}

std::string to_hex(std::string_view bytes) {
  std::string digits(2 * bytes.size() + 1, '\0');
  OPENSSL_buf2hexstr_ex(digits.data(), digits.size(), nullptr, bytes_of(bytes), bytes.size(), '\0');
  digits.pop_back();
  return digits;
}

/// Returns an empty text if `digits` aren't hexadecimal.
std::string from_hex(const std::string& digits) {
  std::string bytes(digits.size() / 2, '\0');
  std::size_t count = 0;
  const bool is_hex = OPENSSL_hexstr2buf_ex(bytes_of(bytes), bytes.size(), &count, digits.c_str(), '\0') == 1;
  return is_hex && count == bytes.size() ? bytes : "";
}

}  // namespace

Json Sealer::seal(const Json& value) {
  const std::string nonce = random_bytes(NONCE);
  std::string text = write_json(value, text::SPACED_ASCII);
  std::string tag(TAG, '\0');
  if (!run_cipher(Direction::SEAL, key_to_seal().derived.data(), nonce, text, tag)) {
    throw SealingFailed("a secret could not be encrypted");
  }
  return JsonObject{{MARK, to_hex(nonce + text + tag)}};
}

std::optional<Json> Sealer::open(Json stored) {
  if (!is_sealed(stored)) {
    return stored;
  }
  const std::string sealed = from_hex(stored[MARK].as<std::string>());
  const auto key = key_to_open();
  if (sealed.size() < NONCE + TAG || !key) {
    return std::nullopt;
  }
  std::string text = sealed.substr(NONCE, sealed.size() - NONCE - TAG);
  std::string tag = sealed.substr(sealed.size() - TAG);
  if (!run_cipher(Direction::OPEN, key->derived.data(), sealed.substr(0, NONCE), text, tag)) {
    warn_once("another key than " + key_file_.string() + " has sealed them");
    return std::nullopt;
  }
  return text::read_json(text);
}

Sealer::Key Sealer::read_key() const {
  Key key{read_file(key_file_), {}};
  if (key_ && key_->secret == key.secret) {
    return *key_;
  }
  if (key.secret.size() != KEY) {  // never replaced: a backup may restore it, and with it all that it has sealed
    throw SealingFailed(fmt::format("{} holds no key for secrets", key_file_.string()));
  }
  const std::string machine = platform::machine_id();
  HMAC(EVP_sha256(), key.secret.data(), KEY, bytes_of(machine), machine.size(), key.derived.data(), nullptr);
  return key;
}

void Sealer::make_key() const {
  platform::create_private_folder(key_file_.parent_path());
  try {
    create_file(key_file_, key_ ? key_->secret : random_bytes(KEY));
  } catch (const fs::filesystem_error& error) {
    if (error.code() != std::errc::file_exists) {  // another process has been faster
      throw;
    }
  }
}

/// Checks the file each time. If it has been deleted meanwhile, what is sealed with the key in memory couldn't be
/// opened after a restart.
Sealer::Key Sealer::key_to_seal() {
  const std::scoped_lock lock(mutex_);
  try {
    if (!fs::exists(key_file_)) {
      make_key();
    }
    return key_.emplace(read_key());
  } catch (const fs::filesystem_error& error) {
    throw SealingFailed(fmt::format("the key for secrets can't be had: {}", error.what()));
  }
}

std::optional<Sealer::Key> Sealer::key_to_open() {
  const std::scoped_lock lock(mutex_);
  std::error_code unknown;
  if (!key_ && fs::exists(key_file_, unknown)) {
    try {
      key_ = read_key();
    } catch (const std::runtime_error& error) {  // it can't be read, or is damaged
      warn_once(error.what());
    }
  } else if (!key_) {
    warn_once("there is no " + key_file_.string());
  }
  return key_;
}

void Sealer::warn_once(std::string_view reason) {
  std::call_once(warned_, [&] { LOG.warning("stored secrets can't be opened, and count as missing: {}", reason); });
}

bool is_sealed(const Json& stored) {
  const auto* const members = stored.get_if<JsonObject>();
  return members != nullptr && members->size() == 1 && stored[MARK].is<std::string>();
}

fs::path own_key_file() {
  try {
    return platform::configuration_folder() / "quivane/secrets.key";
  } catch (const std::runtime_error& error) {
    LOG.warning("no secret can be kept: {}", error.what());
    return {};
  }
}

}  // namespace qv_sdk
