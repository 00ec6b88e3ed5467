/*
 * Reads a version into a sort key, and writes it back in normal form. The constructor passes one
 * lowercase view through `read_release`, `read_stages` and `read_local`, in this order; they
 * remove what they recognise, and a remainder makes the version invalid. Comparisons use only the
 * key, whose release has lost its trailing zeros, while `release_length_` keeps the written length
 * for `text` and `begins_with`.
 */
#include "qv_sdk/packaging/version.hpp"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <utility>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::packaging {
namespace {

using text::Natural;

constexpr std::string_view SEPARATORS = ".-_";

std::string_view take_digits(std::string_view& rest) { return text::consume_any(rest, "0123456789"); }

void take_separator(std::string_view& rest) {
  // Looks at the first character only; `substr` also allows an empty text.
  rest.remove_prefix(rest.substr(0, 1).find_first_of(SEPARATORS) == 0 ? 1 : 0);
}

/// Removes a part such as ".post2" or "rev-2", with one of these names, from the front of the text. Returns its number,
/// 0 for a part without one, or `std::nullopt` if there is no such part.
std::optional<Natural> take_part(std::string_view& rest, std::initializer_list<std::string_view> names) {
  // A copy, so that `rest` keeps its separator if no name follows: the "-" of "1.0-2" must still
  // be there for `take_bare_post`.
  std::string_view part = rest;
  take_separator(part);
  if (std::ranges::none_of(names, [&](std::string_view name) { return text::consume_prefix(part, name); })) {
    return std::nullopt;
  }
  // This may take the point of "1.0a.post1", which does no harm, since the separator before "post"
  // is optional.
  take_separator(part);
  rest = part;
  return Natural(take_digits(rest));
}

/// Removes a post-release without a name: "1.0-2" is the second post-release of 1.0.
std::optional<Natural> take_bare_post(std::string_view& rest) {
  // The digit is required so that "-dev1" is left for the later parts.
  if (rest.size() < 2 || rest[0] != '-' || !text::is_digit(rest[1])) {
    return std::nullopt;
  }
  rest.remove_prefix(1);
  return Natural(take_digits(rest));
}

}  // namespace

Version::Version(std::string_view text) {
  const std::string lowered = text::lower(text::trim(text));
  std::string_view rest = lowered;
  text::consume_prefix(rest, "v");
  // Without a digit at the front, as in "rc1", `release_length_` stays 0, which is refused below.
  read_release(rest);
  read_stages(rest);
  read_local(rest);
  // Some letters of other scripts become ASCII letters in lowercase.
  if (release_length_ == 0 || !rest.empty() || !std::ranges::all_of(text::trim(text), text::is_ascii)) {
    throw InvalidVersion(text::quote(text) + " is no version");
  }
}

void Version::read_release(std::string_view& rest) {
  // The first number is the epoch if "!" follows it: "1!2.0" has the epoch 1 and the release 2.0.
  // With nothing after the "!", the release stays empty.
  std::string_view number = take_digits(rest);
  if (!number.empty() && text::consume_prefix(rest, "!")) {
    key_.epoch = Natural(number);
    number = take_digits(rest);
  }
  while (!number.empty()) {
    key_.release.emplace_back(number);
    // A point belongs to the release only if a digit follows, so "1.0.post1" leaves ".post1" to
    // `read_stages`.
    const bool goes_on = rest.size() > 1 && rest[0] == '.' && text::is_digit(rest[1]);
    rest.remove_prefix(goes_on ? 1 : 0);
    number = goes_on ? take_digits(rest) : "";
  }
  // Must be taken before the zeros go: "1.0.0" has the length 3, but the key keeps only 1 and so
  // equals that of "1".
  release_length_ = key_.release.size();
  while (!key_.release.empty() && key_.release.back() == Natural()) {
    key_.release.pop_back();
  }
}

