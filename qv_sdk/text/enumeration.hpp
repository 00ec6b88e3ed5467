#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>
#include <type_traits>

/// Enumerations that are stored and sent as texts. A function beside the enumeration names them, in its order:
///
///   enum class Unit { BYTES, PIXELS };
///   constexpr auto texts_of(Unit) { return std::to_array<std::string_view>({"bytes", "pixels"}); }
namespace qv_sdk::text {

template <class E>
concept Enumeration = std::is_enum_v<E> && requires(E member) { texts_of(member); };

template <Enumeration E>
inline constexpr auto TEXTS = texts_of(E{});

template <Enumeration E>
constexpr std::string_view text_of(E member) {
  return TEXTS<E>.at(static_cast<std::size_t>(member));
}

/// Returns the member with exactly this text, or `std::nullopt` if there is none.
template <Enumeration E>
constexpr std::optional<E> member_of(std::string_view text) {
  for (std::size_t i = 0; i < TEXTS<E>.size(); ++i) {
    if (TEXTS<E>[i] == text) {
      return static_cast<E>(i);
    }
  }
  return std::nullopt;
}

}  // namespace qv_sdk::text
