#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/transfer/destination.hpp"
#include "qv_sdk/transfer/file_finisher.hpp"
#include "qv_sdk/transfer/part_file.hpp"

namespace qv_sdk::transfer {

/// A version of a file on the way into its place: what one response brings, after what was there of it.
///
/// The bytes of a small file stay in memory until all are here, and many such files are then written at once. Those of
/// any other are written as they come, so that a later attempt can continue its partial file. `Place::begun` always
/// tells what is there of that.
///
/// Belongs to the loop's thread. Throws what `PartFile` throws.
class NewVersion {
 public:
  struct Services {
    Destination& destination;
    FileFinisher& finisher;
    loop::ThreadPool& pool;
    std::int64_t& waits;  ///< raised by one while the disk works
  };

  /// Goes on after the first `kept` bytes of the partial file. `key` and `place` must outlive this object.
  NewVersion(const Services& services, const std::string& key, Place& place, std::int64_t kept);

  /// Returns how much of the file is here.
  std::int64_t size() const { return size_; }

  void add(std::string bytes);

  /// Writes what was added. Returns false if the disk can't add to an earlier partial file, as some clouds' folders
  /// can't.
  awaitable<bool> write();

  /// Drops all that has come since the beginning.
  awaitable<void> drop_received();

  /// Looks whether the bytes show that the file is there already, or that the person has changed the one that this was
  /// to replace. Then `Place::presence` says so, and the place is that of the existing file. Before the version
  /// `is_whole`, its beginning must be written.
  ///
  /// Once it is whole, also asks whose its name is by now.
  awaitable<void> compare(bool is_whole);

  /// Gives the whole file its name, or another one if somebody has taken that. Returns false if the file needn't come
  /// after all: another project has fetched it meanwhile, or the project has it on record, and the person has changed
  /// it. `Place::presence` says which.
  awaitable<bool> put_in_place();

 private:
  awaitable<void> finish();
  awaitable<void> compare_with_older(bool is_whole);
  awaitable<void> compare_with_similar(bool is_whole);
  awaitable<void> compare_with_neighbours();

  const Services services_;
  const std::string& key_;
  Place& place_;
  const std::int64_t kept_;
  const std::shared_ptr<PartFile> part_;
  std::string unwritten_;
  std::int64_t size_;
};

}  // namespace qv_sdk::transfer
