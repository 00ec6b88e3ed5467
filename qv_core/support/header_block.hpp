#pragma once

#include <string_view>
#include <vector>

namespace qv_core {

/// The values of all fields of one name, in any case of letters, at the head of a text, such as a mail or a Python
/// package's METADATA:
///
///     Name: chardet
///     License: a value goes on
///       in lines that begin with a blank
///
/// They come without white space at either end. The head ends at the first line that belongs to no field, as an empty
/// one does, so any text will do: what can't be read as a field just isn't there.
std::vector<std::string_view> field_values(std::string_view block [[clang::lifetimebound]], std::string_view name);

}  // namespace qv_core
