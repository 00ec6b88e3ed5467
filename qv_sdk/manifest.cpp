/*
 * Turns a plug-in's JSON manifest into a checked Manifest, or throws ManifestError at the first
 * fault found. Loading reads the file; parsing then walks the members in a fixed order and hands
 * them to small helpers, which see a missing member as null. The helpers share a Location, whose
 * prefix starts their messages with the manifest's path. The two settings baskets and the i18n
 * tables are moved out of the JSON, so they can't be read from it again. Comparing the protocol
 * with the core's is a separate call on the finished manifest.
 */
#include "qv_sdk/manifest.hpp"

#include <cmath>
#include <set>

#include "qv_sdk/manifest/reading.hpp"
#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using namespace reading;
using text::quote;

/// Returns the folder's own name, which for "plugins/example/" is "example" too.
std::string name_of(fs::path folder) {
  // has_relative_path() ends the loop at a root such as "/", whose parent is itself.
  // "plugins/example/." has the filename ".", so one step leaves "plugins/example".
  while (folder.has_relative_path() && (folder.filename().empty() || folder.filename() == ".")) {
    folder = folder.parent_path();
  }
  return folder.filename().string();
}

std::string required_member(const Json& raw, std::string_view key, const Location& file) {
  return required_text(raw[key], file, "{} is required and must be a non-empty string", key);
}

/// Throws for an empty text, rather than read it as absent: there was a key, and it got lost.
std::optional<std::string> optional_key(const Json& raw, std::string_view key, const Location& file) {
  if (raw[key].is_null()) {
    return std::nullopt;
  }
  return required_text(raw[key], file, "{} must be a non-empty string when it is present", key);
}

std::string plugin_id(const Json& raw, const fs::path& directory, const Location& file) {
  std::string id = required_member(raw, "id", file);
  if (!is_plugin_id(id)) {
    file.refuse("id must be lowercase words joined by '-', got {}", quote(id));
  }
  // The id has lost the white space at its ends by now, and the comparison is exact: id "example"
  // in a folder "example-1" is refused.
  if (const std::string folder = name_of(directory); id != folder) {
    file.refuse("id {} does not match its directory {}", quote(id), quote(folder));
  }
  return id;
}

std::vector<std::string> addresses(const Json& value, const Location& file) {
  constexpr std::string_view NO_LIST = "addresses must be a list of non-empty strings";
  // Null passes this check and is refused by the next one, whose message tells the author about
  // '*'. A bare text stops here instead.
  if (!value.is_null() && !value.is<JsonArray>()) {
    file.refuse(NO_LIST);
  }
  if (!is_non_empty_list(value)) {
    file.refuse("addresses must list at least one mask ('*' for a general-purpose plugin)");
  }
  std::vector<std::string> masks;
  for (const Json& mask : value.as<JsonArray>()) {
    masks.push_back(required_text(mask, file, NO_LIST));
  }
  return masks;
}

std::int64_t protocol(const Json& value, const Location& file) {
  if (!value.is<std::int64_t>()) {
    file.refuse("protocol is required and must be an integer");
  }
  return value.as<std::int64_t>();
}

std::string relative_file(const Json& raw, std::string_view key, const Location& file) {
  // required_member throws ManifestError, which passes through this handler, so a missing key
  // keeps its own message. `refuse` doesn't return, so nothing need follow it.
  try {
    return std::string(ensure_relative(required_member(raw, key, file), key));
  } catch (const RelativePathError& error) {
    file.refuse("{}", error.what());
  }
}

HostDeclaration host(const Json& entry, const Location& file) {
  std::string mask = required_text(entry["mask"], file, "hosts entry needs a non-empty mask");
  const Location location = file.at("hosts[{}]", entry["mask"].as<std::string>());
  // An explicit null isn't replaced by the default, so it fails the integer check below.
  const Json connections = member_or(entry, "connections", DEFAULT_HOST_CONNECTIONS);
  if (!connections.is<std::int64_t>() || connections.as<std::int64_t>() < 1) {
    location.refuse(".connections must be an integer >= 1");
  }
  const auto min_interval = member_or(entry, "min_interval", 0).number();
  // NaN needs the test for finiteness, since NaN < 0 is false and would let it through.
  if (!min_interval || !std::isfinite(*min_interval) || *min_interval < 0) {
    location.refuse(".min_interval must be a non-negative number");
  }
  // A null was refused above, so a non-null member means that the author wrote the key.
  // has_connections tells that apart from the default.
  return {std::move(mask), connections.as<std::int64_t>(), *min_interval, !entry["connections"].is_null()};
}

Predicate predicate(const Json& entry, const Location& file) {
  const auto kind = required_enumerator<PredicateKind>(entry["kind"], file.at("predicate kind must be"));
  // The kind serves as an index, so PREDICATE_SUBJECT must keep the order of the enumerators:
  // "python_module" is 2, which gives the key "module".
  const std::string_view key = PREDICATE_SUBJECT.at(static_cast<std::size_t>(kind)).second;
  return {kind, required_text(entry[key], file, "predicate {} needs a non-empty {}", text::text_of(kind), quote(key)),
          text_or_none(entry["label"])};
}

JournalCategory category(const Json& entry, const Location& file) {
  return {required_text(entry["id"], file, "journal category needs a non-empty id"), text_or_none(entry["label"])};
}

