/*
 * Turns the bytes of a signed envelope into an Index, or throws IndexRefused. The outer JSON
 * document holds two base64 members, the payload and its signature; the payload is parsed as a
 * second JSON document only after a key has verified it. Its entries are then read one by one, and
 * each member is checked before it is stored, because some become names on the disk. One bad entry
 * refuses the whole index, so callers don't see a partial list.
 */
#include "qv_core/catalog/index.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "qv_sdk/manifest.hpp"
#include "qv_sdk/support/base64.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::catalog {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

// The envelope and the index inside it both go through parse_document, so each needs this "format"
// of its own.
constexpr std::int64_t FORMAT = 1;

/// In characters. The content of an envelope that nobody has signed mustn't fill the log.
constexpr std::size_t MAX_REASON_LENGTH = 2000;

// The format string is checked at compile time against the argument types. The finished text is
// cut, not the arguments, so the limit holds for the whole reason.
template <class... Values>
[[noreturn]] void refuse(fmt::format_string<const Values&...> reason, const Values&... values) {
  throw IndexRefused(std::string(text::truncated(fmt::format(reason, values...), MAX_REASON_LENGTH)));
}

/// Moves the object out of `value`. Throws IndexRefused if `value` is no object.
JsonObject take_object(Json&& value, std::string_view where) {
  if (!value.is<JsonObject>()) {
    refuse("{}: an object", where);
  }
  return std::move(*value.get_if<JsonObject>());
}

/// Parses a document. Throws IndexRefused if it isn't a JSON object, or has a "format" that this build can't read.
JsonObject parse_document(std::string_view bytes, std::string_view what) try {
  JsonObject object = take_object(text::read_json(bytes, text::STRICT_JSON), what);
  if (object["format"].number() != FORMAT) {
    refuse("{}: format {}, this build reads {}", what, repr(object["format"]), FORMAT);
  }
  return object;
} catch (const text::JsonError& error) {
  using Fault = text::JsonError::Fault;
  // These two faults occur in text that is otherwise well-formed JSON, so the reason doesn't call
  // it "not JSON".
  const bool is_json = error.fault() == Fault::REPEATED_NAME || error.fault() == Fault::NOT_FINITE;
  refuse("{}: {}{}", what, is_json ? "" : "not JSON: ", error.what());
}

// A member that is absent or no text, and one that doesn't decode, both end as IndexRefused, so
// the caller has one exception to handle.
std::string base64_member(const JsonObject& envelope, std::string_view name) {
  const auto* const encoded = envelope[name].get_if<std::string>();
  if (encoded == nullptr) {
    refuse("{}: base64 text", name);
  }
  try {
    return qv_sdk::from_base64(*encoded);
  } catch (const std::invalid_argument&) {
    refuse("{}: not base64", name);
  }
}

// Accepts only a value that is held as a 64-bit integer and is at least 1: 1 passes, while 0, -3
// and the text "1" are refused.
std::int64_t positive_integer(const Json& value, std::string_view where) {
  const auto* const number = value.get_if<std::int64_t>();
  if (number == nullptr || *number < 1) {
    refuse("{}: a whole number from 1, not {}", where, repr(value));
  }
  return *number;
}

// "17" passes, "0" and "017" don't. Numbers are compared as text, so a leading zero would let one
// entry appear under two spellings. The text isn't empty here, as text_member has refused that
// before.
bool is_entry_number(std::string_view text) { return text::is_digits(text) && text.front() != '0'; }

bool is_level(std::string_view text) { return text == "ours" || text == "community"; }

bool is_version(std::string_view text) { return qv_sdk::match_semver(text).has_value(); }

// Capital letters are refused, because the hash is later compared as text with a computed one and
// is also part of the file's path.
bool is_sha256(const Json& value) {
  const auto* const digits = value.get_if<std::string>();
  return digits != nullptr && digits->size() == 64 &&
         std::ranges::all_of(*digits, [](char c) { return text::is_digit(c) || (c >= 'a' && c <= 'f'); });
}

/// Returns whether a file of this name stays in its entry's folder, on any system.
bool is_plain_name(std::string_view name) {
  using namespace std::string_view_literals;
  // The sv suffix keeps the NUL in the set of forbidden characters; a plain C string would end
  // before it. The colon is there for Windows, where it marks a drive or a stream.
  return !name.empty() && name != "." && name != ".." && name.find_first_of("/\\:\0"sv) == std::string_view::npos &&
         text::is_utf8(name);
}

/// Reads one entry. The text of an IndexRefused names its position in the list.
class EntryReader {
 public:
  // The order of the members matters: where_ is declared before raw_, so it is ready when
  // take_object needs it for its message.
  EntryReader(Json&& raw, std::size_t position)
      : where_(fmt::format("entries[{}]", position)), raw_(take_object(std::move(raw), where_)) {}

  // Can be called only on an rvalue, since it empties the reader. The id is read before the files,
  // which must include "<id>.json". Moving raw_ to door comes last, when all members have been
  // read and files() has taken its own out.
  Entry read() && {
    Entry entry;
    entry.plugin = text_member("plugin", qv_sdk::is_plugin_id, "not a plugin id: ");
    entry.entry = text_member("entry", is_entry_number, "a number as text, not ");
    entry.version = positive_integer(raw_["version"], where_ + ".version");
    entry.level = text_member("level", is_level, "community or ours, not ");
    entry.author = author();
    entry.required = text_member("requires", is_version, "a program version, not ");
    entry.id = text_member("id");
    entry.files = files(entry.id);
    entry.door = std::move(raw_);
    return entry;
  }

