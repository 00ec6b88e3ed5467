#include "qv_sdk/transfer/ledger.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <functional>

#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/support/ordered_map.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/transport.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr Logger LOG("qv_sdk.transfer.ledger");

constexpr const char* WHOLE = "transfers.json";
constexpr const char* CHANGES = "transfers.changes";

// The kinds of lines, in both files.
constexpr const char* OWED = "owed";
constexpr const char* TRACES = "traces";
constexpr const char* WITHOUT_GAPS = "whole";
constexpr const char* SETTLED = "settled";
constexpr const char* FORGOTTEN = "forgotten";

/// A line that begins so lists all traces, so nothing before it has to be read to know them. Older versions take it for
/// one that adds traces. The line break can't be part of a text, since JSON escapes it there.
constexpr const char* ALL = "all";
constexpr std::string_view LISTING = "\n{\"all\":true,";

/// How many bytes of changes may have to be read to know all traces, unless these need far more themselves.
constexpr std::uint64_t READ_QUICKLY = 1 << 20;

/// A zero also ends a line: a power cut may leave zeros in place of the last lines, right behind one that stayed.
constexpr std::string_view LINE_ENDS("\n\0", 2);

// Where the JSON of a `Wanted` has the headers for its request.
constexpr std::string_view ITEM = "item";
constexpr std::string_view TRANSPORT = "transport";

std::string written(const std::string& key, const Trace& trace) {
  JsonObject form{
      {"key", key}, {"planned", trace.planned}, {"part", trace.part}, {"name", trace.name}, {"url", trace.url}};
  form.set_present({{"validator", trace.validator},
                    {"tag", trace.tag},
                    {"modified", trace.modified},
                    {"size", trace.size},
                    {"written", trace.written ? Json(trace.written->time_since_epoch().count()) : Json()},
                    {"partial", trace.written ? Json() : Json(true)},  // for older versions
                    {"replaces", trace.replaces ? Json(true) : Json()},
                    {"holds_name", trace.holds_name ? Json(true) : Json()}});
  return text::write_json(form, text::COMPACT);
}

std::optional<FileTime> time_in(const Json& nanoseconds) {
  const auto count = to_integer(nanoseconds);
  return count ? std::optional(FileTime(std::chrono::nanoseconds(*count))) : std::nullopt;
}

Trace trace_from(const JsonObject& form) {
  return {.planned = text::to_text(form["planned"]),
          .part = text::to_text(form["part"]),
          .name = text::to_text(form["name"]),
          .url = text::to_text(form["url"]),
          .validator = text::optional_text(form["validator"]),
          .tag = text::optional_text(form["tag"]),
          .modified = text::optional_text(form["modified"]),
          .size = to_integer(form["size"]),
          .written = time_in(form["written"]),
          .replaces = is_true(form["replaces"]),
          .holds_name = is_true(form["holds_name"])};
}

/// Returns `std::nullopt` for a line that a kill, a power cut or a full disk has left incomplete.
std::optional<JsonObject> change_in(std::string_view line) {
  try {
    return text::or_empty<JsonObject>(text::read_json(line));
  } catch (const text::JsonError& error) {
    LOG.debug("a change of the ledger is left out: {}", error.what());
    return std::nullopt;
  }
}

/// What the lines of the ledger's files come to. A file that is owed stays JSON text.
struct Contents {
  OrderedMap<std::string> owed;
  Traces traces;

  void apply_lines(std::string_view lines) {
    while (!lines.empty()) {
      const std::string_view line = text::consume_until(lines, LINE_ENDS);
      if (auto change = line.empty() ? std::nullopt : change_in(line)) {
        apply(*std::move(change));
      }
    }
  }

 private:
  void apply(JsonObject change) {
    for (const Json& file : text::or_empty<JsonArray>(change.move_out(OWED))) {
      owed.set(text::to_text(file[ITEM]["key"]), text::write_json(file, text::COMPACT));
    }
    if (is_true(change[ALL])) {
      traces = {};
    }
    for (const JsonObject& trace : objects_in(change.move_out(TRACES))) {
      traces.set(text::to_text(trace["key"]), trace_from(trace));
    }
    for (const auto& [key, written] : text::or_empty<JsonObject>(change.move_out(WITHOUT_GAPS))) {
      traces.set_whole(key, time_in(written).value_or(FileTime()));
    }
    for (const std::string& key : texts_in(change[SETTLED])) {
      owed.erase(key);
    }
    for (const std::string& key : texts_in(change[FORGOTTEN])) {
      traces.erase(key);
    }
  }
};

std::string all_lines(const File& file) { return file.read(0, file.status().size); }

/// Returns the lines from the last one that lists all traces, or all lines if none does.
std::string latest_lines(const File& file) {
  const std::uint64_t size = file.status().size;
  for (std::uint64_t most = 2 * READ_QUICKLY;; most *= 4) {
    const std::uint64_t start = size - std::min(size, most);
    std::string end = file.read(start, size - start);
    for (std::size_t before = end.size(); before > 0;) {
      const std::size_t listing = end.rfind(LISTING, before - 1);
      if (listing == std::string::npos) {
        break;
      }
      std::string_view lines = std::string_view(end).substr(listing + 1);
      if (change_in(text::consume_until(lines, LINE_ENDS))) {
        return end.substr(listing);
      }
      before = listing;
    }
    if (start == 0) {
      return end;
    }
  }
}

