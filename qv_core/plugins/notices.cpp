#include "qv_core/plugins/notices.hpp"

#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <set>
#include <stdexcept>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/engine.hpp"
#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/support/archive.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.plugins.notices");

constexpr std::string_view DIST_INFO = ".dist-info";
constexpr const char* METADATA = "METADATA";

/// The ".dist-info" folder of one package, on the disk or in an archive.
struct DistInfo {
  std::string name;                ///< the folder's
  std::vector<std::string> files;  ///< their paths in the folder, sorted
  std::function<std::string(const std::string& file)> read;

  std::string text_of(const std::string& file) const { return text::replace_invalid(read(file)); }
};

/// Removes the first line from the block, with the lines that continue it, and returns them.
std::string_view take_field(std::string_view& block) {
  std::size_t end = block.find('\n');
  while (end != std::string_view::npos &&
         (block.substr(end + 1).starts_with(' ') || block.substr(end + 1).starts_with('\t'))) {
    end = block.find('\n', end + 1);
  }
  const std::string_view field = block.substr(0, end);
  block.remove_prefix(std::min(block.size(), field.size() + 1));
  return field;
}

bool is_field_name(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return c > ' ' && c < '\x7f'; });
}

/// Returns the values of all fields of one name, ignoring case, from the header of a text, such as a mail or METADATA:
///
///     Name: chardet
///     License: a value goes on
///       in lines that begin with a blank
///
/// The values are trimmed. The header ends at the first line that belongs to no field, such as an empty one. Any text
/// is accepted: one that has no header has no values.
std::vector<std::string_view> field_values(std::string_view block [[clang::lifetimebound]], std::string_view name) {
  const std::string lower_name = text::lower(name);
  std::vector<std::string_view> values;
  while (!block.empty()) {
    const std::string_view field = take_field(block);
    const std::size_t colon = field.find(':');
    if (colon == std::string_view::npos || !is_field_name(field.substr(0, colon))) {
      break;
    }
    if (text::lower(field.substr(0, colon)) == lower_name) {
      values.push_back(text::trim(field.substr(colon + 1)));
    }
  }
  return values;
}

std::string_view first_value(std::string_view metadata, std::string_view field) {
  const auto values = field_values(metadata, field);
  return values.empty() ? "" : values.front();
}

/// The old field for the licence may hold anything: a piece of a path, or the whole licence.
bool is_licence_name(std::string_view licence) {
  constexpr std::size_t MAX_LENGTH = 60;
  return !licence.empty() && licence.find_first_of("\n/\\") == std::string_view::npos && !licence.ends_with(':') &&
         text::length(licence) <= MAX_LENGTH;
}

/// Looks at the most reliable field first.
std::string_view declared_licence(std::string_view metadata) {
  if (const std::string_view expression = first_value(metadata, "License-Expression"); !expression.empty()) {
    return expression;
  }
  if (const std::string_view licence = first_value(metadata, "License"); is_licence_name(licence)) {
    return licence;
  }
  for (const std::string_view classifier : field_values(metadata, "Classifier")) {
    if (classifier.starts_with("License ::")) {
      return text::trim(text::after_last(classifier, ":"));
    }
  }
  return "";
}

bool is_in_licence_folder(std::string_view file) { return file.starts_with("licenses/"); }

/// Older packages have their licence there.
bool is_licence_beside_metadata(std::string_view file) {
  return !text::contains(file, "/") &&
         std::ranges::any_of(std::array{"LICENSE", "LICENCE", "COPYING", "NOTICE"},
                             [name = text::upper(file)](const char* start) { return name.starts_with(start); });
}

std::string licence_texts(const DistInfo& info) {
  const bool has_folder = std::ranges::any_of(info.files, is_in_licence_folder);
  std::vector<std::string> texts;
  for (const std::string& file : info.files) {
    if (has_folder ? is_in_licence_folder(file) : is_licence_beside_metadata(file)) {
      texts.emplace_back(text::trim(info.text_of(file)));
    }
  }
  std::erase(texts, "");
  return fmt::format("{}", fmt::join(texts, "\n\n"));
}

