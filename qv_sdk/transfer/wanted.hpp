#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::transfer {

/// A file that a plug-in wants fetched.
struct Wanted {
  text::JsonObject item;               ///< the record that announces it, with its key, its address and its name
  std::vector<std::string> fallbacks;  ///< further addresses, for when the one in there doesn't serve it
  text::JsonObject known;              ///< handed on to the plug-in's decisions

  std::string key() const { return text::to_text(item["key"]); }
  std::string url() const { return text::to_text(item["url"]); }
  std::string relative_path() const { return text::to_text(item["relative_path"]); }

  /// Its form as JSON, in which files wait and are remembered: a million of them fit into the memory.
  std::string to_text() const;
  static Wanted from_text(std::string_view form);
};

}  // namespace qv_sdk::transfer
