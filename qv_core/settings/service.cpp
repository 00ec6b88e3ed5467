#include "qv_core/settings/service.hpp"

#include <algorithm>

namespace qv_core::settings {

using qv_sdk::text::JsonObject;

JsonObject SettingsService::read_for(std::string_view address, const std::vector<std::string>& keys,
                                     std::string_view owner) {
  const std::string key_owner(owner.empty() ? CORE : owner);
  JsonObject values = store_.get(key_owner, keys);
  for (const std::string& key : keys) {
    readers_[std::string(address)].emplace(key_owner, key);
  }
  return values;
}

void SettingsService::forget_reader(std::string_view address) {
  if (const auto reader = readers_.find(address); reader != readers_.end()) {
    readers_.erase(reader);
  }
}

std::vector<std::string> SettingsService::recipients(std::string_view owner, const Keys& changed) const {
  std::vector<std::string> addresses;
  for (const auto& [address, read] : readers_) {
    if (!keys_read(address, owner, changed).empty()) {
      addresses.push_back(address);
    }
  }
  return addresses;
}

JsonObject SettingsService::changes_for(std::string_view address, std::string_view owner, const Keys& changed) const {
  return store_.get(owner, keys_read(address, owner, changed));
}

std::vector<std::string> SettingsService::keys_read(std::string_view address, std::string_view owner,
                                                    const Keys& changed) const {
  std::vector<std::string> keys;
  if (const auto reader = readers_.find(address); reader != readers_.end()) {
    std::ranges::copy_if(changed, std::back_inserter(keys),
                         [&](const std::string& key) { return reader->second.contains({std::string(owner), key}); });
  }
  return keys;
}

}  // namespace qv_core::settings
