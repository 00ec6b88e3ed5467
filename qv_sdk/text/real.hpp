#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Real numbers as Python writes and reads them, whatever the machine's locale.
namespace qv_sdk::text {

/// The shortest form that reads back as the same number, always with a point or an exponent: 1.0, 0.0001, 1e-05,
/// 1000000000000000.0, 1e+16. What isn't finite is "inf", "-inf" or "nan".
std::string write_real(double value);

/// A decimal number with optional sign, fraction and exponent, or "inf", "infinity" or "nan" in any case, with white
/// space around it or not. What is too large reads as infinite and what is too small as zero.
std::optional<double> read_real(std::string_view text);

}  // namespace qv_sdk::text