/// Returns what `read` makes of a file of the ledger, or `std::nullopt` if there is none. A file that can't be read
/// passes for empty.
std::optional<std::string> lines_of(const fs::path& path, std::string (*read)(const File&)) {
  try {
    return read(File(path, File::Use::READ));
  } catch (const fs::filesystem_error& error) {
    if (error.code() == std::errc::no_such_file_or_directory || error.code() == std::errc::not_a_directory) {
      return std::nullopt;
    }
    LOG.warning("what an earlier run has left can't be read: {}", error.what());
    return "";
  }
}

/// Returns `{"name":[...]}`, joined from the texts of the values: there may be a gigabyte of them.
template <class Text = std::identity>
std::string change(std::string_view name, const auto& values, Text text = {}) {
  std::string line = fmt::format("{{\"{}\":[", name);
  for (const auto& value : values) {
    line.append(std::invoke(text, value)).append(",");
  }
  if (line.ends_with(',')) {
    line.pop_back();
  }
  return line.append("]}");
}

std::string listing_of(const Traces& traces) {
  const auto trace = [](const auto& entry) { return written(entry.first, entry.second); };
  return std::string(LISTING).append(change(TRACES, traces, trace), 1);
}

/// The line break goes before the line, so that an earlier one that was cut short doesn't spoil this one.
void append_line(File& changes, std::string_view change) { changes.write(std::string("\n").append(change)); }

File open_changes(const fs::path& path) {
  platform::create_private_file(path);
  File changes(path, File::Use::APPEND);
  platform::flush_name(path);
  return changes;
}

std::string forgetting(std::span<const std::string> keys) {
  return text::write_json(JsonObject{{FORGOTTEN, text::array_of(keys)}}, text::COMPACT);
}

}  // namespace

Version Trace::version() const {
  return {.modified = modified, .tag = validator && validator->starts_with('"') ? validator : tag, .size = size};
}

const Trace* Traces::find(std::string_view key) const {
  const auto found = by_key_.find(key);
  return found == by_key_.end() ? nullptr : &found->second;
}

void Traces::set(const std::string& key, Trace trace) {
  erase(key);
  if (const auto other = keys_.find(trace.part); other != keys_.end()) {
    erase(std::string(other->second));
  }
  keys_.emplace(trace.part, key);
  by_key_.emplace(key, std::move(trace));
}

void Traces::set_whole(std::string_view key, FileTime written) {
  if (const auto found = by_key_.find(key); found != by_key_.end()) {
    found->second.written = written;
  }
}

void Traces::erase(std::string_view key) {
  if (const auto found = by_key_.find(key); found != by_key_.end()) {
    keys_.erase(found->second.part);
    by_key_.erase(found);
  }
}

Ledger::Ledger(const fs::path& state_dir, bool resumes, fs::path key_file)
    : path_(state_dir / WHOLE), changes_path_(state_dir / CHANGES), sealer_(std::move(key_file)) {
  Contents contents;
  for (const fs::path& path : {path_, changes_path_}) {
    contents.apply_lines(lines_of(path, all_lines).value_or(""));
  }
  traces_ = std::move(contents.traces);
  if (resumes) {
    for (auto& [key, form] : std::move(contents.owed).release()) {
      inherited_.push_back({key, std::move(form)});
    }
  }
  for (const OwedFile& file : inherited_) {
    owed_.insert(file.key);
  }
  save();
}

/// Writes a line for each kind, like a change, so that both files are read in the same way. The caller has flushed the
/// changes: if a power cut undoes their removal, all of them are applied once more, and nothing that was forgotten in
/// the last ones comes back.
void Ledger::save() {
  changes_.reset();
  if (owed_.empty() && traces_.empty()) {
    platform::create_private_file(path_);
    fs::resize_file(path_, 0);
  } else {
    replace_file(path_, change(OWED, inherited_, &OwedFile::form).append(listing_of(traces_)));
  }
  fs::remove(changes_path_);
}

/// Headers that another account or machine has sealed can't be opened, and are left out.
Ledger::InheritedFile Ledger::read(const OwedFile& owed) {
  InheritedFile inherited{.file = Wanted::from_text(owed.form)};
  if (inherited.file.item.contains(TRANSPORT)) {
    Json transport = sealer_.open(inherited.file.item.move_out(TRANSPORT)).value_or(Json());
    inherited.needs_login =
        transport.is_null() || std::ranges::any_of(headers_of(transport), is_login, &text::JsonMember::name);
    inherited.file.item.set(TRANSPORT, std::move(transport));
  }
  return inherited;
}

