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
  std::span<const std::string_view> extensions;  ///< in small letters, without the dot
};

/// Every category but `OTHER`, which is the answer for all that isn't listed.
extern const std::array<CategoryExtensions, 8> CATEGORIES;

/// A coarser word for some categories. Groups are for reading and are never stored.
struct ReadingGroup {
  std::string_view name;
  std::span<const FileCategory> categories;
};

extern const std::array<ReadingGroup, 5> GROUPS;

/// By the last extension of a file's name or relative path, in which "?" and "#" are characters like any other.
FileCategory category_of_name(std::string_view name);

/// The category that an address suggests, without its query and fragment.
FileCategory category_of_address(std::string_view url);

/// What the family of a media type says. For filtering only, and `OTHER` means unknown: many servers declare one type
/// for every file, so a stored category comes from the name.
FileCategory category_of_type(std::string_view kind);

/// An unknown group holds nothing.
bool group_holds(std::string_view group, FileCategory category);

}  // namespace qv_sdk
