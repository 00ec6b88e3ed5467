#include "qv_sdk/transfer/responses.hpp"

#include <algorithm>

#include "qv_sdk/categories.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/dates.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::transfer {
namespace {

using http::value_of;

/// Returns a header's value, or `std::nullopt` if there is none that can be put on record.
std::optional<std::string> noted_in(const http::Headers& headers, std::string_view name) {
  const auto value = value_of(headers, name);
  return value && text::is_utf8(*value) ? std::optional(std::string(*value)) : std::nullopt;
}

/// How old a Last-Modified must be as a validator: a younger file may change again within the same second.
constexpr std::chrono::seconds SETTLED(60);

/// Last-Modified counts in seconds, so a file may change within the one that it names.
constexpr std::chrono::seconds SAME_MOMENT(2);

std::optional<text::Instant> date_in(const http::Headers& headers, std::string_view name) {
  const auto date = text::read_http_date(value_of(headers, name).value_or(""));
  return date ? date->in_utc() : std::nullopt;
}

/// "bytes 5-9/10", or "bytes 5-9/*" when the server doesn't know the size.
std::optional<ByteRange> read_byte_range(std::string_view value) {
  if (!text::consume_prefix(value, "bytes ")) {
    return std::nullopt;
  }
  const auto first = text::whole_number(text::trim(text::consume_until(value, "-")));
  const auto last = text::whole_number(text::consume_until(value, "/"));
  const auto total = text::whole_number(text::trim(value));
  const bool is_sound = first && last && *first >= 0 && *first <= *last && (total ? *last < *total : value == "*");
  return is_sound ? std::optional(ByteRange{*first, *last + 1, total}) : std::nullopt;
}

}  // namespace

std::optional<std::string> strong_validator(const http::Headers& headers) {
  if (auto tag = noted_in(headers, "etag"); tag && tag->starts_with('"')) {
    return tag;
  }
  const auto modified = date_in(headers, "last-modified");
  const auto sent = date_in(headers, "date");
  const bool is_over = modified && sent && *sent - *modified >= SETTLED;
  return is_over ? noted_in(headers, "last-modified") : std::nullopt;
}

std::optional<std::string> weak_tag(const http::Headers& headers) {
  auto tag = noted_in(headers, "etag");
  return tag && !tag->starts_with('"') ? std::move(tag) : std::nullopt;
}

std::optional<ByteRange> byte_range_in(const http::Headers& headers) {
  const auto value = value_of(headers, "content-range");
  return value ? read_byte_range(*value) : std::nullopt;
}

/// A response must repeat the ETag that the request has named, but needn't repeat a date.
bool is_continued(const Trace& beginning, const http::Headers& headers, const ByteRange& range) {
  const auto tag = value_of(headers, "etag");
  const auto modified = value_of(headers, "last-modified");
  const std::string& validator = beginning.validator.value();
  const bool is_by_tag = validator.starts_with('"');
  const bool has_other_tag = tag && beginning.tag && *tag != *beginning.tag;
  const bool has_other_size = range.total && beginning.size && *range.total != *beginning.size;
  const bool is_valid = is_by_tag ? tag == validator : modified.value_or(validator) == validator;
  return is_valid && !has_other_tag && !has_other_size;
}

Version version_in(const http::Headers& headers, std::optional<std::int64_t> size) {
  const auto modified = date_in(headers, "last-modified");
  const auto sent = date_in(headers, "date");
  const bool may_change_again = modified && sent && *sent - *modified < SAME_MOMENT;
  return {.modified = may_change_again ? "" : noted_in(headers, "last-modified"),
          .tag = noted_in(headers, "etag"),
          .size = size};
}

bool is_about(const Version& version, const http::Headers& headers, std::optional<std::int64_t> size) {
  const auto modified = noted_in(headers, "last-modified");
  const auto tag = noted_in(headers, "etag");
  const bool has_same_date =
      modified == version.modified || std::ranges::find(version.other_dates, modified) != version.other_dates.end();
  const bool is_same = modified || version.modified ? has_same_date : tag == version.tag;
  const bool has_same_size = !size || !version.size || size == version.size;
  return is_same && has_same_size && (modified || tag || size);
}

bool is_called_html(const http::Headers& headers) {
  const std::string_view type = text::before_first(value_of(headers, "content-type").value_or(""), ";,");
  const std::string kind = text::lower(text::trim(type));
  return kind == "text/html" || kind == "application/xhtml+xml";
}

bool cannot_be_html(std::string_view name) {
  switch (category_of_name(name)) {
    case FileCategory::PICTURE:
      return extension_of(name) != "svg";
    case FileCategory::VIDEO:
    case FileCategory::AUDIO:
    case FileCategory::ARCHIVE:
    case FileCategory::PDF:
      return true;
    default:
      break;
  }
  constexpr auto OTHERS =
      std::to_array<std::string_view>({"apk", "deb", "docx", "epub", "exe", "mobi", "msi", "odp", "ods", "odt", "otf",
                                       "pptx", "ttf", "woff", "woff2", "xlsx"});
  return std::ranges::binary_search(OTHERS, extension_of(name));
}

bool is_named_as_page(std::string_view name) {
  const std::string extension = extension_of(name);
  return extension == "html" || extension == "htm" || extension == "xhtml";
}

std::optional<char> first_visible(std::string_view text) {
  constexpr std::string_view BLANKS = " \t\r\n\f\xEF\xBB\xBF";  // with the byte order mark
  const std::size_t first = text.find_first_not_of(BLANKS);
  return first == std::string_view::npos ? std::nullopt : std::optional(text[first]);
}

bool begins_as_page(std::string_view bytes) { return first_visible(bytes).value_or('<') == '<'; }

bool seems_unchanged(const http::Headers& headers, std::optional<std::int64_t> length,
                     const platform::File::Status& ours) {
  const auto modified = date_in(headers, "last-modified");
  const auto written = std::chrono::floor<text::Instant::duration>(ours.modified);  // nanoseconds would end in 2262
  return (modified || length) && (!modified || *modified <= written) && (!length || std::cmp_equal(*length, ours.size));
}

}  // namespace qv_sdk::transfer
