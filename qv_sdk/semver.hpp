#pragma once

#include <string_view>

namespace qv_sdk {

/// Whether `candidate` is a strictly newer version than `current`, by the precedence of SemVer 2.0.0. Never throws: a
/// number that can't be parsed counts as 0, so that a typing error in a feed costs one notice, not the run.
bool is_newer(std::string_view candidate, std::string_view current);

}  // namespace qv_sdk
