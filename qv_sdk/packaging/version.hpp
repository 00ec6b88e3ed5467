#pragma once

#include <compare>
#include <cstddef>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/text/natural.hpp"

namespace qv_sdk::packaging {

class InvalidVersion : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// The version of a Python package (PEP 440). Versions are equal, and in order, by its rules: 1.0 is 1.0.0, a
/// pre-release stands before its release, and a post-release and a local version after it.
class Version {
 public:
  /// Throws InvalidVersion.
  explicit Version(std::string_view text);

  /// In its normal form: "1.0rc1" for "v1.0-RC.1".
  std::string text() const;

  /// Also true for a development release, of a post-release too.
  bool is_prerelease() const;
  bool is_postrelease() const { return order_.post.has_value(); }
  bool is_local() const { return !order_.local.empty(); }

  /// "1.0rc1" for "1.0rc1+ubuntu.2".
  Version without_local() const;

  /// Its epoch and its release alone: "1.0" for "1.0rc1+ubuntu.2".
  Version base() const;

  /// Whether its release begins with that one: 1.2.3, 1.2rc1 and 1.2.post1 begin with 1.2, and 1 begins with 1.0.
  bool begins_with(const Version& release) const;

  std::strong_ordering operator<=>(const Version& other) const { return order_ <=> other.order_; }
  bool operator==(const Version& other) const { return order_ == other.order_; }

 private:
  /// What has only a development release comes before the alphas.
  enum class Stage { DEVELOPMENT, ALPHA, BETA, CANDIDATE, FINAL };

  struct LocalPart {
    bool is_number;
    text::Natural number;
    std::string word;

    auto operator<=>(const LocalPart&) const = default;
  };

  /// The members stand in the order in which they decide.
  struct Order {
    text::Natural epoch;
    std::vector<text::Natural> release;  ///< without the zeros at its end
    Stage stage = Stage::FINAL;
    text::Natural stage_number;
    std::optional<text::Natural> post;
    bool is_finished = true;
    text::Natural development;
    std::vector<LocalPart> local;

    auto operator<=>(const Order&) const = default;
  };

  void read_release(std::string_view& rest);
  void read_stages(std::string_view& rest);
  void read_local(std::string_view& rest);
  text::Natural release_part(std::size_t index) const;

  Order order_;
  std::size_t release_length_ = 0;  ///< as it was written, with its zeros
};

}  // namespace qv_sdk::packaging
