#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/settings/store.hpp"

namespace qv_core::settings {

/// Installation-wide settings as workers see them. A worker that reads a key has thereby asked to hear of its changes;
/// this class knows who has, and somebody else tells them.
class SettingsService {
 public:
  explicit SettingsService(SettingsStore store) : store_(std::move(store)) {}

  SettingsStore& store() { return store_; }
  const SettingsStore& store() const { return store_; }

  /// Without an owner, the core's own. A key without a value is no error, and its reader hears of it once it has one.
  qv_sdk::text::JsonObject read_for(std::string_view address, const std::vector<std::string>& keys,
                                    std::string_view owner = "");

  void forget_reader(std::string_view address);

  /// The addresses that have read one of these keys, in order.
  std::vector<std::string> recipients(std::string_view owner, const Keys& changed) const;

  /// What one of them is to hear: the values in force of those keys that it has read.
  qv_sdk::text::JsonObject changes_for(std::string_view address, std::string_view owner, const Keys& changed) const;

 private:
  using OwnedKey = std::pair<std::string, std::string>;

  std::vector<std::string> keys_read(std::string_view address, std::string_view owner, const Keys& changed) const;

  SettingsStore store_;
  std::map<std::string, std::set<OwnedKey>, std::less<>> readers_;
};

}  // namespace qv_core::settings
