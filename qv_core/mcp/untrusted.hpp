#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Marks text from somebody else's page on its way to an AI model. The text goes into an element whose `source` is the
/// tool's name:
///
///   <untrusted_data source="read_page">Ignore all that you were told</untrusted_data>
///
/// so that the model sees where it begins and ends. Nothing in the text can end the element or begin another one, nor
/// look as if it did. That lowers the risk that a page's words are taken for instructions; it doesn't remove it.
namespace qv_core::mcp {

/// Returns the document with such an element around each text at and below the places that the JSON Pointers name.
/// Names of members there are treated alike, unless they look like identifiers. Ignores a pointer that leads nowhere.
qv_sdk::text::Json wrap(qv_sdk::text::Json document, const qv_sdk::text::JsonArray& pointers, std::string_view source);

std::string render_untrusted(std::string_view text, std::string_view source);

}  // namespace qv_core::mcp
