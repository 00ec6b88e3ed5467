/*
 * Turns ISO 8601 and HTTP date texts into a local reading with an optional offset, and writes
 * instants as such texts. The ISO parser tries fixed formats in turn, while the HTTP parser tries
 * one fixed layout and then splits the text into words. DateFormat finds the digits of a field by
 * the position of its letters. The helpers return an empty optional for bad input and accept empty
 * fields, so a failure travels up without exceptions.
 */
#include "qv_sdk/text/dates.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

using namespace std::chrono;

// Week arithmetic and offsets can lead out of the years 1 to 9999, so their results are checked
// against these limits.
constexpr local_days FIRST_DAY{year(1) / January / 1};
constexpr local_days LAST_DAY{year(9999) / December / 31};

bool is_in_range(local_days day) { return day >= FIRST_DAY && day <= LAST_DAY; }

std::optional<local_days> calendar_date(std::optional<int> y, std::optional<int> m, std::optional<int> d) {
  // The upper limits come before the conversion because chrono's month and day hold only small
  // numbers: a day of 257 could wrap to 1. Zero passes here and is left to ok().
  if (!y || !m || !d || *y < 1 || *y > 9999 || *m > 12 || *d > 31) {
    return std::nullopt;
  }
  // ok() knows the length of each month: 2024-02-29 is a date, 2023-02-29 isn't.
  const year_month_day date = year(*y) / *m / *d;
  return date.ok() ? std::optional(local_days(date)) : std::nullopt;
}

/// Weeks begin on Monday, and belong to the year of their Thursday.
std::optional<local_days> week_date(std::optional<int> y, std::optional<int> week, std::optional<int> day) {
  if (!y || !week || !day || *day < 1 || *day > 7) {
    return std::nullopt;
  }
  // The first Thursday of January is always in week 1. For day 5 of week 53 of 2020 it is 2
  // January; 52 weeks later is 31 December, and one more day gives 1 January 2021.
  const local_days thursday = local_days(year(*y) / January / Thursday[1]) + weeks(*week - 1);
  const local_days date = thursday + days(*day - 4);
  // A week that the year lacks puts the Thursday into another year: week 53 of 2021 would have 6
  // January 2022. The range check refuses the last days of a week that runs past the end of 9999.
  return year_month_day(thursday).year() == year(*y) && is_in_range(date) ? std::optional(date) : std::nullopt;
}

std::optional<microseconds> time_of_day(std::optional<int> h, std::optional<int> m, std::optional<int> s) {
  // Offsets pass through here too, so their size stays below 24 hours.
  if (!h || !m || !s || *h > 23 || *m > 59 || *s > 59) {
    return std::nullopt;
  }
  return hours(*h) + minutes(*m) + seconds(*s);
}

/// A text that is parsed by a format such as "YYYY-MM-DD". `FIELDS` are the letters that stand for digits.
class DateFormat {
 public:
  DateFormat(std::string_view format, std::string_view text) : format_(format), text_(text) {}

  bool matches() const {
    // The lengths must be equal as well, so a text with something missing or left over doesn't
    // match.
    return std::ranges::equal(format_, text_, [](char wanted, char given) {
      return FIELDS.find(wanted) == std::string_view::npos ? given == wanted : is_digit(given);
    });
  }

  bool has(char field) const { return format_.find(field) != std::string_view::npos; }

  // Call this only after matches(), since positions in the format are used in the text. A field
  // runs from its first letter to its last: 'M' in "YYYY-MM-DD" is the two characters from
  // position 5. The default stands in for a field that the format lacks, such as the seconds of
  // "hh:mm".
  std::optional<int> get(char field, int default_value = 0) const {
    const std::size_t first = format_.find(field);
    return has(field) ? small_number(text_.substr(first, format_.rfind(field) + 1 - first)) : default_value;
  }

 private:
  // The capital W is no field, so "Www" wants the letter itself and then two digits.
  static constexpr std::string_view FIELDS = "YMDwhms";

  std::string_view format_;
  std::string_view text_;
};

/// Parses a time of day, or the size of an offset.
std::optional<microseconds> read_iso_time(std::string_view text) {
  const std::string_view whole = before_first(text, ".,");
  // The five lengths differ, so at most one format can match.
  for (const std::string_view name : {"hh:mm:ss", "hhmmss", "hh:mm", "hhmm", "hh"}) {
    const DateFormat format(name, whole);
    if (!format.matches()) {
      continue;
    }
    const auto time = time_of_day(format.get('h'), format.get('m'), format.get('s'));
    if (!time || whole == text) {
      return time;
    }
    std::string fraction(text.substr(whole.size() + 1));
    // Only seconds can have a fraction: "10:30.5" is refused, and so is a point with nothing after
    // it.
    if (!format.has('s') || !is_digits(fraction)) {
      return std::nullopt;
    }
    // Six digits are microseconds: "5" becomes 500000, and a seventh digit is dropped without
    // rounding. This also keeps the number within the nine digits that small_number accepts.
    fraction.resize(6, '0');
    return *time + microseconds(*small_number(fraction));
  }
  return std::nullopt;
}

