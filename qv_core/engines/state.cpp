/*
 * Turns a plug-in's recorded state into JSON and back, and works out from it which versions are in
 * use, which stay refused, and which copies must go together. The queries and `retire` work on a
 * PluginState in memory; a change lasts only once the caller passes it to `write_state`. Reading
 * is strict about the overall shape and the active copies, but lenient about single refusals.
 */
#include "qv_core/engines/state.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/packaging/version.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

// Drives both `copy_from` and `to_dict`. A field added here is written and also required on
// reading, so state files from before that, if they hold an active copy, would become unreadable.
// The fields listed must all be of type std::string, as the array has one element type.
constexpr std::array COPY_FIELDS = {std::pair{"version", &ActiveCopy::version},
                                    std::pair{"folder", &ActiveCopy::folder},
                                    std::pair{"sha256", &ActiveCopy::sha256},
                                    std::pair{"uploaded_at", &ActiveCopy::uploaded_at},
                                    std::pair{"installed_at", &ActiveCopy::installed_at},
                                    std::pair{"magic", &ActiveCopy::magic}};

ActiveCopy copy_from(const Json& dict) {
  ActiveCopy copy;
  for (const auto& [name, field] : COPY_FIELDS) {
    const auto* const value = dict[name].get_if<std::string>();
    // One missing text makes the whole state unreadable: the exception passes through `state_from`
    // and becomes an UnreadableState.
    if (value == nullptr) {
      throw std::invalid_argument("not an active copy: " + repr(dict));
    }
    copy.*field = *value;
  }
  copy.beside = texts_in(dict["beside"]);
  return copy;
}

JsonObject to_dict(const ActiveCopy& copy) {
  JsonObject dict;
  for (const auto& [name, field] : COPY_FIELDS) {
    dict.set(name, copy.*field);
  }
  if (!copy.beside.empty()) {
    dict.set("beside", array_of(copy.beside));
  }
  return dict;
}

/// Leaves out refusals that can't be read, rather than fail: each only costs one more try of that version.
JsonObject refusals_from(const JsonObject& packages) {
  JsonObject rejected;
  for (const auto& [package, versions] : packages) {
    const auto* const refusals = versions.get_if<JsonObject>();
    if (refusals == nullptr) {
      continue;
    }
    JsonObject kept;
    for (const auto& [version, refusal] : *refusals) {
      if (refusal.is<JsonObject>()) {
        kept.set(version, JsonObject{{"kind", text_or_empty(refusal["kind"])},
                                     {"reason", text_or_empty(refusal["reason"])},
                                     {"at", text_or_empty(refusal["at"])},
                                     {"other", optional_text(refusal["other"])},
                                     {"beside", refusal["beside"]}});
      }
    }
    rejected.set(package, std::move(kept));
  }
  return rejected;
}

PluginState state_from(const Json& dict) {
  const auto* const members = dict.get_if<JsonObject>();
  if (members == nullptr) {
    throw std::invalid_argument("not an object");
  }
  // An absent member counts as an empty object, while one that is present with another type, even
  // null, is an error.
  const auto object = [&](std::string_view name) {
    const Json* const value = members->find(name);
    if (value != nullptr && !value->is<JsonObject>()) {
      throw std::invalid_argument("floor, active and rejected must be objects");
    }
    return value == nullptr ? JsonObject() : value->as<JsonObject>();
  };
  const JsonObject floor = object("floor");
  const JsonObject active = object("active");
  const JsonObject rejected = object("rejected");
  const Json& checked_at = dict["checked_at"];
  if (!checked_at.is_null() && !checked_at.is<std::string>()) {
    throw std::invalid_argument("checked_at must be a string");
  }

  PluginState state{.floor = object_of(floor, [](const auto&, const Json& version) { return to_text(version); }),
                    .active = {},
                    .rejected = refusals_from(rejected),
                    .checked_at = optional_text(checked_at),
                    .plugin_version = text_or_empty(dict["plugin_version"])};
  for (const auto& [package, copy] : active) {
    state.active.set(package, copy_from(copy));
  }
  return state;
}

