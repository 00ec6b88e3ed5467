#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/settings/store.hpp"

namespace qv_core::settings {

/// Installation-wide settings as workers see them. A worker that has read a setting is told when it changes. This class
/// records who has read what, and `SettingsSaver` tells them.
class SettingsService {
 public:
  explicit SettingsService(SettingsStore store) : store_(std::move(store)) {}

  SettingsStore& store() { return store_; }
  const SettingsStore& store() const { return store_; }

  /// Returns the values in force of these keys, and records that the worker has read them. An empty `owner` means
  /// the core. A key without a value is left out, and the worker is told once it has one.
  qv_sdk::text::JsonObject read_for(std::string_view address, const std::vector<std::string>& keys,
                                    std::string_view owner = "");

  void forget_reader(std::string_view address);

  /// Returns the addresses of the workers that have read one of these keys, sorted.
  std::vector<std::string> recipients(std::string_view owner, const Keys& changed) const;

  /// Returns what such a worker is told: the values in force of those changed keys that it has read.
  qv_sdk::text::JsonObject changes_for(std::string_view address, std::string_view owner, const Keys& changed) const;

 private:
  using OwnedKey = std::pair<std::string, std::string>;

  std::vector<std::string> keys_read(std::string_view address, std::string_view owner, const Keys& changed) const;

  SettingsStore store_;
  std::map<std::string, std::set<OwnedKey>, std::less<>> readers_;
};

}  // namespace qv_core::settings
