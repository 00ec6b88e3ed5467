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

/// What plug-ins have said about addresses since the core was started. It describes exactly the address that it was
/// given for, and nothing is told from it about another one of the same site.
class Verdicts {
 public:
  /// For how long a person whose network is down, or who isn't signed in, is told so without another look.
  static constexpr qv_sdk::ClockSeconds PASSING{60.0};

  explicit Verdicts(qv_sdk::Clock& clock) : clock_(clock) {}

  /// A copy of what the plug-in has said, marked as "cached". Nothing when it must be asked.
  std::optional<qv_sdk::text::JsonObject> recall(std::string_view plugin_id, std::string_view url) const;

  /// The picture that the plug-in has seen at an address and that its author made for it. Empty without one. It is a
  /// matter of the address, so any verdict tells, also an old one.
  std::string preview_of(std::string_view plugin_id, std::string_view url) const;

  /// Differs once the plug-in's verdicts have been forgotten. Take it before the plug-in is asked.
  std::uint64_t edition_of(std::string_view plugin_id) const;

  /// Drops the verdict if they have been forgotten since: it comes from what the plug-in was before.
  void remember(std::string_view plugin_id, std::uint64_t edition, std::string_view url,
                qv_sdk::text::JsonObject verdict);

  void forget(std::string_view plugin_id);
  void forget_all();

 private:
  using Key = std::pair<std::string, std::string>;

  struct Heard {
    qv_sdk::text::JsonObject verdict;
    qv_sdk::ClockSeconds at;
  };

  qv_sdk::Clock& clock_;
  std::map<Key, Heard> heard_;
  std::map<std::string, std::uint64_t, std::less<>> forgotten_;  ///< how often, by plug-in
  std::uint64_t all_forgotten_ = 0;
};

}  // namespace qv_core::questions
