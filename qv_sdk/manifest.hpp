#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/error.hpp"
#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/protocol.hpp"

/// A plug-in's manifest: all that the core knows of it without running its code. A manifest loads whole or not at all.
/// Only unknown keys are ignored, so that a plug-in for a newer SDK stays readable.
namespace qv_sdk {

inline constexpr std::string_view MANIFEST_NAME = "plugin.json";
inline constexpr std::string_view PLUGIN_ID_PATTERN = "^[a-z0-9]+(-[a-z0-9]+)*$";
/// To be matched without regard to case.
inline constexpr std::string_view PACKAGE_NAME_PATTERN = "^([A-Z0-9]|[A-Z0-9][A-Z0-9._-]*[A-Z0-9])$";

/// Whether the whole text matches PLUGIN_ID_PATTERN.
bool is_plugin_id(std::string_view id);

/// Limits on the requests to some hosts. They replace the person's limit for a single host, but can't exceed the one
/// for all hosts together.
struct HostDeclaration {
  std::string mask;
  std::int64_t connections = DEFAULT_HOST_CONNECTIONS;
  double min_interval = 0;       ///< seconds between two requests
  bool has_connections = false;  ///< otherwise, the person's limit for a single host holds

  bool operator==(const HostDeclaration&) const = default;
};

enum class PredicateKind { EXECUTABLE, PATH, PYTHON_MODULE, SETTING };
constexpr auto texts_of(PredicateKind) {
  return std::to_array<std::string_view>({"executable", "path", "python_module", "setting"});
}

/// For each kind of requirement, the manifest's key for its subject.
inline constexpr auto PREDICATE_SUBJECT = std::to_array<std::pair<PredicateKind, std::string_view>>({
    {PredicateKind::EXECUTABLE, "name"},
    {PredicateKind::PATH, "path"},
    {PredicateKind::PYTHON_MODULE, "module"},
    {PredicateKind::SETTING, "id"},
});

/// Something that must be there for a run. The core checks it without knowing what it is for.
struct Predicate {
  PredicateKind kind{};
  std::string subject;
  std::optional<std::string> label{};

  bool operator==(const Predicate&) const = default;
};

struct JournalCategory {
  std::string id;
  std::optional<std::string> label{};

  bool operator==(const JournalCategory&) const = default;
};

enum class EngineChannel { STABLE, NIGHTLY };
constexpr auto texts_of(EngineChannel) { return std::to_array<std::string_view>({"stable", "nightly"}); }

/// A Python package that the core keeps up to date for the plug-in.
struct EngineUpdate {
  std::string package;  ///< as written in the manifest: compare by `packaging::canonical_package`
  EngineChannel channel{};

  bool operator==(const EngineUpdate&) const = default;
};

struct Manifest {
  std::string id;  ///< also the name of its folder
  std::string version;
  std::int64_t protocol = 0;  ///< any version: a plug-in that doesn't fit is still listed, so that a person learns why
  std::string entry;          ///< the worker's script, inside `directory`
  std::filesystem::path directory;
  std::optional<std::string> name{};  ///< an i18n key, as is `description`
  std::optional<std::string> description{};
  std::vector<std::string> addresses{};  ///< masks of the addresses that it may handle; at least one
  std::vector<HostDeclaration> hosts{};  ///< the first whose mask matches a host applies to it
  std::vector<Predicate> requirements{};
  std::vector<SettingSection> settings_schema{};
  std::vector<SettingSection> global_settings{};
  std::vector<JournalCategory> journal_categories{};
  bool per_address_settings = false;
  bool offers_searches = false;
  bool offers_tools = false;
  std::vector<EngineUpdate> engine_updates{};
  i18n::Tables i18n{};

  std::vector<SettingField> settings_fields() const { return fields_of(settings_schema); }
  std::vector<SettingField> global_fields() const { return fields_of(global_settings); }
  std::filesystem::path entry_path() const;

  /// Returns the text of an i18n key, from the plug-in's tables or the SDK's. Returns `std::nullopt` if both lack it.
  std::optional<std::string_view> string(std::string_view key, std::string_view locale = i18n::ENGLISH) const;

  /// Returns the plug-in's name in words, or its id if there are none: never an empty text, and never a key.
  std::string_view display_name(std::string_view locale = i18n::ENGLISH) const;
  std::optional<std::string_view> display_description(std::string_view locale = i18n::ENGLISH) const;

  bool operator==(const Manifest&) const = default;
};

/// Reads the manifest in a plug-in's folder. Throws ManifestError, as do the two functions below.
Manifest load_manifest(const std::filesystem::path& directory);

/// Like `load_manifest`, for a manifest that has been read from its file already.
Manifest parse_manifest(text::Json raw, const std::filesystem::path& directory);

void check_protocol(const Manifest& manifest, std::int64_t expected = PROTOCOL_VERSION);

}  // namespace qv_sdk