/// Returns the text of a file with sealed headers.
std::string Ledger::sealed_form(Wanted file) {
  try {
    file.item.set(TRANSPORT, sealer_.seal(file.item[TRANSPORT]));
  } catch (const SealingFailed& error) {
    LOG.warning("a resumed run will do without the headers of {}: {}", text::quote(file.key()), error.what());
    file.item.set(TRANSPORT, Json());
  }
  return file.to_text();
}

void Ledger::add_owed(const Wanted& file, const std::string& form) {
  const std::string sealed = is_true(file.item[TRANSPORT]) ? sealed_form(file) : form;
  append(change(OWED, std::array{std::string_view(sealed)}), [&] { owed_.insert(file.key()); });
}

std::optional<Trace> Ledger::trace_of(std::string_view key) const {
  const std::lock_guard lock(mutex_);
  const Trace* const trace = traces_.find(key);
  return trace == nullptr ? std::nullopt : std::optional(*trace);
}

bool Ledger::has_part(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  return traces_.has_part(name);
}

Traces Ledger::traces() const {
  const std::lock_guard lock(mutex_);
  return traces_;
}

Ledger::Change Ledger::set_trace(const std::string& key, Trace trace) {
  return append(change(TRACES, std::array{written(key, trace)}), [&] { traces_.set(key, std::move(trace)); });
}

Ledger::Change Ledger::set_whole(const std::map<std::string, FileTime>& written) {
  const JsonObject times =
      text::object_of(written, [](const auto&, FileTime time) { return Json(time.time_since_epoch().count()); });
  return append(text::write_json(JsonObject{{WITHOUT_GAPS, times}}, text::COMPACT), [&] {
    for (const auto& [key, time] : written) {
      traces_.set_whole(key, time);
    }
  });
}

void Ledger::flush(Change change) {
  const std::lock_guard lock(flushing_);
  if (flushed_ >= change) {
    return;
  }
  const auto [changes, latest] = [this] {
    const std::lock_guard writing(writing_);
    return std::pair(changes_, written_);
  }();
  if (changes) {  // otherwise they were saved meanwhile
    changes->flush();
  }
  flushed_ = latest;
}

void Ledger::remove_owed(std::span<const std::string> keys) {
  append(text::write_json(JsonObject{{SETTLED, text::array_of(keys)}}, text::COMPACT), [&] {
    for (const std::string& key : keys) {
      owed_.erase(key);
    }
  });
}

void Ledger::remove_traces(std::span<const std::string> keys) {
  append(forgetting(keys), [&] {
    for (const std::string& key : keys) {
      traces_.erase(key);
    }
  });
}

void Ledger::close() {
  const std::lock_guard lock(writing_);
  try {
    shorten();
  } catch (const fs::filesystem_error& error) {
    LOG.warning("the latest changes of the ledger may not be on the disk: {}", error.what());
  }
}

Ledger::Change Ledger::append(std::string_view change, const std::function<void()>& apply) {
  const std::lock_guard lock(writing_);
  if (!changes_) {
    changes_ = std::make_shared<File>(open_changes(changes_path_));
  }
  append_line(*changes_, change);
  {
    const std::lock_guard changing(mutex_);
    apply();
  }
  unsaved_ += change.size();
  unlisted_ += change.size();
  if ((owed_.empty() ? unsaved_ : unlisted_) > std::max(READ_QUICKLY, 8 * listing_size_)) {
    shorten();
  }
  return ++written_;
}

/// Saves the ledger only if no file is owed: of those that are, it has the keys alone. A failure costs nothing but
/// time, since the longer files hold the same. Throws only if the changes can't be flushed: a caller of `flush` would
/// never learn that.
void Ledger::shorten() {
  unlisted_ = 0;
  if (owed_.empty() && changes_) {
    changes_->flush();
  }
  try {
    if (owed_.empty()) {
      unsaved_ = 0;
      save();
    } else if (changes_) {
      const std::string listing = listing_of(traces_);
      listing_size_ = listing.size();
      changes_->write(listing);
    }
  } catch (const fs::filesystem_error& error) {
    LOG.warning("the ledger stays longer than it has to be: {}", error.what());
  }
}

/// Reads the changes first, because a pump removes them last.
std::optional<Traces> traces_in(const fs::path& state_dir) {
  const auto changes = lines_of(state_dir / CHANGES, latest_lines);
  const bool has_all = changes && changes->starts_with(LISTING);
  const auto whole = has_all ? std::nullopt : lines_of(state_dir / WHOLE, latest_lines);
  if (!changes && !whole) {
    return std::nullopt;
  }
  Contents contents;
  contents.apply_lines(whole.value_or(""));
  contents.apply_lines(changes.value_or(""));
  return std::move(contents.traces);
}

void remove_traces_in(const fs::path& state_dir, std::span<const std::string> keys) {
  try {
    File changes = open_changes(state_dir / CHANGES);
    append_line(changes, forgetting(keys));
    changes.flush();
  } catch (const fs::filesystem_error& error) {
    LOG.warning("what is gone stays on the list of what an earlier run has left: {}", error.what());
  }
}

}  // namespace qv_sdk::transfer
