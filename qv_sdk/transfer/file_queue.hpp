#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/transfer/core_items.hpp"
#include "qv_sdk/transfer/inherited_files.hpp"
#include "qv_sdk/transfer/pump_folders.hpp"
#include "qv_sdk/transfer/transfer_loop.hpp"

namespace qv_sdk::transfer {

/// Queues the files of a pump, has them fetched and tells the core how each has ended. Belongs to the loop's thread.
///
/// A file stays a text until its turn comes, since there may be a million. Each bucket of hosts starts its own files, a
/// few more than may be fetched at once, and the gates hold these back.
class FileQueue {
 public:
  /// While so many files of a bucket only wait for the disk or for their next attempt, it starts no further ones.
  static constexpr std::int64_t MAX_IDLE = TransferLoop::MAX_FINISHING;

  struct Services {
    std::shared_ptr<RunContext> context;
    PumpFolders folders;
    std::shared_ptr<Ledger> ledger;
    std::shared_ptr<const CoreItems::Keys> not_to_fetch;
    const CoreItems::Keys& thrown_away;  ///< of these
    InheritedFiles& inherited;
    TransferGates& gates;
    Destination& destination;
    TransferLoop& transfers;
    loop::EventLoop& loop;
  };

  explicit FileQueue(Services services)
      : services_(std::move(services)), files_(services_.loop.executor(), "transfers") {}

  struct QueuedFile {
    std::string form;            ///< the text of a `Wanted`
    PathText free_target{};      ///< its real path, if that was free when it was submitted
    std::string decided_name{};  ///< that it is to get, if a file has it already: see `Undecided`
    bool is_inherited = false;   ///< whether an earlier run owed it
  };

  /// `host` is that of the file's address, or "" if that is broken.
  void add(const std::string& host, QueuedFile file);

  /// Starts files that have waited for the names of others, if these are known by now.
  void start_decided();

  /// Waits until every file has ended, and the core has it on record. No more files may come. `are_some_missing` says
  /// that the site may have more than were added.
  awaitable<void> finish(bool are_some_missing);

  /// Cancels all files, which are then still owed. One that is whole already gets a moment to reach its place.
  awaitable<void> stop();

  /// Returns how many files were there already, and weren't fetched.
  std::int64_t recognised() const { return recognised_; }

  /// Returns how many files weren't refreshed, since the person has changed them.
  std::int64_t left_alone() const { return left_alone_; }

 private:
  /// The files of the hosts that share their limits.
  struct Bucket {
    std::string host;  ///< one of these hosts
    std::deque<QueuedFile> waiting;
    std::int64_t active = 0;
    std::int64_t idle = 0;
  };

  struct ActiveFile;

  /// An inherited file that has failed.
  struct FailedFile {
    std::string form;
    work::TransferError failure;
  };

  /// What has come of an attempt at a file. It has ended well if neither is set.
  struct Outcome {
    std::optional<work::TransferError> failure{};
    std::optional<Undecided> undecided{};
  };

  void enqueue(Bucket& bucket, QueuedFile file);
  void enqueue_undecided(Bucket& bucket, QueuedFile file);
  void start_next(Bucket& bucket);
  awaitable<void> process(Bucket& bucket, QueuedFile queued);
  awaitable<Outcome> try_fetch(const Wanted& file, const QueuedFile& queued, ActiveFile& active);
  [[noreturn]] void end_all();
  awaitable<work::TransferError> explain_failure(const Wanted& file, std::filesystem::filesystem_error failure);
  awaitable<std::optional<Undecided>> fetch_file(const Wanted& file, const QueuedFile& queued, ActiveFile& active);
  bool is_settled(const std::string& key) const;
  awaitable<std::optional<Place>> place_to_refresh(std::string key);
  awaitable<void> report(const Wanted& file, const FileInPlace& landed);
  awaitable<void> report(const Wanted& file, const work::TransferError& failure);
  awaitable<void> report(const Wanted& file, ItemResult result, std::string reason, text::JsonObject params = {});
  awaitable<void> forget_ended();

  const Services services_;
  std::map<std::string, Bucket> buckets_;
  loop::TaskGroup files_;
  std::vector<std::pair<Bucket*, QueuedFile>> undecided_;  ///< in the order in which they came
  std::unordered_map<std::string, std::vector<std::size_t>> undecided_by_name_;
  std::int64_t recognised_ = 0;
  std::int64_t left_alone_ = 0;

  /// By their keys. They are reported when no more files can come: their addresses may have expired, and the plug-in
  /// may submit them again.
  std::map<std::string, FailedFile> failed_;

  /// Keys of files that an earlier run had landed, and of which the core has only heard from this one.
  std::unordered_set<std::string> adopted_;

  // Keys of files that have ended, which the core may not have on record yet.
  std::vector<std::string> ended_;
  std::vector<std::string> traceless_;  ///< those that have left nothing to continue
};

}  // namespace qv_sdk::transfer
