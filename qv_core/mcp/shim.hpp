#pragma once

#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>

#include "qv_sdk/text/json.hpp"

/// The bridge that an AI app starts to reach the core: it carries each line of its standard input to the core's HTTP
/// API, and the answer back as a line. Where the core is, it looks up for each message. That there is none is an answer
/// too, and the next message may find one.
namespace qv_core::mcp {

/// Carries one app's messages, one at a time: a call may read what the one before has written.
class Shim {
 public:
  explicit Shim(std::filesystem::path install_dir) : install_dir_(std::move(install_dir)) {}

  /// The answer to a message or a batch: the core's, or the bridge's own when there is none. Nothing where none is due.
  /// The core is sent it once at most, since it may have done its work before the connection broke.
  std::optional<qv_sdk::text::Json> forward(const qv_sdk::text::Json& message);

 private:
  std::optional<qv_sdk::text::Json> post(const qv_sdk::text::Json& message) const;

  const std::filesystem::path install_dir_;
  std::string client_;  ///< how the app called itself last
};

/// Serves an app until its messages end. Throws std::runtime_error when it can't be read from or written to.
void serve_ai_app(const std::filesystem::path& install_dir, std::istream& messages, std::ostream& answers);

}  // namespace qv_core::mcp
