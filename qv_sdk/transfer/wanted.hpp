#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::transfer {

/// A file that a plug-in wants fetched.
struct Wanted {
  text::JsonObject item;               ///< the record that announces it, with its key, its address and its name
  std::vector<std::string> fallbacks;  ///< further addresses, tried in turn if the item's own fails
  text::JsonObject known;              ///< passed on to the plug-in's hooks
  std::int64_t number = 1;             ///< among the files that were submitted under its name: see `PlannedNames`

  std::string key() const { return text::to_text(item["key"]); }
  std::string url() const { return text::to_text(item["url"]); }
  std::string relative_path() const { return text::to_text(item["relative_path"]); }

  /// Returns the file as JSON text. Files are queued and stored in this form, of which a million fit into memory.
  std::string to_text() const;
  static Wanted from_text(std::string_view form);
};

}  // namespace qv_sdk::transfer
