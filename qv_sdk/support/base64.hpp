#pragma once

#include <string>
#include <string_view>

namespace qv_sdk {

/// The bytes in Base64, with padding.
std::string base64(std::string_view bytes);

}  // namespace qv_sdk