 private:
  /// Returns a member. Throws IndexRefused unless it is a text that isn't empty and is valid UTF-8, since it may become
  /// a name on the disk.
  std::string text_member(std::string_view name) const {
    const auto* const value = raw_[name].get_if<std::string>();
    if (value == nullptr || value->empty() || !text::is_utf8(*value)) {
      refuse("{}.{}: text", where_, name);
    }
    return *value;
  }

  // The validator sees only text that is valid UTF-8 and not empty. A refused value is quoted in
  // the reason.
  std::string text_member(std::string_view name, bool (*is_valid)(std::string_view), std::string_view message) const {
    std::string value = text_member(name);
    if (!is_valid(value)) {
      refuse("{}.{}: {}{}", where_, name, message, text::quote(value));
    }
    return value;
  }

  std::optional<std::string> author() const {
    const Json& author = raw_["author"];
    if (!author.is_null() && !author.is<std::string>()) {
      refuse("{}.author: a nickname or null", where_);
    }
    return text::optional_text(author);
  }

  /// Returns the files, and removes them from `raw_`, since the plug-in isn't told of them.
  std::map<std::string, std::string> files(const std::string& id) {
    const std::string where = where_ + ".files";
    const JsonObject listed = take_object(raw_.move_out("files"), where);
    // Moving the value out isn't enough: the name must go too, or door would still have a "files"
    // member.
    raw_.erase("files");
    if (listed.empty()) {
      refuse("{}: an entry without files", where);
    }
    std::map<std::string, std::string> files;
    for (const auto& [name, sha256] : listed) {
      // Checked before the hash, so the message about a bad hash can show the name unquoted.
      if (!is_plain_name(name)) {
        refuse("{}: {} is not a plain file name", where, text::quote(name));
      }
      if (!is_sha256(sha256)) {
        refuse("{}[{}]: a sha256 in hex", where, name);
      }
      files.emplace(name, sha256.as<std::string>());
    }
    // This also limits the id, which was checked only as text. An id of "a/b" would need the file
    // "a/b.json", and the loop above refuses that name for its slash.
    if (!files.contains(id + ".json")) {
      refuse("{}: no {}.json, the recipe itself", where, id);
    }
    // An entry with the id "entry" can't pass: it must list "entry.json", which is this very name.
    if (files.contains(RESERVED)) {
      refuse("{}: {} is the core's own file beside the recipe", where, RESERVED);
    }
    return files;
  }

  std::string where_;
  JsonObject raw_;
};

std::vector<Entry> read_entries(JsonArray list) {
  std::vector<Entry> entries;
  entries.reserve(list.size());
  for (Json& raw : list) {
    // The size before the insertion is the position in the list, so the first entry is reported as
    // entries[0].
    entries.push_back(EntryReader(std::move(raw), entries.size()).read());
  }
  // The set holds views into the entries, so it is filled only once the vector has stopped
  // growing. The pair is what must be unique: two plug-ins may both have an entry "17".
  std::set<std::pair<std::string_view, std::string_view>> seen;
  for (const Entry& entry : entries) {
    if (!seen.emplace(entry.plugin, entry.entry).second) {
      refuse("entry {} of {} is listed twice", entry.entry, entry.plugin);
    }
  }
  return entries;
}

// Runs on a verified payload only. "published" is checked to be text but is not parsed as a time.
// An empty list of entries is valid, and gives an index in which find returns null for every key.
Index read_index(std::string_view payload) {
  JsonObject raw = parse_document(payload, "the index");
  Index index;
  index.number = positive_integer(raw["number"], "number");
  if (!raw["published"].is<std::string>()) {
    refuse("published: the time of publication, as text");
  }
  index.published = raw["published"].as<std::string>();
  if (!raw["entries"].is<JsonArray>()) {
    refuse("entries: a list");
  }
  index.entries = read_entries(text::or_empty<JsonArray>(raw.move_out("entries")));
  return index;
}

}  // namespace

// Searches the list from the start. The pointer leads into entries, so it is valid only as long as
// this Index exists and its list isn't changed.
const Entry* Index::find(std::string_view plugin, std::string_view entry) const {
  const auto found =
      std::ranges::find_if(entries, [&](const Entry& each) { return each.plugin == plugin && each.entry == entry; });
  return found == entries.end() ? nullptr : &*found;
}

Index open_index(std::string_view envelope, const std::vector<RsaPublicKey>& keys) {
  // The download has this limit too, but envelopes also come from files on the disk, so it is
  // checked again before any parsing.
  if (envelope.size() > MAX_ENVELOPE) {
    refuse("{} bytes, over the {} the catalogue may be", envelope.size(), MAX_ENVELOPE);
  }
  const JsonObject envelope_object = parse_document(envelope, "the envelope");
  const std::string payload = base64_member(envelope_object, "payload");
  const std::string signature = base64_member(envelope_object, "signature");
  // The signature covers the decoded payload, not its base64 text. One matching key is enough.
  // With an empty list none_of is true, so without keys every envelope is refused.
  if (std::ranges::none_of(keys, [&](const RsaPublicKey& key) { return verify(key, signature, payload); })) {
    refuse("no key this build trusts signed it");
  }
  return read_index(payload);
}

}  // namespace qv_core::catalog
