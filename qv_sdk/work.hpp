#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>

#include "qv_sdk/protocol.hpp"
#include "qv_sdk/text/json.hpp"

/// The order to fetch one address, and the outcomes of one attempt at it. Nothing here depends on a protocol, and no
/// path is checked: the attempt does that before every use.
///
/// The `from_wire` functions throw MissingKey, or std::invalid_argument for an invalid value.
namespace qv_sdk::work {

/// The ending of a file's name until the file is complete.
inline constexpr std::string_view PART_SUFFIX = ".part";

/// How the name of a small file begins that is in a destination for a moment, to find out what its disk does. The
/// project's id follows. The core removes one that a kill has left before the project's next run.
inline constexpr std::string_view TRIAL_PREFIX = ".qv-";

struct WorkOrder {
  std::string key;
  std::string url;
  std::filesystem::path destination_root;
  std::string relative_path;
  text::JsonObject transport{};
  text::JsonObject known{};                  ///< passed to the plug-in when it decides on the headers
  std::optional<std::string> part_path{};    ///< the partial file that an earlier attempt left
  std::optional<text::JsonObject> resume{};  ///< what the protocol needs to continue that file

  text::JsonObject to_wire() const;
  static WorkOrder from_wire(const text::JsonObject& payload);
};

/// The file is complete: it was fetched, or was already there and has been `recognised`.
struct Completed {
  std::string key;
  std::filesystem::path path;
  std::int64_t size = 0;
  bool resumed = false;
  std::optional<text::JsonObject> resume{};
  bool recognised = false;
};

/// The plug-in has refused the file on its headers, for good.
struct Filtered {
  std::string key;
  std::optional<std::string> reason{};
};

/// The server redirects to another address. The attempt doesn't follow by itself, since the new host has its own gate.
struct Redirected {
  std::string key;
  std::string url;
  bool drop_cookies = false;  ///< whether the new address is on another host
};

using AttemptOutcome = std::variant<Completed, Filtered, Redirected>;

text::JsonObject outcome_to_wire(const AttemptOutcome& outcome);
AttemptOutcome outcome_from_wire(const text::JsonObject& payload);

/// What stopped one attempt, as an i18n key with its parameters. `what()` is a line for the log, and never for a
/// person.
class TransferError : public std::runtime_error {
 public:
  explicit TransferError(std::string key, text::JsonObject params = {});

  const std::string& key() const { return key_; }
  const text::JsonObject& params() const { return params_; }

 private:
  std::string key_;
  text::JsonObject params_;
};

/// The headers of a response, by their names in lower case. Of two names that differ only in case, the later one
/// counts.
using Headers = std::map<std::string, std::string, std::less<>>;
Headers normalised(const text::JsonObject& headers);

/// A failure that is worth another attempt.
class TransientError : public TransferError {
 public:
  explicit TransientError(std::string key, text::JsonObject params = {}, std::optional<double> retry_after = {},
                          const text::JsonObject& headers = {})
      : TransferError(std::move(key), std::move(params)), retry_after_(retry_after), headers_(normalised(headers)) {}

  /// The seconds that the server asked to wait, if it did.
  std::optional<double> retry_after() const { return retry_after_; }
  const Headers& headers() const { return headers_; }

 private:
  std::optional<double> retry_after_;
  Headers headers_;
};

/// A failure that isn't worth another attempt.
class PermanentError : public TransferError {
 public:
  explicit PermanentError(std::string key, text::JsonObject params = {}, const text::JsonObject& headers = {})
      : TransferError(std::move(key), std::move(params)), headers_(normalised(headers)) {}

  const Headers& headers() const { return headers_; }

 private:
  Headers headers_;
};

/// Returns the cause of an error for the parameter in "…: {detail}": its own words if it has any, otherwise its i18n
/// key or the name of its type.
std::string in_short(const std::exception& error);

/// Returns the failure with a flag that says whether it is transient, and without its headers.
text::JsonObject failure_to_wire(const TransferError& error);
std::variant<TransientError, PermanentError> failure_from_wire(const text::JsonObject& payload);

}  // namespace qv_sdk::work
