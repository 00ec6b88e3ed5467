#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "qv_sdk/context.hpp"
#include "qv_sdk/support/detached_thread.hpp"
#include "qv_sdk/transfer/destination.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/hooks.hpp"
#include "qv_sdk/transfer/settings.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// Fetches the files of one run into its destination folder, while the plug-in goes on looking for more.
///
/// # Purpose
/// A plug-in hands its files over with `submit`. The pump takes care of the rest: limits for each host, retries,
/// redirects, names that are taken, and files that an earlier run has begun. It tells the core how each file has ended.
/// A file that was in the folder before may have to wait for that until all names are known: see `PlannedNames`.
/// It doesn't fetch the pages that a plug-in reads: `slot`, `tighten` and `back_off` only pace the plug-in's own
/// client.
///
/// Inside, `FileQueue` queues the files and `TransferLoop` fetches each of them. `TransferGates` say when a request may
/// start, `Destination` finds the file's name, and `Ledger` remembers what lies on the disk.
///
/// # Threads and callers
/// The plug-in's main thread creates the pump and closes it. Any thread may call the other members. The files are
/// fetched on the pump's own thread, "qv-transfer", and its pool does what blocks. Only the hooks need the
/// interpreter's lock, so callers must release it first. A forked child can't use the pump.
///
/// # After a failure or a kill
/// - A file that can't be had is reported as failed, and the others go on. If no file could be written any more, as on
///   a full disk, the run ends as failed. What has been submitted and hasn't ended is then still owed.
/// - A stop cancels the files under way. One whose bytes are all here gets a moment to reach its place.
/// - Bytes go to a partial file. It gets its final name once it is flushed, and only then does the core hear of it. So
///   neither a kill nor a power cut leaves half a file under a final name. On some disks, it may leave an empty one,
///   which the next run removes.
/// - The next run continues the partial files, if the server still has the same bytes. A run that resumes this one also
///   fetches all that is owed, without being handed it again: at once, or when the pump is closed if it takes a login,
///   which the plug-in may bring anew until then. A power cut may take the files from that list that were submitted
///   last.
class Pump {
 public:
  static constexpr std::int64_t DEFAULT_CONNECTIONS = 4;
  static constexpr RealSeconds STOP_TIMEOUT{1.0};

  struct Options {
    std::shared_ptr<RunContext> context;
    std::filesystem::path state_dir;
    std::filesystem::path destination_root;
    bool resume = false;
    OnExisting on_existing = OnExisting::RECOGNISE;
    text::JsonObject settings;                ///< `DownloadSettings` and "overall", from the core
    text::JsonArray host_rules;               ///< the manifest's rules for hosts, from the core
    std::optional<std::int64_t> connections;  ///< most downloads at once; by default, "overall"
    Hooks hooks{};
  };

  /// Asks the core which files not to fetch, and queues those that are still owed if this run resumes another. Blocks
  /// for that. Throws RpcError, Stopped as `submit` does, and std::logic_error while the run has another pump: both
  /// would write to the same partial files.
  explicit Pump(Options options);
  Pump(const Pump&) = delete;
  Pump& operator=(const Pump&) = delete;
  ~Pump();

  /// Announces a file to the core and queues it. Doesn't wait for the file, but blocks while the core is behind. A key
  /// that has come before is only announced. Throws Stopped once a stop was asked for, or the run was given up because
  /// nothing more can be written.
  void submit(Wanted file);

  /// How the plug-in has ended its use of the pump.
  enum class End {
    COMPLETE,  ///< it has submitted all files
    FAILED,    ///< its site may have more
    STOPPED,
  };

  /// Blocks until every file has ended. After a stop, cancels them instead and keeps what there is of them for another
  /// run; a thread that hangs on a disk is left behind after STOP_TIMEOUT. Throws if the pump's thread has failed. A
  /// second call does nothing.
  void close(End end = End::COMPLETE);

  // These pace a plug-in's own client, if that asks the same hosts for pages.

  /// Callers may only use the members that are thread-safe.
  TransferGates& gates();

  /// Blocks until a request to the host may start. The right to make it lasts until the returned slot is destroyed.
  /// Throws Stopped, and std::logic_error if `on_headers` calls it.
  std::shared_ptr<const TransferGates::Slot> slot(std::string host);

  /// Like those of `TransferGates`, for any thread.
  HostLimits tighten(std::string host, std::optional<std::int64_t> connections, std::optional<double> min_interval);
  double back_off(std::string host, double seconds);

 private:
  struct Impl;

  static std::shared_ptr<Impl> open(Options options);

  template <class Result>
  Result ask_loop(awaitable<Result> work);

  std::shared_ptr<Impl> impl_;
  DetachedThread thread_;
  bool is_closed_ = false;
};

}  // namespace qv_sdk::transfer