/// Adds to `day` what follows it in the text: nothing, or a separator and a time with or without a zone.
std::optional<DateTime> with_iso_time(local_days day, std::string_view text) {
  if (text.empty()) {
    return DateTime{day, std::nullopt};
  }
  take_first(text);
  // No time contains these characters, so the first of them begins the zone.
  const std::string_view clock = before_first(text, "Z+-");
  const std::string_view zone = text.substr(clock.size());
  const auto time = read_iso_time(clock);
  if (!time) {
    return std::nullopt;
  }
  if (zone.empty()) {
    return DateTime{day + *time, std::nullopt};
  }
  if (zone == "Z") {
    return DateTime{day + *time, 0us};
  }
  // A "Z" with more text after it is refused here.
  const auto offset = zone.front() == 'Z' ? std::nullopt : read_iso_time(zone.substr(1));
  if (!offset) {
    return std::nullopt;
  }
  return DateTime{day + *time, zone.front() == '-' ? -*offset : *offset};
}

// The order counts: positions become month numbers and back. Words must be in lowercase before
// they are looked up here.
constexpr std::array<std::string_view, 12> MONTHS = {"january",   "february", "march",    "april",
                                                     "may",       "june",     "july",     "august",
                                                     "september", "october",  "november", "december"};
// Monday comes first to agree with iso_encoding(), which counts it as 1.
constexpr std::array<std::string_view, 7> WEEKDAYS = {"monday", "tuesday",  "wednesday", "thursday",
                                                      "friday", "saturday", "sunday"};
constexpr std::array<std::pair<std::string_view, int>, 8> AMERICAN_ZONES = {
    {{"edt", -4}, {"est", -5}, {"cdt", -5}, {"cst", -6}, {"mdt", -6}, {"mst", -7}, {"pdt", -7}, {"pst", -8}}};

/// Returns the position of the name that the word is, counted from 1. The word is a full name or its first three
/// letters.
template <std::size_t N>
std::optional<int> number_of(std::string_view word, const std::array<std::string_view, N>& names) {
  const auto name =
      std::ranges::find_if(names, [word](std::string_view full) { return word == full || word == full.substr(0, 3); });
  return name == names.end() ? std::nullopt : std::optional(static_cast<int>(name - names.begin()) + 1);
}

/// Returns the text in lowercase, with blanks in place of commas and of comments, which are in parentheses.
std::string without_decoration(std::string_view text) {
  std::string result = lower(text);
  std::size_t depth = 0;
  for (char& c : result) {
    // Decided before the depth changes, so that the closing parenthesis is blanked too. Comments
    // may nest, and one that is never closed blanks the rest of the text.
    const bool is_comment = depth > 0 || c == '(';
    if (is_comment) {
      depth = c == '(' ? depth + 1 : c == ')' ? depth - 1 : depth;
    }
    c = is_comment || c == ',' ? ' ' : c;
  }
  return result;
}

/// Years of two digits are 1950 to 2049, and years of three digits count from 1900.
std::optional<int> read_http_year(std::string_view word) {
  const auto number = small_number(word);
  if (!number || word.size() >= 4) {
    return number;
  }
  // "06" gives 2006, "94" gives 1994 and "104" gives 2004.
  return *number + (word.size() <= 2 && *number < 50 ? 2000 : 1900);
}

std::optional<microseconds> read_http_time(std::string_view word) {
  const auto pieces = split(word, ":");
  if (pieces.size() != 2 && pieces.size() != 3) {
    return std::nullopt;
  }
  const auto second = pieces.size() == 3 ? small_number(pieces[2]) : 0;
  return time_of_day(small_number(pieces[0]), small_number(pieces[1]), second == 60 ? 59 : second);  // a leap second
}

/// A name that isn't known says nothing about the offset, so it counts as UTC.
std::optional<microseconds> read_http_zone(std::string_view word) {
  if (std::ranges::all_of(word, is_letter)) {
    const auto* const zone = std::ranges::find(AMERICAN_ZONES, word, &std::pair<std::string_view, int>::first);
    // "gmt" isn't in the table either, and gets its zero here.
    return hours(zone == AMERICAN_ZONES.end() ? 0 : zone->second);
  }
  const DateFormat format(word.starts_with('-') ? "-hhmm" : "+hhmm", word);
  const auto offset = format.matches() ? time_of_day(format.get('h'), format.get('m'), 0) : std::nullopt;
  return offset && word.starts_with('-') ? -*offset : offset;
}

/// Parses "Sun, 06 Nov 1994 08:49:37 GMT" quickly, since servers send two such dates with every file. Returns
/// `std::nullopt` for any other format.
std::optional<DateTime> read_usual_http_date(std::string_view text) {
  // Three characters of weekday, five of ", DD ", three of month, fourteen of " YYYY hh:mm:ss" and
  // four of " GMT". The fixed positions below rely on this length.
  constexpr std::size_t LENGTH = 29;
  if (text.size() != LENGTH || !text.ends_with(" GMT") || !number_of(lower(text.substr(0, 3)), WEEKDAYS)) {
    return std::nullopt;
  }
  const DateFormat day(", DD ", text.substr(3, 5));
  const DateFormat rest(" YYYY hh:mm:ss", text.substr(11, 14));
  if (!day.matches() || !rest.matches()) {
    return std::nullopt;
  }
  const auto date = calendar_date(rest.get('Y'), number_of(lower(text.substr(8, 3)), MONTHS), day.get('D'));
  const auto time = time_of_day(rest.get('h'), rest.get('m'), rest.get('s'));
  // Second 60 fails here, and read_http_date then takes it the slower way, as 59.
  return date && time ? std::optional(DateTime{*date + *time, 0us}) : std::nullopt;
}

}  // namespace

