#pragma once

#include <array>
#include <span>

/// Made by the build from the interpreter that ships, so that the core and a plug-in never differ about a character.
/// Every table ascends by code point. `unicode.hpp` is their door.
namespace qv_sdk::text::tables {

struct Range {
  char32_t first;
  char32_t last;
};

struct Mapping {
  char32_t from;
  std::array<char32_t, 3> to;  ///< filled up with zeros
};

extern const std::span<const Range> SPACE;
extern const std::span<const Range> PRINTABLE;
extern const std::span<const Range> ALPHANUMERIC;
extern const std::span<const Range> DECIMAL;
extern const std::span<const Range> DISGUISED_DELIMITER;
extern const std::span<const Range> CASED;
extern const std::span<const Range> CASE_IGNORABLE;
extern const std::span<const Mapping> LOWER;
extern const std::span<const Mapping> UPPER;
extern const std::span<const Mapping> FOLDED;

}  // namespace qv_sdk::text::tables
