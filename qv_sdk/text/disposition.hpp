#pragma once

#include <string>
#include <string_view>

namespace qv_sdk::text {

/// The file name that a Content-Disposition value offers (RFC 6266), or the empty text. `filename*` goes before
/// `filename`, and is decoded and joined as RFC 2231 says. The name is a stranger's word: it may be any path.
std::string offered_name(std::string_view disposition);

}  // namespace qv_sdk::text
