#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/transfer/place.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

/// Thrown if somebody has taken the name of a partial file before it was begun. Another place may be free.
class NameTaken : public work::TransientError {
 public:
  explicit NameTaken(const std::string& name) : TransientError("download.collision_unresolved", {{"path", name}}) {}
};

/// The destination folder. It is never created, nor written to without its disk: if that was unplugged, the files would
/// otherwise go to another one.
struct DestinationRoot {
  PathText path;
  PathText mount{};  ///< as in `Destination::Rules`
};

/// Writes the bytes of a file into its partial file, and then gives that its final name. Every call may block on the
/// disk and throw std::filesystem::filesystem_error. What was written stays for another attempt, unless it couldn't be
/// flushed. The first write may also throw NameTaken.
class PartFile {
 public:
  /// Doesn't touch the disk: the first write opens the file. `kept` is the size at which to continue an earlier partial
  /// file, or 0 if there is none.
  PartFile(std::shared_ptr<Ledger> ledger, std::string key, DestinationRoot root, const Place& place,
           std::int64_t kept);

  /// Records a new file in the ledger, once all of its bytes are here. The first write waits until the record is on the
  /// disk. That is one wait for all the files that were announced by then.
  void record_begin();

  void write(std::string_view bytes);

  /// Drops all but the first `size` bytes.
  void truncate(std::int64_t size);

  /// Writes the last bytes, and blocks until the whole file is on the disk. A second call does nothing.
  void finish(std::string_view last_bytes = "");

  /// Flushes many files at once, where that is quicker. All their bytes must have been written, and the files must be
  /// in the order in which they were begun. Call `finish` for each of them afterwards: it flushes what is left, and
  /// throws.
  static void finish_together(std::span<PartFile* const> files);

  /// Records in the ledger that these files of one pump are finished, with one wait for the disk. `put_in_place` does
  /// so for each file by itself if this wasn't called or has failed.
  static void record_together(std::span<PartFile* const> files);

  /// Gives the file its final name. Returns false if somebody has taken that name, or if this one `replaces` an older
  /// file that has changed or gone: the person may have renamed it. The name survives a power cut once the caller has
  /// flushed the folder of `target`, and those above it up to the destination, since each may be new.
  bool put_in_place(const std::string& name, const std::filesystem::path& target, bool replaces = false);

  /// Returns the size of the partial file for another attempt, or `std::nullopt` if there is none.
  std::optional<std::int64_t> begun() const { return is_begun_ ? std::optional(size_) : std::nullopt; }

 private:
  void open();
  void create();
  void record();
  void flush();
  void close();
  void remove();

  std::shared_ptr<Ledger> ledger_;
  std::string key_;
  DestinationRoot root_;
  Trace trace_;
  PathText part_;
  std::optional<platform::File::Status> existing_;  ///< the older file that this one may replace
  bool is_begun_;
  std::int64_t size_;
  std::optional<Ledger::Change> recorded_{};
  std::optional<platform::File> file_;
  bool is_finished_ = false;
  std::optional<FileTime> written_{};  ///< the time of the finished file
};

}  // namespace qv_sdk::transfer
