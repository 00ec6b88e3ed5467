/*
 * Checks a manifest's requirements against the disk and the given settings, and words what is
 * missing. `evaluate` and `evaluate_for_project` share one loop, `find_unmet`, in which
 * `is_for_each_project` assigns every predicate to exactly one of the two. `check` then picks the
 * test by the predicate's kind and returns a detail only on failure. `missing_message` joins these
 * details into one sentence.
 */
#include "qv_core/plugins/requirements.hpp"

#include <fmt/ranges.h>

#include <algorithm>
#include <iterator>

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

/// What is missing, or `std::nullopt` if the requirement holds.
using MissingDetail = std::optional<std::string>;

// The caller builds `detail` even when the requirement holds; it is then dropped.
MissingDetail detail_unless(bool holds, std::string detail) {
  return holds ? std::nullopt : MissingDetail(std::move(detail));
}

// A name with a folder in it, such as "bin/tool", is tested as it stands; only a bare "tool" is
// searched for in `program_folders`.
bool is_on_worker_path(std::string_view name) {
  const fs::path program = text::to_path(name);
  if (program.has_parent_path()) {
    return platform::is_program(program);
  }
  return std::ranges::any_of(program_folders(),
                             [&](const fs::path& folder) { return platform::is_program(folder / program); });
}

/// False and zero count as set.
bool is_set(const Json& value) { return is_true(value) || value.is<bool>() || value.number(); }

/// Returns the id of the setting that a requirement is about, if it is about one.
std::optional<std::string_view> setting_of(const qv_sdk::Predicate& predicate) {
  // For the path "{setting:cookies}", the prefix goes first, then the brace, which leaves
  // "cookies". Without the closing brace, the shortened `id` is discarded and the path is taken
  // literally. The result points into `predicate`, which must outlive it.
  std::string_view id = predicate.subject;
  const bool is_reference =
      predicate.kind == PredicateKind::PATH && text::consume_prefix(id, SETTING_REFERENCE) && id.ends_with('}');
  if (is_reference) {
    id.remove_suffix(1);
  }
  return is_reference || predicate.kind == PredicateKind::SETTING ? std::optional(id) : std::nullopt;
}

// Looks at both lists of fields, because `check_path` serves both evaluations.
bool is_secret(std::string_view id, const Manifest& manifest) {
  const auto is_this_field = [&](const qv_sdk::SettingField& field) { return field.id == id && field.is_secret(); };
  return std::ranges::any_of(manifest.global_fields(), is_this_field) ||
         std::ranges::any_of(manifest.settings_fields(), is_this_field);
}

// A setting that is declared in both lists counts as installation-wide, and so does an id in
// neither, or a predicate about no setting. `evaluate` checks all of these.
bool is_for_each_project(const qv_sdk::Predicate& predicate, const Manifest& manifest) {
  const auto id = setting_of(predicate);
  const auto is_this_field = [&](const qv_sdk::SettingField& field) { return field.id == id; };
  return id && std::ranges::any_of(manifest.settings_fields(), is_this_field) &&
         std::ranges::none_of(manifest.global_fields(), is_this_field);
}

bool exists(std::string_view path) {
  try {
    // The NUL test comes first: the system's calls end a path at a NUL, so they would look at a
    // shorter path.
    return !text::has_nul(path) && fs::exists(expand_home(text::to_path(path)));
  } catch (const std::runtime_error&) {
    return false;  // in a locked folder, or in the home of an unknown account: a worker can't open it either
  }
}

MissingDetail check_path(const qv_sdk::Predicate& predicate, const Manifest& manifest, const JsonObject& settings) {
  const std::string& subject = predicate.subject;
  const auto id = setting_of(predicate);
  if (!id) {
    return detail_unless(exists(subject), subject + " does not exist");
  }
  const std::string path = optional_text(settings[*id]).value_or("");
  if (path.empty()) {
    return "setting referenced by " + text::quote(subject) + " is not set";
  }
  // The detail ends up in messages, so a secret's value is replaced by the reference, as in
  // "{setting:cookies} does not exist".
  return detail_unless(exists(path), (is_secret(*id, manifest) ? subject : path) + " does not exist");
}

MissingDetail check(const qv_sdk::Predicate& predicate, const Manifest& manifest, const JsonObject& settings) {
  const std::string& subject = predicate.subject;
  switch (predicate.kind) {
    case PredicateKind::EXECUTABLE:
      return detail_unless(!text::has_nul(subject) && is_on_worker_path(subject), subject + " not found on PATH");
    case PredicateKind::SETTING:
      return detail_unless(is_set(settings[subject]), "setting " + text::quote(subject) + " is not set");
    case PredicateKind::PATH:
      return check_path(predicate, manifest, settings);
    case PredicateKind::PYTHON_MODULE: {
      // "a.b.c" is checked as "a", and the detail names "a" too.
      const std::string_view name = text::before_first(subject, ".");  // the rest is for the package's own code to find
      return detail_unless(is_importable(name, manifest), "python module " + text::quote(name) + " is not importable");
    }
  }
  throw std::logic_error("no such kind of predicate");
}

std::vector<Unmet> find_unmet(const Manifest& manifest, const JsonObject& settings, bool for_each_project) {
  std::vector<Unmet> unmet;
  for (const qv_sdk::Predicate& predicate : manifest.requirements) {
    if (is_for_each_project(predicate, manifest) != for_each_project) {
      continue;
    }
    if (MissingDetail missing = check(predicate, manifest, settings)) {
      unmet.push_back({predicate, *std::move(missing)});
    }
  }
  return unmet;
}

}  // namespace

std::vector<Unmet> evaluate(const Manifest& manifest, const JsonObject& settings) {
  return find_unmet(manifest, settings, /*for_each_project=*/false);
}

std::vector<Unmet> evaluate_for_project(const Manifest& manifest, const JsonObject& settings) {
  return find_unmet(manifest, settings, /*for_each_project=*/true);
}

// Two details read as "ffmpeg not found on PATH; /data does not exist" after the colon. With an
// empty `unmet`, nothing would follow the colon, so this is for use only when something is
// missing.
std::string missing_message(const Manifest& manifest, const std::vector<Unmet>& unmet) {
  std::vector<std::string> details;
  std::ranges::transform(unmet, std::back_inserter(details), &Unmet::detail);
  return fmt::format("plugin {} is missing: {}", manifest.display_name(), fmt::join(details, "; "));
}

}  // namespace qv_core::plugins
