#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Real numbers as Python writes and reads them, whatever the machine's locale.
namespace qv_sdk::text {

/// Returns the shortest text that reads back as the same number, always with a point or an exponent: 1.0, 0.0001,
/// 1e-05, 1000000000000000.0, 1e+16. Returns "inf", "-inf" or "nan" for a number that isn't finite.
std::string write_real(double value);

/// Parses a decimal number with optional sign, fraction and exponent, or "inf", "infinity" or "nan" in any case, with
/// or without white space around it. Returns infinity for a number that is too large, and zero for one that is too
/// small. Returns `std::nullopt` for any other text.
std::optional<double> read_real(std::string_view text);

}  // namespace qv_sdk::text