void Version::read_stages(std::string_view& rest) {
  // The first name that fits wins, so a longer name must stand before its own beginning: with "a"
  // before "alpha", "lpha" would be left over.
  constexpr std::pair<Stage, std::string_view> NAMES[] = {
      {Stage::ALPHA, "alpha"},  {Stage::ALPHA, "a"},     {Stage::BETA, "beta"},         {Stage::BETA, "b"},
      {Stage::CANDIDATE, "rc"}, {Stage::CANDIDATE, "c"}, {Stage::CANDIDATE, "preview"}, {Stage::CANDIDATE, "pre"},
  };
  for (const auto& [stage, name] : NAMES) {
    if (const auto number = take_part(rest, {name})) {
      key_.stage = stage;
      key_.stage_number = *number;
      break;
    }
  }
  key_.post = take_bare_post(rest);
  if (!key_.post) {
    key_.post = take_part(rest, {"post", "rev", "r"});
  }
  if (const auto development = take_part(rest, {"dev"})) {
    key_.is_finished = false;
    key_.development = *development;
    // 1.0.dev1 must come before 1.0a1. 1.0a1.dev1 keeps its stage, as `is_finished` already puts
    // it before 1.0a1, and 1.0.post1.dev2 stays FINAL to come after 1.0.
    if (key_.stage == Stage::FINAL && !key_.post) {
      key_.stage = Stage::DEVELOPMENT;
    }
  }
}

void Version::read_local(std::string_view& rest) {
  std::string_view local = rest;
  if (!text::consume_prefix(local, "+")) {
    return;
  }
  for (const std::string_view part : text::split(local, SEPARATORS)) {
    if (part.empty() || !std::ranges::all_of(part, [](char c) { return text::is_digit(c) || text::is_letter(c); })) {
      // `rest` still holds the "+" here, so the constructor throws, and the parts stored so far
      // are lost with the object.
      return;
    }
    // `is_number` is compared first, so 1.0+abc comes before 1.0+5. The member that isn't used
    // gets a neutral value, since it is compared too.
    const bool is_number = text::is_digits(part);
    key_.local.push_back({is_number, Natural(is_number ? part : ""), std::string(is_number ? "" : part)});
  }
  rest = "";
}

Natural Version::release_part(std::size_t index) const {
  // Gives back the zeros that `read_release` has dropped, and lets a short release be compared
  // with a longer one.
  return index < key_.release.size() ? key_.release[index] : Natural();
}

std::string Version::text() const {
  // Indexed by Stage, so the order must match. DEVELOPMENT is empty because ".dev" is written
  // below, from `is_finished`.
  constexpr std::array STAGES = {"", "a", "b", "rc", ""};

  std::string text = key_.epoch == Natural() ? "" : key_.epoch.text() + "!";
  for (std::size_t index = 0; index < release_length_; ++index) {
    text += (index == 0 ? "" : ".") + release_part(index).text();
  }
  if (const std::string_view stage = STAGES[static_cast<std::size_t>(key_.stage)]; !stage.empty()) {
    text += stage;
    text += key_.stage_number.text();
  }
  text += key_.post ? ".post" + key_.post->text() : "";
  text += key_.is_finished ? "" : ".dev" + key_.development.text();
  for (const LocalPart& part : key_.local) {
    text += &part == &key_.local.front() ? '+' : '.';
    text += part.is_number ? part.number.text() : part.word;
  }
  return text;
}

bool Version::is_prerelease() const { return key_.stage != Stage::FINAL || !key_.is_finished; }

Version Version::without_local() const {
  Version version = *this;
  version.key_.local.clear();
  return version;
}

Version Version::base() const {
  // The copy keeps `release_length_`, so the base of 1.0rc1 is written "1.0", not "1".
  Version version = *this;
  version.key_ = SortKey();
  version.key_.epoch = key_.epoch;
  version.key_.release = key_.release;
  return version;
}

bool Version::begins_with(const Version& release) const {
  bool is_same = key_.epoch == release.key_.epoch;
  // Goes by the other's written length: 1.2.3 begins with 1.2 but not with 1.2.0, although those
  // two are equal.
  for (std::size_t index = 0; is_same && index < release.release_length_; ++index) {
    is_same = release_part(index) == release.release_part(index);
  }
  return is_same;
}

}  // namespace qv_sdk::packaging
