#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::catalog {

/// A message couldn't be sent, or the service refused it. `what()` names the message.
class SubmitFailed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// What a person typed can't be sent as it is.
class BadRequest : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Tells the makers of recipes what a person says about them. No message names the person or the installation. Each is
/// sent once, without a second try: if it fails, the functions throw SubmitFailed.
class Submitter {
 public:
  Submitter(qv_sdk::http::Client& client, std::string base_url) : client_(client), base_url_(std::move(base_url)) {}

  /// Reports a recipe that doesn't work. `landed` is how many files the last run brought, if that is known.
  awaitable<void> signal(std::string plugin_id, std::string entry, std::int64_t version,
                         std::optional<std::int64_t> landed);

  /// Asks for a recipe for the site at this address, which is sent without its login, query and fragment. Throws
  /// BadRequest.
  awaitable<void> request(std::string url, std::optional<std::string> description);

 private:
  awaitable<void> post(std::string_view path, qv_sdk::text::JsonObject message, std::string label);

  qv_sdk::http::Client& client_;
  const std::string base_url_;
};

/// Returns the address of the service, which is empty if neither the environment nor the build names one.
std::string submit_url();

}  // namespace qv_core::catalog
