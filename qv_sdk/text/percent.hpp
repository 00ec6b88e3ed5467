#pragma once

#include <string>
#include <string_view>

/// Bytes written as "%" and two hexadecimal digits, as addresses and some headers carry them (RFC 3986).
namespace qv_sdk::text {

/// Escapes every byte but the letters and digits of ASCII, and "-", ".", "_" and "~".
std::string percent_encode(std::string_view bytes);

/// What an escape stands for.
enum class Escaped { BYTE, LATIN_1 };

/// A "%" that begins no escape stays as it is.
std::string percent_decode(std::string_view text, Escaped meaning = Escaped::BYTE);

}  // namespace qv_sdk::text
