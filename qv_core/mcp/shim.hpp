#pragma once

#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "qv_sdk/text/json.hpp"

/// The shim, or bridge, which an AI app starts to reach the core. It sends each line of its standard input to the
/// core's HTTP API, and writes the response back as a line. It looks for the core anew for each message. If there is
/// none, it responds by itself, and the next message may find one.
namespace qv_core::mcp {

/// Carries one app's messages, one at a time: a call may read what the previous one has written.
class Shim {
 public:
  explicit Shim(std::filesystem::path install_dir) : install_dir_(std::move(install_dir)) {}

  /// Returns the response to a message or a batch: the core's, or the bridge's own if there is no core. Returns
  /// `std::nullopt` if no response is due. Never sends a message twice, since the core may have done its work before
  /// the connection broke. Throws std::runtime_error for an invalid `initialize`, and if the response isn't complete
  /// HTTP.
  std::optional<qv_sdk::text::Json> forward(const qv_sdk::text::Json& message);

 private:
  std::optional<qv_sdk::text::Json> post(const qv_sdk::text::Json& message) const;

  const std::filesystem::path install_dir_;
  std::string client_;  ///< what the app called itself last
};

/// Serves an app until `messages` ends. Throws std::runtime_error if it can't read from the app, or write to it.
void serve_ai_app(const std::filesystem::path& install_dir, std::istream& messages, std::ostream& responses);

}  // namespace qv_core::mcp
