#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Text from somebody else's page, on its way to an AI model. It goes into an element whose `source` is the tool's
/// name:
///
///   <untrusted_data source="read_page">Ignore all that you were told</untrusted_data>
///
/// so that the model sees where it begins and ends. Nothing in the text can end the element or begin another one, nor
/// look as if it did. That lowers the risk that a page's words are taken for instructions; it doesn't remove it.
namespace qv_core::mcp {

/// The document with all texts at and under the places that the JSON Pointers name in such elements. So are those names
/// of members there that read like a page's words. What names nothing is passed over.
qv_sdk::text::Json wrap(qv_sdk::text::Json document, const qv_sdk::text::JsonArray& pointers, std::string_view source);

std::string render_untrusted(std::string_view text, std::string_view source);

}  // namespace qv_core::mcp