/// Returns whether one of the packages is newer now than it was then, or wasn't there.
bool has_newer(const JsonObject& current, const Json& earlier) try {
  using qv_sdk::packaging::Version;
  return std::ranges::any_of(current, [&](const auto& entry) {
    const auto& [package, version] = entry;
    return Version(to_text(version)) > Version(text_or_empty(earlier[package]));
  });
} catch (const qv_sdk::packaging::InvalidVersion&) {
  // Reached for a package that `earlier` lacks, since an empty text is no version, and for any
  // other text that doesn't parse. Such doubt counts as newer, which allows another try.
  return true;
}

}  // namespace

std::string version_in_use(const PluginState& state, std::string_view package) {
  const ActiveCopy* const copy = state.active.find(package);
  return copy == nullptr ? text_or_empty(state.floor[package]) : copy->version;
}

JsonObject versions_beside(const PluginState& state, std::string_view package) {
  JsonObject versions;
  // Goes by the floors, so a copy of a package without a floor isn't among the results.
  for (const auto& [other, floor] : state.floor) {
    if (other != package) {
      versions.set(other, version_in_use(state, other));
    }
  }
  return versions;
}

std::vector<std::string> refused_versions(const PluginState& state, std::string_view package) {
  const JsonObject beside = versions_beside(state, package);
  // For "deps", any change of the one named package counts: if it was at 1.2, both 1.3 and 1.1
  // make the refusal outdated. For "import", the same package counts only at 1.3, but so does a
  // newer version of any other. Refusals of other kinds never become outdated here.
  const auto is_outdated = [&](const Json& refusal) {
    const Json& earlier = refusal["beside"];
    if (refusal["kind"] == Json("deps")) {
      const std::string other = text_or_empty(refusal["other"]);
      return earlier[other] != beside[other];
    }
    return refusal["kind"] == Json("import") && has_newer(beside, earlier);
  };
  std::vector<std::string> versions;
  for (const auto& [version, refusal] : or_empty<JsonObject>(state.rejected[package])) {
    if (!is_outdated(refusal)) {
      versions.push_back(version);
    }
  }
  return versions;
}

std::vector<RetiredCopy> retire(PluginState& state, const std::string& package, std::string reason) {
  const ActiveCopy* const copy = state.active.find(package);
  if (copy == nullptr) {
    return {};
  }
  // The version must be copied before the erase, as `copy` points into `state.active`.
  std::vector<RetiredCopy> retired = {{package, copy->version, std::move(reason)}};
  state.active.erase(package);
  // The names are collected first because the recursive calls below erase from the map that this
  // loop walks.
  std::vector<std::string> dependents;
  for (const auto& [name, other] : state.active) {
    if (std::ranges::find(other.beside, package) != other.beside.end()) {
      dependents.push_back(name);
    }
  }
  // Follows the chain: if b was tried out beside a, and c beside b, retiring a returns a, b and c.
  // Two copies can name each other in `beside`; the recursion still ends, since each call erases
  // its package before it goes on, and a package that is already gone yields an empty list.
  for (const std::string& name : dependents) {
    std::ranges::move(retire(state, name, "it was tried out beside " + package), std::back_inserter(retired));
  }
  return retired;
}

PluginState read_state(const fs::path& folder) {
  const fs::path file = folder / STATE_FILE;
  try {
    // Only a file that isn't there gives the default state. Whatever fails in reading, parsing or
    // checking one that is there turns into UnreadableState below.
    return is_taken(file) ? state_from(read_json(qv_sdk::read_file(file))) : PluginState();
  } catch (const std::exception& error) {
    throw UnreadableState(fmt::format("{}: {}", file.string(), error.what()));
  }
}

void write_state(const fs::path& folder, const PluginState& state) {
  const JsonObject active = object_of(state.active, [](const auto&, const ActiveCopy& copy) { return to_dict(copy); });
  JsonObject dict{
      {"floor", state.floor}, {"active", active}, {"rejected", state.rejected}, {"checked_at", state.checked_at}};
  if (!state.rejected.empty()) {
    dict.set("plugin_version", state.plugin_version);
  }
  qv_sdk::platform::create_private_folder(folder);
  qv_sdk::replace_without_flush(folder / STATE_FILE, write_json(dict, INDENTED_ASCII));
}

}  // namespace qv_core::engines
