#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv_core::http {

struct Header {
  std::string name;
  std::string value;
  bool operator==(const Header&) const = default;
};

/// The headers of one message, in their order. Names are compared without regard to case.
class Headers {
 public:
  Headers() = default;
  Headers(std::initializer_list<Header> headers);

  /// Returns the value of the first header of that name.
  std::optional<std::string_view> find(std::string_view name) const;

  /// Throws std::invalid_argument if the value has a NUL or a line break, with which it could write further headers.
  void add(std::string name, std::string value);
  void add(const Headers& others);

  auto begin() const { return headers_.begin(); }
  auto end() const { return headers_.end(); }
  bool operator==(const Headers&) const = default;

 private:
  std::vector<Header> headers_;
};

/// Returns whether two words of the protocol are equal, ignoring the case of ASCII letters.
bool same_word(std::string_view one, std::string_view other);

}  // namespace qv_core::http
