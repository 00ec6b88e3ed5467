#pragma once

#include <array>
#include <span>
#include <string_view>

#include "qv_sdk/text/enumeration.hpp"

/// The one taxonomy of files that the system stores, sorts, filters and draws icons by.
namespace qv_sdk {

enum class FileCategory { PICTURE, VIDEO, AUDIO, ARCHIVE, PDF, SPREADSHEET, DOCUMENT, CODE, OTHER };

constexpr auto texts_of(FileCategory) {
  return std::to_array<std::string_view>(
      {"picture", "video", "audio", "archive", "pdf", "spreadsheet", "document", "code", "other"});
}

struct CategoryExtensions {
  FileCategory category;
  std::span<const std::string_view> extensions;  ///< in lower case, without the dot
};

/// All categories but `OTHER`, which has every extension that isn't listed.
extern const std::array<CategoryExtensions, 8> CATEGORIES;

/// A name for one or more categories. It is never stored.
struct ReadingGroup {
  std::string_view name;
  std::span<const FileCategory> categories;
};

extern const std::array<ReadingGroup, 5> GROUPS;

/// Returns the category of a file by the last extension in its name or relative path, in which "?" and "#" have no
/// special meaning.
FileCategory category_of_name(std::string_view name);

/// Returns the category that an address suggests, without its query and fragment.
FileCategory category_of_address(std::string_view url);

/// Returns the category of a media type by the part before its "/", or `OTHER` if that doesn't tell. For filtering
/// only: many servers declare one type for every file, so a stored category comes from the name.
FileCategory category_of_type(std::string_view kind);

/// Whether the group contains the category. Returns false for an unknown group.
bool group_holds(std::string_view group, FileCategory category);

}  // namespace qv_sdk
