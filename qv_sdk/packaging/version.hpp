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

/// The version of a Python package (PEP 440). Versions are compared by its rules: 1.0 equals 1.0.0, a pre-release comes
/// before its release, and a post-release and a local version after it.
class Version {
 public:
  /// Throws InvalidVersion.
  explicit Version(std::string_view text);

  /// Returns the normal form: "1.0rc1" for "v1.0-RC.1".
  std::string text() const;

  /// Also returns true for a development release, even for one of a post-release.
  bool is_prerelease() const;
  bool is_postrelease() const { return key_.post.has_value(); }
  bool is_local() const { return !key_.local.empty(); }

  /// Returns "1.0rc1" for "1.0rc1+ubuntu.2".
  Version without_local() const;

  /// Returns only the epoch and the release: "1.0" for "1.0rc1+ubuntu.2".
  Version base() const;

  /// Returns whether this version's release begins with the other's: 1.2.3, 1.2rc1 and 1.2.post1 begin with 1.2, and 1
  /// begins with 1.0.
  bool begins_with(const Version& release) const;

  std::strong_ordering operator<=>(const Version& other) const { return key_ <=> other.key_; }
  bool operator==(const Version& other) const { return key_ == other.key_; }

 private:
  /// A version with only a development release, such as 1.0.dev1, comes before the alphas.
  enum class Stage { DEVELOPMENT, ALPHA, BETA, CANDIDATE, FINAL };

  struct LocalPart {
    bool is_number;
    text::Natural number;
    std::string word;

    auto operator<=>(const LocalPart&) const = default;
  };

  /// Versions are compared by these members, in this order.
  struct SortKey {
    text::Natural epoch;
    std::vector<text::Natural> release;  ///< without trailing zeros
    Stage stage = Stage::FINAL;
    text::Natural stage_number;
    std::optional<text::Natural> post;
    bool is_finished = true;
    text::Natural development;
    std::vector<LocalPart> local;

    auto operator<=>(const SortKey&) const = default;
  };

  void read_release(std::string_view& rest);
  void read_stages(std::string_view& rest);
  void read_local(std::string_view& rest);
  text::Natural release_part(std::size_t index) const;

  SortKey key_;
  std::size_t release_length_ = 0;  ///< as written, with trailing zeros
};

}  // namespace qv_sdk::packaging
