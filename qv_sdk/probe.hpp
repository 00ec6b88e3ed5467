#pragma once

#include <array>
#include <string_view>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk {

enum class Verdict { MINE, NOT_MINE, AUTH_REQUIRED, UNREACHABLE };
constexpr auto texts_of(Verdict) {
  return std::to_array<std::string_view>({"mine", "not_mine", "auth_required", "unreachable"});
}

/// A plug-in's answer to whether it handles an address, with what it has learnt on the way, so that nobody has to ask
/// the site again. Members hold what the plug-in passed, unchecked, and null means that one is absent.
struct Probe {
  text::Json url{};
  text::Json verdict{};  ///< a Verdict
  text::Json suggested_name{};
  text::Json item_count{};
  text::Json content_type{};
  text::Json size{};
  text::Json error_key{};
  text::Json params{};
  text::Json preview_url{};
  text::Json weight{};
  text::Json available_values{};
  text::Json catalog{};

  text::JsonObject to_dict() const;
};

}  // namespace qv_sdk
