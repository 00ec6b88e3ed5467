#include "qv_core/plugins/requirements.hpp"

#include <algorithm>

#include "qv_core/frozen.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/platform/program.hpp"
#include "qv_core/plugins/importable.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::Manifest;
using qv_sdk::PredicateKind;
using text::Json;
using text::JsonObject;

/// Nothing when the requirement holds.
using Lack = std::optional<std::string>;

Lack lack_unless(bool holds, std::string detail) { return holds ? std::nullopt : Lack(std::move(detail)); }

bool is_on_workers_path(std::string_view name) {
  const fs::path program = text::to_path(name);
  if (program.has_parent_path()) {
    return platform::is_program(program);
  }
  return std::ranges::any_of(program_folders(),
                             [&](const fs::path& folder) { return platform::is_program(folder / program); });
}

/// False and zero are answers too.
bool is_set(const Json& value) { return is_true(value) || value.is<bool>() || value.number(); }

bool is_secret(std::string_view id, const Manifest& manifest) {
  const auto is_it = [&](const qv_sdk::SettingField& field) { return field.id == id && field.is_secret(); };
  return std::ranges::any_of(manifest.global_fields(), is_it) || std::ranges::any_of(manifest.settings_fields(), is_it);
}

bool exists(std::string_view path) {
  try {
    return !text::has_nul(path) && fs::exists(expand_home(text::to_path(path)));
  } catch (const std::runtime_error&) {
    return false;  // behind a locked folder, or in a home that this account hasn't: a worker won't get there either
  }
}

Lack check_path(std::string_view subject, const Manifest& manifest, const JsonObject& settings) {
  std::string_view id = subject;
  if (!text::take(id, SETTING_REFERENCE) || !id.ends_with('}')) {
    return lack_unless(exists(subject), std::string(subject) + " does not exist");
  }
  id.remove_suffix(1);
  const std::string path = optional_text(settings[id]).value_or("");
  if (path.empty()) {
    return "setting referenced by " + text::quote(subject) + " is not set";
  }
  return lack_unless(exists(path), (is_secret(id, manifest) ? std::string(subject) : path) + " does not exist");
}

Lack check(const qv_sdk::Predicate& predicate, const Manifest& manifest, const JsonObject& settings) {
  const std::string& subject = predicate.subject;
  switch (predicate.kind) {
    case PredicateKind::EXECUTABLE:
      return lack_unless(!text::has_nul(subject) && is_on_workers_path(subject), subject + " not found on PATH");
    case PredicateKind::SETTING:
      return lack_unless(is_set(settings[subject]), "setting " + text::quote(subject) + " is not set");
    case PredicateKind::PATH:
      return check_path(subject, manifest, settings);
    case PredicateKind::PYTHON_MODULE: {
      const std::string_view name = text::before_first(subject, ".");  // the rest is for the package's own code to find
      return lack_unless(is_importable(name, manifest), "python module " + text::quote(name) + " is not importable");
    }
  }
  throw std::logic_error("no such kind of predicate");
}

}  // namespace

std::vector<Unmet> evaluate(const Manifest& manifest, const JsonObject& settings) {
  std::vector<Unmet> unmet;
  for (const qv_sdk::Predicate& predicate : manifest.requirements) {
    if (Lack lack = check(predicate, manifest, settings)) {
      unmet.push_back({predicate, *std::move(lack)});
    }
  }
  return unmet;
}

}  // namespace qv_core::plugins
