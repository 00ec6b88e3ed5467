#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/sealing.hpp"
#include "qv_sdk/transfer/version.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

using platform::FileTime;

/// What lies on the disk of a file that the core may not have on record yet. Names are relative to the destination
/// folder.
struct Trace {
  std::string planned;                     ///< the name that was asked for
  std::string part;                        ///< the name of its partial file
  std::string name;                        ///< the name that it gets once it is whole
  std::string url{};                       ///< where its bytes come from, before any redirect
  std::optional<std::string> validator{};  ///< tells whether the server still has the same bytes
  std::optional<std::string> tag{};        ///< a weak ETag: no validator, but if it changes, so have the bytes
  std::optional<std::string> modified{};   ///< as in `Version`
  std::optional<std::int64_t> size{};      ///< of the whole file, as soon as that is known
  std::optional<FileTime> written{};       ///< once all bytes are there: tells the file from others of its size
  bool replaces = false;                   ///< an older file has `name`, and keeps it until this one is whole
  bool holds_name = false;                 ///< an empty file called `name` is ours: see `platform::Folder::move`

  /// Returns which version the bytes are of.
  Version version() const;

  bool operator==(const Trace&) const = default;
};

/// The traces by the keys of their files. A partial file belongs to one trace alone, so `set` removes any other that
/// names the same one: that partial file was gone when the new one was begun.
class Traces {
 public:
  const Trace* find(std::string_view key) const;
  bool has_part(const std::string& name) const { return keys_.contains(name); }
  void set(const std::string& key, Trace trace);
  void set_whole(std::string_view key, FileTime written);
  void erase(std::string_view key);

  bool empty() const { return by_key_.empty(); }
  auto begin() const { return by_key_.begin(); }
  auto end() const { return by_key_.end(); }

 private:
  std::map<std::string, Trace, std::less<>> by_key_;
  std::unordered_map<std::string, std::string> keys_;  ///< the keys by the names of the partial files
};

/// Remembers which files a plug-in's pumps still owe, and what they have left in the destination folder.
///
/// # Purpose
/// From the ledger, a later run learns which files to fetch first, which partial files to continue, and which whole
/// files the core was never told of. It forgets a file once the core has it on record.
///
/// There are two files in the plug-in's state folder. "transfers.json" holds everything as it once was, and
/// "transfers.changes" a line for each change since: writing a list of 100,000 files anew for each of them would take
/// hours. Only their owner can read them, and the headers of requests are sealed in them. When nothing is left to
/// record, "transfers.json" stays and is empty: it tells code that tidies up that none of the partial files are a
/// pump's.
///
/// The changes of 300,000 files are 200 MB, so both files are written anew whenever that is cheap: at an opening, and
/// while no file is owed. Until then, all traces are listed after each megabyte of changes, and at the end. The core
/// reads no further back than to the last list.
///
/// # Threads and callers
/// Each pump has one `Ledger`, which is thread-safe. Members that change it block on the disk and throw
/// std::filesystem::filesystem_error, so the loop's thread only calls the others. The core has no `Ledger`: it reads
/// the files with `traces_in`, and changes them with `remove_traces_in` while no pump uses them.
///
/// # After a failure or a kill
/// - A change survives the end of the process once its call has returned, and a power cut once it is flushed as well.
/// - A name is recorded and flushed before a pump creates a file of that name, so a pump leaves no file that the ledger
///   doesn't know.
/// - A change that throws isn't made, unless only its disk has failed to flush the changes before it. If that or a kill
///   leaves half a line, the next opening ignores the line.
class Ledger {
 public:
  /// `resumes` says whether the files that an earlier run owed are still owed. Logs a warning if a file of the ledger
  /// can't be read, and takes it for empty.
  Ledger(const std::filesystem::path& state_dir, bool resumes, std::filesystem::path key_file = own_key_file());

  /// `take_inherited` returns the files that an earlier run owed, in the order in which they were submitted, and none
  /// at the second call. Each is a text until `read` parses it, since there may be a million.
  struct OwedFile {
    std::string key;
    std::string form;
  };
  std::vector<OwedFile> take_inherited() { return std::exchange(inherited_, {}); }

  struct InheritedFile {
    Wanted file;
    bool needs_login = false;  ///< its headers hold a login, which may have expired, or can't be had any more
  };
  InheritedFile read(const OwedFile& owed);

  /// Records that the file is still to be fetched. `form` is its text. If it is owed already, this replaces what was
  /// recorded.
  void add_owed(const Wanted& file, const std::string& form);

  std::optional<Trace> trace_of(std::string_view key) const;
  bool has_part(const std::string& name) const;  ///< whether a trace has a partial file of that name
  Traces traces() const;

  /// The number of a change, which is higher than the numbers of all changes before it.
  using Change = std::uint64_t;
  Change set_trace(const std::string& key, Trace trace);

  /// Records that all bytes of these files are in their partial files, and when the last one was written. Their traces
  /// must have their sizes.
  Change set_whole(const std::map<std::string, FileTime>& written);

  /// Blocks until this change and all before it are on the disk. Threads that call it at the same time share one wait.
  void flush(Change change);

  /// Records that these files are no longer owed. Their traces stay, since a later run may continue them.
  void remove_owed(std::span<const std::string> keys);

  /// Removes the traces of these files.
  void remove_traces(std::span<const std::string> keys);

  /// Shortens what the core and the next run have to read. Call it when the pump ends. A failure is only logged.
  void close();

 private:
  std::string sealed_form(Wanted file);

  // The caller holds `writing_`, or is the constructor.
  void save();
  void shorten();

  /// `apply` makes the same change in memory.
  Change append(std::string_view change, const std::function<void()>& apply);

  const std::filesystem::path path_;
  const std::filesystem::path changes_path_;
  Sealer sealer_;
  std::vector<OwedFile> inherited_;

  std::mutex flushing_;  ///< locked before the next one, and never after it
  Change flushed_ = 0;

  std::mutex writing_;  ///< held while the files and what is in memory differ
  std::shared_ptr<platform::File> changes_;
  Change written_ = 0;
  std::uint64_t unsaved_ = 0;       ///< bytes of changes since all was written anew
  std::uint64_t unlisted_ = 0;      ///< and since all traces were listed
  std::uint64_t listing_size_ = 0;  ///< of that list

  mutable std::mutex mutex_;              ///< also needed to change these two; never held while the disk is awaited
  std::unordered_set<std::string> owed_;  ///< keys
  Traces traces_;
};

/// Returns the traces that pumps have left in this state folder, or `std::nullopt` if none has ever used it.
std::optional<Traces> traces_in(const std::filesystem::path& state_dir);

/// Removes the traces of these files. No pump may be using the folder. A failure is only logged, since the next pump
/// will see by itself that nothing is left of them.
void remove_traces_in(const std::filesystem::path& state_dir, std::span<const std::string> keys);

}  // namespace qv_sdk::transfer
