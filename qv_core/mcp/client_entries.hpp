#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/mcp/connect.hpp"
#include "qv_sdk/text/json.hpp"

/// The core's entry in the text of an AI app's settings. All else in there is somebody's, and means the same
/// afterwards. A text that holds the entry already comes back as it is.
namespace qv_core::mcp {

/// A text that isn't understood, or not well enough to change it safely.
class NotEditable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Lays `entry` over what `SERVER` has in the document's member `section`, where the person may have added to it. The
/// layout is written anew.
std::string with_json_entry(std::string_view text, std::string_view section, const qv_sdk::text::JsonObject& entry);

/// Puts the command into the table of `SERVER` among the "mcp_servers". Comments on lines of their own stay.
std::string with_toml_entry(std::string_view text, const Command& command);

}  // namespace qv_core::mcp
