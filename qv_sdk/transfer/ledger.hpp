#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/sealing.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// What there is on the disk of a file that the core doesn't have for certain. Names are from the destination folder.
struct Trace {
  std::string planned;                     ///< the name that was asked for
  std::string part;                        ///< its partial file
  std::string name;                        ///< what that is called once it is whole
  std::string url{};                       ///< where its bytes come from, before any redirect
  std::optional<std::string> validator{};  ///< tells whether the server still has the same bytes
  std::optional<std::string> tag{};        ///< a weak ETag: no validator, but if it changes, so have the bytes
  std::optional<std::int64_t> size{};      ///< of the whole file, as soon as that is known
  bool is_partial = false;                 ///< bytes are missing, so whatever has its name isn't this file
  bool replaces = false;                   ///< an older file has the name, and keeps it until then
  bool holds_name = false;                 ///< an empty file of that name is ours, since the disk needs one to give it

  bool operator==(const Trace&) const = default;
};

/// The traces by their files' keys. A partial file is one file's alone, so a new trace ends any other that names the
/// same one: that had gone when this one was begun.
class Traces {
 public:
  const Trace* find(std::string_view key) const;
  bool has_part(const std::string& name) const { return keys_.contains(name); }
  void set(const std::string& key, Trace trace);
  void erase(std::string_view key);

  bool empty() const { return by_key_.empty(); }
  auto begin() const { return by_key_.begin(); }
  auto end() const { return by_key_.end(); }

 private:
  std::map<std::string, Trace, std::less<>> by_key_;
  std::unordered_map<std::string, std::string> keys_;  ///< by the names of the partial files
};

/// What a pump still owes, and which files in the destination are its own. It outlasts any end of the process: each
/// call has left its mark when it returns, and a name stands here before anything on the disk bears it. To outlast a
/// power cut as well, a change must be flushed.
///
/// In the plug-in's state folder, "transfers.json" has all of it as of the last opening, and "transfers.changes" a line
/// for each change since: to write a list of 100,000 files anew for each of them would take hours. Both are their
/// owner's alone, and the headers of requests are sealed in them.
///
/// When nothing is left to tell, "transfers.json" stays and is empty: whoever tidies up learns from it that none of the
/// partial files are a pump's.
///
/// Any thread may use it. What changes it may wait for the disk, and fail with std::filesystem::filesystem_error.
class Ledger {
 public:
  /// `resumes` says whether what an earlier run owed is still owed. A ledger that can't be read is a warning and counts
  /// as empty.
  Ledger(const std::filesystem::path& state_dir, bool resumes, std::filesystem::path key_file = own_key_file());

  /// Hands over those debts, in the order in which they were made. `read` makes a file of each: there may be a million.
  struct Debt {
    std::string key;
    std::string form;
  };
  std::vector<Debt> take_inherited() { return std::exchange(inherited_, {}); }
  Wanted read(const Debt& debt);

  void owe(const Wanted& file);

  std::optional<Trace> trace_of(std::string_view key) const;
  bool has_part(const std::string& name) const;  ///< whether some file's partial one is called that
  Traces traces() const;

  /// The number of a change, which is higher than those of all before it.
  using Change = std::uint64_t;
  Change set_trace(const std::string& key, Trace trace);

  /// Waits until a change is on the disk, and all before it. One wait serves all threads that are here meanwhile.
  void flush(Change change);

  /// These files have come to their end. Their traces stay, since a later run may go on from there.
  void settle(std::span<const std::string> keys);

  /// These have no traces any more.
  void forget(std::span<const std::string> keys);

  /// Tidies up if there is nothing left to tell.
  void close();

 private:
  std::string debt_of(const Wanted& file);
  void save();
  Change append(std::string_view change);

  const std::filesystem::path path_;
  const std::filesystem::path changes_path_;
  Sealer sealer_;
  std::vector<Debt> inherited_;

  std::mutex flushing_;  ///< taken before the next one, and never after it
  Change flushed_ = 0;

  std::mutex writing_;
  std::shared_ptr<platform::File> changes_;
  Change written_ = 0;

  mutable std::mutex mutex_;  ///< never held while anybody waits for the disk
  std::size_t owed_ = 0;      ///< files
  Traces traces_;
};

/// What the pumps of earlier runs have left, or nothing if none has ever worked in this state folder. For whoever
/// tidies up while no pump does.
std::optional<Traces> traces_in(const std::filesystem::path& state_dir);

/// Notes there that nothing is left of these files. If it can't, that is a warning: the next pump will see for itself.
void forget_traces_in(const std::filesystem::path& state_dir, std::span<const std::string> keys);

}  // namespace qv_sdk::transfer
