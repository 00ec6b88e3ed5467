/*
 * Checks what a plug-in reports and turns it into JSON objects marked with their kind. Each
 * `check` first applies the rules of its own record, then encodes the result of `to_record` as a
 * trial, so that a fault surfaces where the record is made rather than when it is sent. Dates pass
 * through `utc`, which reads numbers and texts by separate routes that meet in one optional
 * instant and one written form.
 */
#include "qv_sdk/records.hpp"

#include <fmt/core.h>

#include <cmath>
#include <exception>

#include "qv_sdk/messages.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/dates.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

namespace chrono = std::chrono;
using text::DateTime;
using text::Json;
using text::JsonObject;
using text::quote;

JsonObject record_of(RecordKind kind, std::initializer_list<JsonObject::Field> fields) {
  JsonObject record{{"kind", kind}};
  record.set_present(fields);
  return record;
}

/// Returns why `record` can't be sent in a batch of records, or `std::nullopt` if it can.
std::optional<std::string> encoding_error(const Json& record) {
  static const FrameBuilder& batch = *new FrameBuilder(messages::state({}));  // never destroyed: threads outlast `main`
  try {
    batch.encode_element(record);
    return std::nullopt;
  } catch (const std::invalid_argument& error) {
    return error.what();
  }
}

/// Throws RecordError if a record can't be sent, and names the member at fault. `name` is the record's own, if any.
void check_encodable(const Json& record, std::string_view name = "") {
  const auto error = encoding_error(record);
  if (!error) {
    return;
  }
  const std::string subject = text::to_text(record["kind"]) + (name.empty() ? "" : ' ' + quote(name));
  // The whole record has failed, so each member is tried alone to find the one to name. A good
  // record pays for one encoding only.
  for (const text::JsonMember& member : record.as<JsonObject>()) {
    if (encoding_error(JsonObject{{member.name, member.value}})) {
      throw RecordError(fmt::format("{}: {} can't be sent: {}", subject, member.name, *error));
    }
  }
  // Reached when every member passes alone and only the whole fails.
  throw RecordError(fmt::format("{} can't be sent: {}", subject, *error));
}

template <text::Enumeration E>
E look_up(const Json& result, RecordKind kind) {
  // A result that is null or not a text leaves `name` null and ends in the same error as an
  // unknown word.
  const auto* const name = result.get_if<std::string>();
  if (const auto member = name != nullptr ? text::member_of<E>(*name) : std::nullopt) {
    return *member;
  }
  throw RecordError(fmt::format("unknown {} result {}; expected one of {}", text::text_of(kind), repr(result),
                                repr(text::array_of(text::TEXTS<E>))));
}

/// Throws RecordError for an unsafe path, so that one handler also catches what a crawler meets most: a path made of a
/// site's own words.
void check_path(const std::optional<std::string>& path, std::string_view key, std::string_view field) {
  try {
    if (path) {
      ensure_relative(*path, fmt::format("item {}: {}", quote(key), field));
    }
  } catch (const RelativePathError& refusal) {
    std::throw_with_nested(RecordError(refusal.what()));
  }
}

// Adds the item's key to what `utc` reports. UTC isn't assumed here, so a bare time has to go
// through `utc` with `assume_utc` before it is put in the item; that result carries an offset and
// is accepted.
std::string canonical_date(const Json& date, std::string_view key) {
  try {
    return utc(date);
  } catch (const RecordError& refusal) {
    std::throw_with_nested(RecordError(fmt::format("item {}: {}", quote(key), refusal.what())));
  }
}

[[noreturn]] void refuse_date(const Json& value, std::string_view why) {
  throw RecordError(fmt::format("published_at {} {}", repr(value), why));
}

std::optional<text::Instant> instant_since_epoch(double seconds) {
  constexpr double MAX_SECONDS = 1e12;  // and still far from what 64 bits of microseconds hold
  // NaN needs its own test because it compares false with the limit. Both tests must come before
  // the cast below, which is undefined for a value that 64 bits can't hold.
  if (std::isnan(seconds) || std::abs(seconds) > MAX_SECONDS) {
    return std::nullopt;
  }
  // Both parts keep the sign: -1.5 splits into -1 and -0.5, and `utc` later floors the sum to -2,
  // which is 23:59:58 on the last day of 1969.
  double whole = 0;
  const chrono::duration<double> fraction(std::modf(seconds, &whole));  // kept apart, or its last digits would be lost
  const chrono::local_seconds second(chrono::seconds(static_cast<std::int64_t>(whole)));
  return DateTime{second + chrono::round<chrono::microseconds>(fraction), std::nullopt}.in_utc();
}

