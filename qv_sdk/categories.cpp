/*
 * Sorts files into categories by extension, and bundles categories into named groups. A lookup
 * cuts its input down to an extension, or to the first part of a media type, and what it can't
 * match is `OTHER`. Addresses lose their query and fragment, then take the same path as names. The
 * tables are constant, so lookups share no state that changes.
 */
#include "qv_sdk/categories.hpp"

#include <algorithm>
#include <string>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk {
namespace {

using enum FileCategory;

constexpr std::string_view PICTURES[] = {"avif", "bmp", "gif", "heic", "heif", "ico",  "jfif",
                                         "jpeg", "jpg", "png", "svg",  "tif",  "tiff", "webp"};
constexpr std::string_view VIDEOS[] = {"3gp", "avi",  "flv", "m2ts", "m4v",  "mkv", "mov",
                                       "mp4", "mpeg", "mpg", "ogv",  "webm", "wmv"};
constexpr std::string_view SOUNDS[] = {"aac", "flac", "m4a", "mp3", "oga", "ogg", "opus", "wav", "weba", "wma"};
constexpr std::string_view ARCHIVES[] = {"7z", "bz2", "gz", "rar", "tar", "tgz", "xz", "zip", "zst"};
constexpr std::string_view PDFS[] = {"pdf"};
constexpr std::string_view SPREADSHEETS[] = {"csv", "ods", "tsv", "xls", "xlsx"};
constexpr std::string_view DOCUMENTS[] = {"djvu", "doc", "docx", "epub", "md", "mobi", "odt", "rtf", "txt"};
constexpr std::string_view SOURCES[] = {"css", "htm", "html", "js",  "json", "mjs",
                                        "py",  "sh",  "ts",   "xml", "yaml", "yml"};

// A `ReadingGroup` holds a span, which owns nothing, so its members need an array that lives as
// long as the program.
template <FileCategory... MEMBERS>
constexpr std::array<FileCategory, sizeof...(MEMBERS)> SET = {MEMBERS...};

}  // namespace

constinit const std::array<CategoryExtensions, 8> CATEGORIES = {{
    {PICTURE, PICTURES},
    {VIDEO, VIDEOS},
    {AUDIO, SOUNDS},
    {ARCHIVE, ARCHIVES},
    {PDF, PDFS},
    {SPREADSHEET, SPREADSHEETS},
    {DOCUMENT, DOCUMENTS},
    {CODE, SOURCES},
}};

constinit const std::array<ReadingGroup, 5> GROUPS = {{
    {"pictures", SET<PICTURE>},
    {"video", SET<VIDEO>},
    {"audio", SET<AUDIO>},
    {"documents", SET<PDF, SPREADSHEET, DOCUMENT>},
    {"archives", SET<ARCHIVE>},
}};

FileCategory category_of_name(std::string_view name) {
  // Folders are cut off first, so that a dot in one of them doesn't count: "v1.2/readme" is
  // `OTHER`.
  const std::string extension = extension_of(text::after_last(name, "/\\"));
  for (const auto& [category, extensions] : CATEGORIES) {
    if (std::ranges::find(extensions, extension) != extensions.end()) {
      return category;
    }
  }
  return OTHER;
}

// "a.pdf?as=b.zip" is looked up as "a.pdf", which gives `PDF`.
FileCategory category_of_address(std::string_view url) { return category_of_name(text::before_first(url, "?#")); }

FileCategory category_of_type(std::string_view kind) {
  // " Image/PNG" becomes "image", while "application/pdf" becomes "application" and so `OTHER`.
  const std::string family = text::lower(text::trim(text::before_first(kind, "/")));
  return family == "image" ? PICTURE : family == "video" ? VIDEO : family == "audio" ? AUDIO : OTHER;
}

bool group_holds(std::string_view group, FileCategory category) {
  const auto* const found = std::ranges::find(GROUPS, group, &ReadingGroup::name);
  // For an unknown group `found` is the end, which has no categories to read, so that test comes
  // first.
  return found != GROUPS.end() && std::ranges::find(found->categories, category) != found->categories.end();
}

}  // namespace qv_sdk
