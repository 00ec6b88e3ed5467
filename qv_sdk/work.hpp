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

/// One address to fetch, and the ways in which one attempt at it can end. Nothing here knows a protocol, and nothing
/// checks a path: the attempt does that, before every use.
///
/// The readers throw MissingKey, or std::invalid_argument for a value that they can't make sense of.
namespace qv_sdk::work {

/// A file has this after its name until it is whole.
inline constexpr std::string_view PART_SUFFIX = ".part";

struct WorkOrder {
  std::string key;
  std::string url;
  std::filesystem::path destination_root;
  std::string relative_path;
  text::JsonObject transport{};
  text::JsonObject known{};                  ///< handed on to the plug-in's decision on the headers
  std::optional<std::string> part_path{};    ///< the partial file that an earlier attempt left
  std::optional<text::JsonObject> resume{};  ///< what the protocol needs to continue that file

  text::JsonObject to_wire() const;
  static WorkOrder from_wire(const text::JsonObject& payload);
};

/// The file has arrived whole, or stood there already and was `recognised`.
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

/// The attempt doesn't follow by itself: the new host has a gate of its own.
struct Redirected {
  std::string key;
  std::string url;
  bool drop_cookies = false;  ///< the hop leaves the host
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

/// Those of the answer, by their names in small letters. Of two names that differ only in case, the later one holds.
using Headers = std::map<std::string, std::string, std::less<>>;
Headers normalised(const text::JsonObject& headers);

/// Worth another attempt.
class TransientError : public TransferError {
 public:
  explicit TransientError(std::string key, text::JsonObject params = {}, std::optional<double> retry_after = {},
                          const text::JsonObject& headers = {})
      : TransferError(std::move(key), std::move(params)), retry_after_(retry_after), headers_(normalised(headers)) {}

  /// The seconds for which the server has asked to be left alone.
  std::optional<double> retry_after() const { return retry_after_; }
  const Headers& headers() const { return headers_; }

 private:
  std::optional<double> retry_after_;
  Headers headers_;
};

/// Not worth another attempt.
class PermanentError : public TransferError {
 public:
  explicit PermanentError(std::string key, text::JsonObject params = {}, const text::JsonObject& headers = {})
      : TransferError(std::move(key), std::move(params)), headers_(normalised(headers)) {}

  const Headers& headers() const { return headers_; }

 private:
  Headers headers_;
};

/// What fills the hole in "…: {detail}": the cause's own words if it has any, else its key or the name of its type.
std::string in_short(const std::exception& error);

/// The kind travels as a flag and never as the name of a type, and the headers not at all.
text::JsonObject failure_to_wire(const TransferError& error);
std::variant<TransientError, PermanentError> failure_from_wire(const text::JsonObject& payload);

}  // namespace qv_sdk::work