std::optional<text::Instant> parse_date(const Json& value, bool assume_utc) {
  const std::string_view written = value.is<std::string>() ? text::trim(value.as<std::string>()) : "";
  // Eight digits name a whole day and need no time zone: the text `20231114` passes, while
  // `2023-11-14` is refused without `assume_utc`.
  const bool is_a_day = written.size() == 8 && text::is_digits(written);
  const std::optional<DateTime> date = text::read_iso_date(written);
  if (!date) {
    refuse_date(value, is_a_day ? "looks like YYYYMMDD but is not a date" : "is not a date this can read");
  }
  if (!date->offset && !is_a_day && !assume_utc) {
    refuse_date(value,
                "carries no time zone, so the instant it names is unknown; pass the source's own epoch time, or say "
                "assume_utc=True if it documents bare times as UTC");
  }
  return date->in_utc();
}

}  // namespace

// Tests the key first, since the later messages quote it.
void Item::check() {
  if (text::is_blank(key)) {
    throw RecordError("item key must not be empty — it is the identity dedup runs on");
  }
  if (text::is_blank(url)) {
    throw RecordError(fmt::format("item {}: url is required even when the plugin downloaded it itself", quote(key)));
  }
  check_path(path, key, "path");
  check_path(relative_path, key, "relative_path");
  // Must come before the encoding test, so that the date is tested in the form in which it will be
  // sent.
  if (!published_at.is_null()) {
    published_at = canonical_date(published_at, key);
  }
  check_encodable(to_record(), key);
}

// `outside` turns into null when it is false, so that it is left out like an absent member; a
// plain false would count as a value.
JsonObject Item::to_record() const {
  return record_of(RecordKind::ITEM, {{"key", key},
                                      {"url", url},
                                      {"path", path},
                                      {"relative_path", relative_path},
                                      {"transport", transport},
                                      {"name_hint", name_hint},
                                      {"size_hint", size_hint},
                                      {"mime_hint", mime_hint},
                                      {"parent", parent},
                                      {"position", position},
                                      {"source_ref", source_ref},
                                      {"source_page", source_page},
                                      {"description", description},
                                      {"published_at", published_at},
                                      {"meta", meta},
                                      {"outside", outside ? Json(true) : Json()}});
}

void Group::check() const {
  if (text::is_blank(id)) {
    throw RecordError("group id must not be empty");
  }
  if (parent == id) {
    throw RecordError(fmt::format("group {} cannot be its own parent", quote(id)));
  }
  check_encodable(to_record(), id);
}

JsonObject Group::to_record() const {
  return record_of(RecordKind::GROUP, {{"id", id}, {"name", name}, {"parent", parent}});
}

// Writes `resumable` even when it is false, since only absent values are dropped.
JsonObject Checkpoint::to_record() const { return record_of(RecordKind::CHECKPOINT, {{"resumable", resumable}}); }

void Resolution::check() const {
  if (text::is_blank(key)) {
    throw RecordError("resolution key must not be empty — it names the item being ended");
  }
  // The result is looked up before the reason is considered, so an unknown or absent one is
  // refused either way. Filtered and cancelled items may go without a reason.
  if (look_up<ItemResult>(result, RecordKind::RESOLUTION) == ItemResult::FAILED && !is_true(reason_key)) {
    throw RecordError(fmt::format("resolution for {} is a failure and must name why (reason_key)", quote(key)));
  }
  check_encodable(to_record(), key);
}

JsonObject Resolution::to_record() const {
  return record_of(RecordKind::RESOLUTION,
                   {{"key", key}, {"result", result}, {"reason_key", reason_key}, {"params", params}});
}

void Outcome::check() const {
  if (look_up<Result>(result, RecordKind::OUTCOME) == Result::FAILED && !is_true(error_key)) {
    throw RecordError("a failed outcome must name what went wrong (error_key)");
  }
  // An outcome has no name of its own, so a message about it starts with its kind alone.
  check_encodable(to_record());
}

JsonObject Outcome::to_record() const {
  return record_of(RecordKind::OUTCOME, {{"result", result}, {"error_key", error_key}, {"params", params}});
}

std::string utc(const Json& value, bool assume_utc) {
  // Refused before anything reads it, so that true can't pass for one second after the epoch.
  if (value.is<bool>()) {
    throw RecordError("published_at needs a date, not a boolean");
  }
  const std::optional<double> seconds = value.number();
  // A number is taken as seconds: 20231114 as a number falls in August 1970, and only as a text is
  // it a day in 2023.
  const std::optional<text::Instant> instant = seconds ? instant_since_epoch(*seconds) : parse_date(value, assume_utc);
  if (!instant) {
    refuse_date(value, "names no instant in the years 1 to 9999");
  }
  // Drops the fraction: 1700000000.75 gives "2023-11-14T22:13:20+00:00".
  return text::write_iso_date(chrono::floor<chrono::seconds>(*instant));
}

}  // namespace qv_sdk
