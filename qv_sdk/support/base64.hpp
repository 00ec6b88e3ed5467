#pragma once

#include <string>
#include <string_view>

namespace qv_sdk {

/// The bytes in Base64, with padding.
std::string base64(std::string_view bytes);

/// The bytes that were written so. Throws std::invalid_argument for any other text: line ends and blanks, a missing
/// padding and one that is too long are faults.
std::string from_base64(std::string_view encoded);

}  // namespace qv_sdk
