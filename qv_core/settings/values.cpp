#include "qv_core/settings/values.hpp"

#include <algorithm>
#include <iterator>
#include <map>

namespace qv_core::settings {
namespace {

using qv_sdk::is_sealed;
using qv_sdk::Sealer;
using qv_sdk::SettingField;
using qv_sdk::text::Json;
using qv_sdk::text::JsonMember;
using qv_sdk::text::JsonObject;

/// Returns the value as it is if there is no key. It is then stored no worse than before, and the caller can go on.
Json sealed_if_possible(const Json& value, Sealer& sealer) {
  try {
    return sealer.seal(value);
  } catch (const qv_sdk::SealingFailed&) {
    return value;
  }
}

/// Returns the value still sealed if it can't be opened, or if its plain form would look sealed too.
Json plain_if_possible(const Json& stored, Sealer& sealer) {
  const auto plain = sealer.open(stored);
  return plain && !is_sealed(*plain) ? *plain : stored;
}

}  // namespace

bool may_be_secret(const Json& value) { return value.is<std::string>() || value.is<JsonObject>(); }

std::set<std::string_view> names_in(const JsonObject& values) {
  std::set<std::string_view> names;
  std::ranges::transform(values, std::inserter(names, names.end()), &JsonMember::name);
  return names;
}

JsonObject Values::combined() const {
  JsonObject all = open;
  all.update(secret);
  return all;
}

void Values::update(Values others) {
  open.update(std::move(others.open));
  secret.update(std::move(others.secret));
}

bool Values::reveal(const JsonObject& sent, const Keys& secret_keys) {
  const std::set<std::string_view> names = names_in(sent);
  std::vector<JsonMember> revealed;
  std::vector<JsonMember> hidden;
  for (JsonMember& member : std::move(secret).release()) {
    const bool is_open = names.contains(member.name) && !secret_keys.contains(member.name);
    (is_open ? revealed : hidden).push_back(std::move(member));
  }
  const bool any = !revealed.empty();
  open.update(JsonObject(std::move(revealed)));
  secret = JsonObject(std::move(hidden));
  return any;
}

bool Secrecy::is_secret(std::string_view key, const Json& stored) const {
  return secret.contains(key) || (!open.contains(key) && is_sealed(stored));
}

bool Secrecy::must_be_sealed(std::string_view key, const Json& value) const {
  return is_secret(key, value) || (!is_complete && !open.contains(key) && may_be_secret(value));
}

Secrecy secrecy_of(std::span<const SettingField> fields) {
  Secrecy secrecy;
  for (const SettingField& field : fields) {
    (field.is_secret() ? secrecy.secret : secrecy.open).insert(field.id);
  }
  return secrecy;
}

JsonObject defaults_of(std::span<const SettingField> fields) {
  JsonObject defaults;
  for (const SettingField& field : fields) {
    defaults.set_present({{field.id, field.default_value}});
  }
  return defaults;
}

// Builds each object from all its members at once. A client decides how many there are, and `set` searches all of them
// each time.
Values unsealed(JsonObject stored, const Secrecy& secrecy, Sealer& sealer) {
  std::vector<JsonMember> open;
  std::vector<JsonMember> secret;
  for (JsonMember& member : std::move(stored).release()) {
    std::vector<JsonMember>& kind = secrecy.is_secret(member.name, member.value) ? secret : open;
    if (auto plain = sealer.open(std::move(member.value))) {
      kind.push_back({std::move(member.name), *std::move(plain)});
    }
  }
  return {JsonObject(std::move(open)), JsonObject(std::move(secret))};
}

JsonObject sealed(const JsonObject& sent, const Secrecy& secrecy, Sealer& sealer) {
  return object_of(sent, [&](const std::string& key, const Json& value) {
    // A value that merely looks sealed is sealed too, otherwise it would be lost when it is opened.
    return secrecy.must_be_sealed(key, value) || is_sealed(value) ? sealer.seal(value) : value;
  });
}

JsonObject resealed(const JsonObject& stored, const Secrecy& secrecy, Sealer& sealer) {
  return object_of(stored, [&](const std::string& key, const Json& value) {
    if (secrecy.is_secret(key, value) == is_sealed(value)) {
      return value;
    }
    return is_sealed(value) ? plain_if_possible(value, sealer) : sealed_if_possible(value, sealer);
  });
}

JsonObject changed_values(JsonObject sent, const JsonObject& shown) {
  std::map<std::string_view, const Json*> shown_values;  // a JsonObject is searched linearly
  for (const auto& [name, value] : shown) {
    shown_values.emplace(name, &value);
  }
  std::vector<JsonMember> members = std::move(sent).release();
  std::erase_if(members, [&](const JsonMember& member) {
    const auto found = shown_values.find(member.name);
    return found != shown_values.end() && equal_by_value(*found->second, member.value);
  });
  return JsonObject(std::move(members));
}

JsonObject replace_values(const JsonObject& stored, const JsonObject& sent, Secrecy secrecy, Sealer& sealer) {
  std::set<std::string_view> harmless;  // a number may replace a text that was only sealed because it might be secret
  for (const auto& [key, value] : sent) {
    if (!may_be_secret(value)) {
      harmless.insert(key);
    }
  }
  std::vector<JsonMember> kept_secrets;
  for (const auto& [key, value] : resealed(stored, secrecy, sealer)) {
    if (secrecy.is_secret(key, value)) {
      kept_secrets.push_back({key, value});
      if (!harmless.contains(key)) {
        secrecy.secret.insert(key);
      }
    }
  }
  JsonObject members(std::move(kept_secrets));
  members.update(sealed(sent, secrecy, sealer));
  return members;
}

}  // namespace qv_core::settings
