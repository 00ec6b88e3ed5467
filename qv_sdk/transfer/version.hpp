#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::transfer {

/// Which version of a file lies on the disk: what its server said when the first byte came. A member is missing if the
/// server didn't say it.
struct Version {
  std::optional<std::string> modified{};  ///< its Last-Modified, or "" if the file may have changed again since
  std::optional<std::string> tag{};       ///< its ETag
  std::optional<std::int64_t> size{};
  std::vector<std::string> other_dates{};  ///< that the server has given the same bytes before

  /// That of bytes that nobody knows. No response is about it.
  static Version unknown() { return {.modified = ""}; }

  /// Returns whether these are the only bytes that the server has ever called so.
  bool is_certain() const { return (modified || tag) && modified != ""; }

  /// Returns whether another date tells that the file has changed. The machines of a large site may each have their own
  /// for the same file, but some sites have a new one with every response.
  bool is_telling() const { return other_dates.size() < 10; }

  /// Notes that the same bytes were called that before.
  void follow(const Version& earlier);

  text::JsonObject to_json() const;
  static std::optional<Version> from_json(const text::Json& form);

  bool operator==(const Version&) const = default;
};

}  // namespace qv_sdk::transfer