EngineUpdate engine_update(const Json& entry, const Location& file, std::set<std::string>& seen) {
  const std::string package = text_or_none(entry["package"]).value_or("");
  if (!packaging::is_package_name(package)) {
    file.refuse("engine_updates entry needs a package name, got {}", repr(entry["package"]));
  }
  const auto channel =
      required_enumerator<EngineChannel>(entry["channel"], file.at("engine_updates[{}].channel must be", package));
  // Two spellings with the same canonical form count as one package, though the name is stored as
  // written. `seen` belongs to the caller and must last for the whole list.
  if (!seen.insert(packaging::canonical_package(package)).second) {
    file.refuse("engine_updates names {} twice", package);
  }
  return {package, channel};
}

i18n::Tables tables(Json value, const Location& file) {
  try {
    return i18n::read_tables(std::move(value));
  } catch (const std::invalid_argument& error) {
    file.refuse("i18n {}", error.what());
  }
}

/// Moves a member out of the manifest. For the members that make up most of it, to avoid a copy.
Json take_member(Json& raw, std::string_view key) {
  // Relies on parse_manifest having refused anything but an object. The key stays in `raw` with a
  // moved-from value, so a member must be taken once and not read afterwards.
  Json* const member = raw.get_if<JsonObject>()->find(key);
  return member == nullptr ? Json() : std::move(*member);
}

Json read_document(const fs::path& path) {
  const Location file(path.string());
  try {
    // A default of NaN would reach the list of all plug-ins, which no browser could read then.
    return text::read_json(platform::read_file(path), {.finite_numbers = true});
  } catch (const fs::filesystem_error& error) {
    if (error.code() == std::errc::no_such_file_or_directory) {
      file.refuse("no manifest");
    }
    file.refuse("unreadable — {}", error.code().message());
  } catch (const text::JsonError& error) {
    const bool is_text = error.fault() != text::JsonError::Fault::ENCODING;
    file.refuse("{} — {}", is_text ? "not valid JSON" : "unreadable", error.what());
  }
}

}  // namespace

bool is_plugin_id(std::string_view id) {
  const auto belongs = [](char c) { return text::is_digit(c) || (c >= 'a' && c <= 'z'); };
  // An empty word fails, which rules out "a--b", "-a" and "a-". The range from 'a' to 'z' leaves
  // out upper case and letters beyond ASCII.
  return std::ranges::all_of(
      text::split(id, "-"), [&](std::string_view word) { return !word.empty() && std::ranges::all_of(word, belongs); });
}

// Joining an absolute path would discard `directory`, so `entry` must be relative. relative_file
// sees to that during parsing.
fs::path Manifest::entry_path() const { return directory / text::to_path(entry); }

std::optional<std::string_view> Manifest::string(std::string_view key, std::string_view locale) const {
  return resolve(i18n, key, locale);
}

// A key without words, or with empty ones, falls back to the id. The view may point into this
// manifest, which must outlive it.
std::string_view Manifest::display_name(std::string_view locale) const {
  const auto words = name && !name->empty() ? string(*name, locale) : std::nullopt;
  return words && !words->empty() ? *words : id;
}

// Unlike display_name, it has no fallback: a key with no words gives std::nullopt, and empty words
// are returned as they are.
std::optional<std::string_view> Manifest::display_description(std::string_view locale) const {
  return description && !description->empty() ? string(*description, locale) : std::nullopt;
}

Manifest load_manifest(const fs::path& directory) {
  return parse_manifest(read_document(directory / MANIFEST_NAME), directory);
}

// The order decides which of several faults an author is told about.
Manifest parse_manifest(Json raw, const fs::path& directory) {
  const std::string where = (directory / MANIFEST_NAME).string();
  const Location file(where);
  // Must precede the rest: the members are looked up in an object, and take_member dereferences
  // one.
  if (!raw.is<JsonObject>()) {
    file.refuse("manifest must be an object");
  }
  const auto list = [&](std::string_view key, auto read) { return entries(raw[key], key, file, read); };
  const auto basket = [&](Basket which) {
    return parse_sections(take_member(raw, text::text_of(which)), where, which);
  };
  // Declared outside the lambda below, so that a package is remembered from one entry to the next.
  std::set<std::string> packages;

  Manifest manifest;
  manifest.directory = directory;
  manifest.id = plugin_id(raw, directory, file);
  manifest.addresses = addresses(raw["addresses"], file);
  manifest.version = required_member(raw, "version", file);
  manifest.protocol = protocol(raw["protocol"], file);
  manifest.entry = relative_file(raw, "entry", file);
  manifest.name = optional_key(raw, "name", file);
  manifest.description = optional_key(raw, "description", file);
  manifest.hosts = list("hosts", host);
  manifest.requirements = list("requires", predicate);
  manifest.settings_schema = basket(Basket::PROJECT);
  manifest.global_settings = basket(Basket::GLOBAL);
  manifest.journal_categories = list("journal_categories", category);
  manifest.per_address_settings = flag(raw["per_address_settings"], "per_address_settings", file);
  manifest.offers_searches = flag(raw["offers_searches"], "offers_searches", file);
  manifest.offers_tools = flag(raw["offers_tools"], "offers_tools", file);
  manifest.engine_updates = list("engine_updates", [&](const Json& entry, const Location& location) {
    return engine_update(entry, location, packages);
  });
  manifest.i18n = tables(take_member(raw, "i18n"), file);
  return manifest;
}

// load_manifest and parse_manifest don't call this, so a manifest with another protocol still
// loads. The versions must be equal: neither an older nor a newer one passes.
void check_protocol(const Manifest& manifest, std::int64_t expected) {
  if (manifest.protocol != expected) {
    Location(manifest.id).refuse("plugin speaks protocol {}, this core speaks {}", manifest.protocol, expected);
  }
}

}  // namespace qv_sdk
