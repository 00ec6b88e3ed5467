#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/transfer/destination.hpp"

namespace qv_sdk::transfer {

/// The bytes of a file on their way into its place. Every call may wait for the disk, and the failures are
/// std::filesystem::filesystem_error: what was written stays, for another attempt. The first write throws
/// work::TransientError if somebody has taken the name meanwhile; another place may be free.
class PartFile {
 public:
  /// Nothing happens on the disk before the first bytes. `kept` is the size of an earlier partial file that is to be
  /// continued, or 0 if it is to go. `root` must exist: a disk that was unplugged must not be made anew in the folder
  /// it was seen in.
  PartFile(std::shared_ptr<Ledger> ledger, std::string key, const std::filesystem::path& root, const Place& place,
           std::int64_t kept);

  /// Puts a new file on record, all of whose bytes are here. The first write waits until that is on the disk, which is
  /// one wait for all the files that were announced by then.
  void announce();

  void write(std::string_view bytes);

  /// Drops all but the first `size` bytes.
  void cut_to(std::int64_t size);

  /// Waits until all of it is on the disk. A second call does nothing.
  void finish(std::string_view last_bytes = "");

  /// Does that for files that lack no bytes, where it is quicker for many at once. `finish` must follow for each: it
  /// does what is left, and tells of failures. The files must have been begun in this order.
  static void finish_together(std::span<PartFile* const> files);

  /// Gives the file its name. Returns whether that was still free. Throws work::PermanentError when it was to replace
  /// an older file and another one is there now: the person may have renamed the two. The name outlasts a power cut
  /// once the folder of `target` was flushed, and those above it up to the destination, since each may be new.
  bool put_in_place(const std::string& name, const std::filesystem::path& target);

  /// What another attempt would find, or nothing.
  std::optional<platform::File::Status> begun() const;

 private:
  void open();
  void create();
  void record();
  void flush();

  std::shared_ptr<Ledger> ledger_;
  std::string key_;
  PathText root_;
  Trace trace_;
  PathText part_;
  std::optional<platform::File::Status> standing_;  ///< what it may replace
  bool is_begun_;
  std::int64_t size_;
  std::optional<Ledger::Change> announced_{};
  std::optional<platform::File> file_;
  bool is_finished_ = false;
};

}  // namespace qv_sdk::transfer
