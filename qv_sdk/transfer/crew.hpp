#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/transfer/core_items.hpp"
#include "qv_sdk/transfer/folders.hpp"
#include "qv_sdk/transfer/inheritance.hpp"
#include "qv_sdk/transfer/transfer_loop.hpp"

namespace qv_sdk::transfer {

/// Fetches all that is handed to it and tells the core how each file has ended. It belongs to the loop's thread.
///
/// A file is a text until its turn comes: there may be a million. Each bucket of hosts brings its own files forward, a
/// few more than may be fetched at once, and the gates do the rest.
class Crew {
 public:
  /// Files of one bucket that may wait aside, for the disk or for a time that their host has named.
  static constexpr std::int64_t MOST_ASIDE = TransferLoop::MOST_LANDING;

  struct Services {
    std::shared_ptr<RunContext> context;
    Folders folders;
    std::shared_ptr<Ledger> ledger;
    std::shared_ptr<const std::unordered_set<std::string>> not_to_fetch;
    Inheritance& inheritance;
    TransferGates& gates;
    Destination& destination;
    TransferLoop& transfer;
    loop::EventLoop& loop;
  };

  explicit Crew(Services services) : services_(std::move(services)), files_(services_.loop.executor(), "transfers") {}

  struct Newcomer {
    std::string form;           ///< the text of a Wanted
    PathText free_target{};     ///< where it goes, if that name was free when it came
    bool is_inherited = false;  ///< from an earlier run
  };

  /// `host` is the one that the file's address names.
  void add(const std::string& host, Newcomer file);

  /// Waits until all has ended that was taken, and the core knows it.
  awaitable<void> finish();

  /// Leaves what is owed to another run. A file that is whole already gets a moment to arrive.
  awaitable<void> stop();

  /// Files that were there, and didn't have to be fetched.
  std::int64_t recognised() const { return recognised_; }

 private:
  /// The files of the hosts that share their limits.
  struct Bucket {
    std::string host;  ///< one of them
    std::deque<Newcomer> waiting;
    std::int64_t working = 0;
    std::int64_t aside = 0;
  };

  struct Turn;

  void bring_forward(Bucket& bucket);
  awaitable<void> serve(Bucket& bucket, Newcomer newcomer);
  awaitable<std::optional<work::TransferError>> attempt(const Wanted& file, PathText free_target, Turn& turn);
  awaitable<work::TransferError> explain(const Wanted& file, std::filesystem::filesystem_error failure);
  awaitable<void> see_to(const Wanted& file, PathText free_target, Turn& turn);
  awaitable<std::optional<Place>> place_to_refresh(std::string key);
  awaitable<void> report(const Wanted& file, const Landed& landed);
  awaitable<void> report(const Wanted& file, const Turn& turn, ItemResult result, std::string reason,
                         text::JsonObject params = {});
  awaitable<void> settle();

  const Services services_;
  std::map<std::string, Bucket> buckets_;
  loop::TaskGroup files_;
  std::int64_t recognised_ = 0;

  // Keys of files that the core has been told of, but may not have written down.
  std::vector<std::string> ended_;
  std::vector<std::string> may_come_again_;  ///< inherited files that have failed: a plug-in may hand them over anew
  std::vector<std::string> traceless_;       ///< those of which nothing is left to continue
};

}  // namespace qv_sdk::transfer
