#pragma once

#include <string>
#include <string_view>

namespace qv_sdk {

/// Returns the bytes in Base64, with padding.
std::string base64(std::string_view bytes);

/// Decodes what `base64` has encoded. Throws std::invalid_argument for any other text, such as one with line breaks or
/// blanks, or with too little or too much padding.
std::string from_base64(std::string_view encoded);

}  // namespace qv_sdk
