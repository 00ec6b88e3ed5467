#include "qv_core/engines/declaration.hpp"

#include <fmt/core.h>

#include <optional>

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/packaging/requirement.hpp"
#include "qv_sdk/packaging/version.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using namespace qv_sdk::packaging;

constexpr qv_sdk::Logger LOG("qv_core.engines.declaration");

/// The line ends of Python's `str.splitlines`.
constexpr std::string_view LINE_ENDS[] = {"\n", "\r", "\v", "\f", "\x1c", "\x1d", "\x1e", "\u0085", "\u2028", "\u2029"};

std::vector<std::string_view> lines_of(std::string_view content) {
  std::vector<std::string_view> lines;
  while (!content.empty()) {
    std::size_t end = content.size();
    std::size_t next = end;
    for (const std::string_view line_end : LINE_ENDS) {
      if (const std::size_t position = content.substr(0, end).find(line_end); position != std::string_view::npos) {
        end = position;
        next = position + line_end.size();
      }
    }
    lines.push_back(content.substr(0, end));
    content.remove_prefix(next);
  }
  return lines;
}

bool is_version(std::string_view written) {
  try {
    const Version version(written);
    return true;
  } catch (const InvalidVersion&) {
    return false;
  }
}

void add_requirement(Pins& found, const Requirement& requirement) {
  const std::string name = canonical_package(requirement.name());
  const auto& clauses = requirement.specifiers().clauses();
  if (!requirement.applies()) {
    found.unpinned[name] = "lists it only under a marker this runtime does not meet";
  } else if (clauses.size() != 1 || clauses[0].operation != "==") {
    found.unpinned[name] = "lists it without ==";
  } else if (!is_version(clauses[0].version)) {
    found.unpinned[name] = fmt::format("pins it to '{}', which is not a version", clauses[0].version);
  } else {
    found.pins[name] = {.version = clauses[0].version, .extras = requirement.extras()};
  }
}

}  // namespace

Pins read_pins(const fs::path& plugin_dir) {
  const fs::path file = plugin_dir / LIBS_FILE;
  const std::string content = qv_sdk::read_file(file);
  if (!text::is_utf8(content)) {
    throw fs::filesystem_error("not UTF-8", file, std::make_error_code(std::errc::illegal_byte_sequence));
  }
  Pins found;
  for (const std::string_view full_line : lines_of(content)) {
    const std::string_view line = text::trim(full_line.substr(0, full_line.find(" #")));
    if (line.empty() || line.starts_with('#') || line.starts_with('-')) {
      continue;
    }
    try {
      add_requirement(found, Requirement(line));
    } catch (const InvalidRequirement&) {
      if (const std::string_view name = leading_word(line); is_package_name(name.substr(0, 1))) {
        found.unpinned[canonical_package(name)] = "lists it in a line that does not read";
      }
    }
  }
  return found;
}

std::vector<Engine> engines_of(const qv_sdk::Manifest& manifest) {
  std::vector<Engine> engines;
  if (manifest.engine_updates.empty()) {
    return engines;
  }
  Pins found;
  try {
    found = read_pins(manifest.directory);
  } catch (const fs::filesystem_error& error) {
    LOG.warning("Plugin {} declares engine_updates but its {} is unreadable ({}); its engines stay as shipped",
                manifest.id, LIBS_FILE, error.what());
    return engines;
  }
  for (const qv_sdk::EngineUpdate& declared : manifest.engine_updates) {
    const std::string package = canonical_package(declared.package);
    if (const auto pin = found.pins.find(package); pin != found.pins.end()) {
      engines.push_back({manifest.id, package, declared.channel, pin->second.version, pin->second.extras});
      continue;
    }
    const auto reason = found.unpinned.find(package);
    LOG.warning("Plugin {} declares engine_updates for {}, but its {} {}; that engine stays as shipped", manifest.id,
                declared.package, LIBS_FILE, reason == found.unpinned.end() ? "does not list it" : reason->second);
  }
  return engines;
}

}  // namespace qv_core::engines