std::optional<Instant> DateTime::in_utc() const {
  // Offsets count east, so they are subtracted: 10:00 at +02:00 is 08:00 in UTC. Midnight on the
  // first day of year 1 at +01:00 falls out of range.
  const auto utc = reading - offset.value_or(0us);
  return is_in_range(floor<days>(utc)) ? std::optional(Instant(utc.time_since_epoch())) : std::nullopt;
}

std::optional<DateTime> read_iso_date(std::string_view text) {
  // Any character may separate the time, so a week date can fit two forms. The one by which the rest can be parsed
  // counts.
  for (const std::string_view name : {"YYYY-MM-DD", "YYYYMMDD", "YYYY-Www-D", "YYYYWwwD", "YYYY-Www", "YYYYWww"}) {
    const DateFormat format(name, text.substr(0, name.size()));
    if (!format.matches()) {
      continue;
    }
    const auto day = format.has('w') ? week_date(format.get('Y'), format.get('w'), format.get('D', 1))
                                     : calendar_date(format.get('Y'), format.get('M'), format.get('D'));
    // "2026-W01-12:30" first fits "YYYY-Www-D" with day 1, but "2:30" is no separator and time.
    // "YYYY-Www" then leaves "-12:30", which is, and the day defaults to Monday.
    if (const auto result = day ? with_iso_time(*day, text.substr(name.size())) : std::nullopt) {
      return result;
    }
  }
  return std::nullopt;
}

std::optional<DateTime> read_http_date(std::string_view text) {
  if (auto usual = read_usual_http_date(text)) {
    return usual;
  }
  const std::string plain = without_decoration(text);
  // These are views into plain, which must stay alive and unchanged while they are used.
  std::vector<std::string_view> parts = words(plain);
  // The weekday is dropped without a check that it fits the date.
  if (!parts.empty() && number_of(parts.front(), WEEKDAYS)) {
    parts.erase(parts.begin());
  }

  // The older forms are brought into the order day, month, year, time, zone.
  if (!parts.empty()) {
    // "06-nov-94" becomes three parts; a word without hyphens goes back as it was.
    const auto date = split(parts.front(), "-");
    parts.insert(parts.erase(parts.begin()), date.begin(), date.end());
  }
  if (parts.size() != 4 && parts.size() != 5) {
    return std::nullopt;
  }
  // "nov 6 08:49:37 1994" becomes "6 nov 1994 08:49:37".
  if (number_of(parts[0], MONTHS)) {
    std::swap(parts[0], parts[1]);
    std::swap(parts[2], parts[3]);
  }

  const auto day = calendar_date(read_http_year(parts[2]), number_of(parts[1], MONTHS), small_number(parts[0]));
  const auto time = read_http_time(parts[3]);
  const bool has_zone = parts.size() == 5;
  const auto offset = has_zone ? read_http_zone(parts[4]) : std::nullopt;
  // A missing zone leaves the offset empty, but one that can't be parsed spoils the whole date.
  if (!day || !time || (has_zone && !offset)) {
    return std::nullopt;
  }
  return DateTime{*day + *time, offset};
}

std::string write_iso_date(Instant instant) {
  // Rounds towards the past, so the time of day is never negative: a microsecond before 1970 is
  // 23:59:59.999999 on 31 December 1969.
  const sys_days day = floor<days>(instant);
  const year_month_day date(day);
  const hh_mm_ss time(instant - day);
  const auto fraction = time.subseconds().count();
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}+00:00", static_cast<int>(date.year()),
                     static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time.hours().count(),
                     time.minutes().count(), time.seconds().count(),
                     fraction == 0 ? "" : fmt::format(".{:06}", fraction));
}

std::string write_http_date(sys_seconds instant) {
  // Takes the English names from the tables, so no locale can change them: "sunday" becomes "Sun".
  const auto shortened = [](std::string_view name) { return upper(name.substr(0, 1)).append(name.substr(1, 2)); };
  const sys_days day = floor<days>(instant);
  const year_month_day date(day);
  const hh_mm_ss time(instant - day);
  return fmt::format("{}, {:02} {} {:04} {:02}:{:02}:{:02} GMT", shortened(WEEKDAYS[weekday(day).iso_encoding() - 1]),
                     static_cast<unsigned>(date.day()), shortened(MONTHS[static_cast<unsigned>(date.month()) - 1]),
                     static_cast<int>(date.year()), time.hours().count(), time.minutes().count(),
                     time.seconds().count());
}

}  // namespace qv_sdk::text
