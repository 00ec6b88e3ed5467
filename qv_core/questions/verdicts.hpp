#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::questions {

inline constexpr std::size_t PROBE_CACHE_LIMIT = 512;

/// Remembers what plug-ins have said about addresses since the core's start. A verdict is about exactly the address
/// that it was given for, and tells nothing of another one on the same site.
class Verdicts {
 public:
  /// How long a verdict is kept that may soon be wrong: the network is down, or the person isn't signed in.
  static constexpr qv_sdk::ClockSeconds TEMPORARY_VERDICT_LIFETIME{60.0};

  explicit Verdicts(qv_sdk::Clock& clock) : clock_(clock) {}

  /// Returns a copy of what the plug-in has said, marked as "cached", or `std::nullopt` if it must be asked.
  std::optional<qv_sdk::text::JsonObject> recall(std::string_view plugin_id, std::string_view url) const;

  /// Returns the address of the picture that the plug-in has found for `url`, or an empty text. Such a picture belongs
  /// to the address, so an old verdict serves too.
  std::string preview_of(std::string_view plugin_id, std::string_view url) const;

  /// Returns a number that changes when the plug-in's verdicts are forgotten. To be read before the plug-in is asked.
  std::uint64_t generation_of(std::string_view plugin_id) const;

  /// Stores a verdict. Does nothing if the plug-in's verdicts were forgotten since `generation` was read, since this
  /// one may come from an earlier version of the plug-in.
  void remember(std::string_view plugin_id, std::uint64_t generation, std::string_view url,
                qv_sdk::text::JsonObject verdict);

  void forget(std::string_view plugin_id);
  void forget_all();

 private:
  using Key = std::pair<std::string, std::string>;

  struct StoredVerdict {
    qv_sdk::text::JsonObject verdict;
    qv_sdk::ClockSeconds at;
  };

  qv_sdk::Clock& clock_;
  std::map<Key, StoredVerdict> verdicts_;
  std::map<std::string, std::uint64_t, std::less<>> forget_counts_;  ///< how often, by plug-in
  std::uint64_t forget_all_count_ = 0;
};

}  // namespace qv_core::questions
