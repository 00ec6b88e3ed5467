#pragma once

#include <algorithm>
#include <compare>
#include <string>
#include <string_view>

namespace qv_sdk::text {

/// A whole number of any size, made from its decimal digits. Numbers are compared by value.
class Natural {
 public:
  Natural() = default;  ///< 0, as for a text without digits
  explicit Natural(std::string_view digits)
      : digits_(digits.substr(std::min(digits.find_first_not_of('0'), digits.size()))) {}

  std::string text() const { return digits_.empty() ? "0" : digits_; }

  std::strong_ordering operator<=>(const Natural& other) const {
    const auto by_length = digits_.size() <=> other.digits_.size();
    return by_length != 0 ? by_length : digits_ <=> other.digits_;
  }
  bool operator==(const Natural&) const = default;

 private:
  std::string digits_;  ///< without zeros in front
};

}  // namespace qv_sdk::text