Notice notice_of(const DistInfo& info) {
  const std::string metadata = std::ranges::count(info.files, METADATA) > 0 ? info.text_of(METADATA) : "";
  const std::string folder = text::replace_invalid(info.name);
  std::string_view version = std::string_view(folder).substr(0, folder.size() - DIST_INFO.size());
  const std::string_view name = text::consume_until(version, "-");
  const auto value_or = [&](std::string_view field, std::string_view default_value) {
    const std::string_view value = first_value(metadata, field);
    return std::string(value.empty() ? default_value : value);
  };
  return {.name = value_or("Name", name),
          .version = value_or("Version", version),
          .licence = std::string(declared_licence(metadata)),
          .text = licence_texts(info)};
}

DistInfo read_dist_info(const fs::path& folder) {
  DistInfo info{.name = folder.filename().string(), .files = {}, .read = [folder](const std::string& file) {
                  return qv_sdk::read_file(folder / file);
                }};
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    if (std::error_code unknown; entry.is_regular_file(unknown)) {
      info.files.push_back(entry.path().lexically_relative(folder).generic_string());
    }
  }
  std::ranges::sort(info.files);
  return info;
}

std::vector<Notice> notices_in_folder(const fs::path& folder) {
  std::vector<Notice> notices;
  for (const fs::path& entry : entries_of(folder)) {
    if (std::error_code unknown; !entry.string().ends_with(DIST_INFO) || !fs::is_directory(entry, unknown)) {
      continue;
    }
    try {
      notices.push_back(notice_of(read_dist_info(entry)));
    } catch (const std::exception&) {
      LOG.because(std::current_exception()).warning("could not read the licence of {}", entry.string());
    }
  }
  return notices;
}

std::vector<Notice> notices_in_archive(const fs::path& path) {
  if (!fs::is_regular_file(path)) {
    throw std::runtime_error("there is no such file");
  }
  const qv_sdk::Archive archive(path);
  std::map<std::string_view, std::vector<std::string>> folders;
  for (std::string_view file : archive.names()) {
    const std::string_view folder = text::consume_until(file, "/");
    if (folder.ends_with(DIST_INFO) && !file.empty() && !file.ends_with('/')) {
      folders[folder].emplace_back(file);
    }
  }
  std::vector<Notice> notices;
  notices.reserve(folders.size());
  for (auto& [name, files] : folders) {
    notices.push_back(notice_of({std::string(name), std::move(files), [&](const std::string& file) {
                                   return archive.read(fmt::format("{}/{}", name, file));
                                 }}));
  }
  return notices;
}

/// Returns the notices of the packages in one entry of a worker's module search path, a folder or an archive.
std::vector<Notice> notices_in(const fs::path& entry) {
  try {
    return fs::is_directory(entry) ? notices_in_folder(entry) : notices_in_archive(entry);
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).warning("could not read the packages in {}", entry.string());
    return {};
  }
}

}  // namespace

std::vector<Notice> notices_for(const fs::path& libs, const std::vector<fs::path>& overlays) {
  std::vector<Notice> notices;
  std::set<std::string> newer_packages;
  for (const fs::path& overlay : overlays) {
    for (Notice& newer : notices_in(overlay)) {
      newer_packages.insert(qv_sdk::packaging::canonical_package(newer.name));
      notices.push_back(std::move(newer));
    }
  }
  for (const fs::path& entry : qv_sdk::mounted_entries(libs)) {
    std::ranges::copy_if(notices_in(entry), std::back_inserter(notices), [&](const Notice& shipped) {
      return !newer_packages.contains(qv_sdk::packaging::canonical_package(shipped.name));
    });
  }
  std::ranges::sort(notices, {},
                    [](const Notice& notice) { return std::pair(text::lower(notice.name), notice.version); });
  return notices;
}

}  // namespace qv_core::plugins
