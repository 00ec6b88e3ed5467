#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/transfer/destination.hpp"
#include "qv_sdk/transfer/disk_space.hpp"
#include "qv_sdk/transfer/file_finisher.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/hooks.hpp"
#include "qv_sdk/transfer/settings.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// The file is in the destination folder.
struct FileInPlace {
  std::string name;                    ///< relative to that folder
  bool was_there = false;              ///< it was there before, and nothing was fetched
  bool is_persons = false;             ///< nor had any other item fetched it
  std::optional<std::int64_t> size{};  ///< unless the plug-in may have changed the file
  std::optional<Version> version{};
};

/// A file that was there before may be this one. That shows once the names of all files are known.
struct Undecided {
  std::string name;  ///< for `Destination::place_for`, then
};

/// The person has changed the file, so it stays as it is.
struct LeftAlone {};

/// Callbacks for one file, on the loop's thread.
struct Observer {
  std::function<void(std::int64_t downloaded, std::optional<std::int64_t> total)> progress;

  /// Called with true when the file only waits, for its next attempt or for its last bytes to reach the disk, so that
  /// another may start meanwhile. Called with false when it goes on.
  std::function<void(bool is_idle)> idle_changed;
};

/// Fetches files, any number at once: through the gates, with retries, redirects, further addresses and the plug-in's
/// verdicts, into partial files that get their names once they are whole. Belongs to its loop's thread. Must outlive
/// all calls of `fetch`.
class TransferLoop {
 public:
  /// The most files that are whole and on their way to the disk. With a slow disk, further files wait rather than fill
  /// the memory. The more there are, the more of them share each wait for the disk.
  static constexpr std::int64_t MAX_FINISHING = 512;

  using FetchResult = std::variant<FileInPlace, Abort, Undecided, LeftAlone>;

  struct Services {
    http::Client& client;
    TransferGates& gates;
    Destination& destination;
    DiskSpace& disk_space;
    loop::ThreadPool& pool;
    Clock& clock = boottime_clock();
  };

  TransferLoop(const Services& services, DownloadSettings settings, std::shared_ptr<const Hooks> hooks)
      : services_(services), settings_(settings), hooks_(std::move(hooks)), finisher_(services.pool) {}

  /// Fetches one file to its end. `place` is where it goes, if that is known already, and otherwise tells that in the
  /// end: keep it until the core has been told whose the name is. If the project has the file there, it is fetched only
  /// if it has changed. Throws work::TransferError if the file can't be had, and std::filesystem::filesystem_error if
  /// it can't be written.
  awaitable<FetchResult> fetch(const Wanted& file, std::optional<Place>& place, const Observer& observer);

  /// Returns whether the plug-in names files when their headers are here.
  bool asks_for_names() const { return static_cast<bool>(hooks_->on_headers); }

  /// Returns whether any file waits for a server, the disk or a certain time. These waits end by themselves. A
  /// plug-in's decision may not, and doesn't count.
  bool is_at_work() const { return own_waits_ > 0 || services_.gates.is_waiting_out(); }

 private:
  struct Request;
  struct TransferState;
  class RequestAttempt;
  class FileTransfer;

  /// Calls one of the plug-in's hooks in the pool, once `limit` lets it.
  template <class Verdict, class View>
  awaitable<Verdict> ask_plugin(CountingGate& limit, std::function<Verdict(const View&)> Hooks::* hook, View view) {
    const CountingGate::Permit permit = co_await limit.acquire();
    co_return co_await services_.pool.run(
        [hooks = hooks_, hook, view = std::move(view)] { return ((*hooks).*hook)(view); });
  }

  const Services services_;
  const DownloadSettings settings_;
  const std::shared_ptr<const Hooks> hooks_;
  CountingGate finishing_limit_{MAX_FINISHING};
  FileFinisher finisher_;
  std::int64_t own_waits_ = 0;

  // The plug-in's hooks are called one at a time, `on_headers` apart from the others. Responses that wait for
  // `on_headers` hold permits of the gates, and the plug-in may need one in another hook: with one limit for all, both
  // would wait for ever.
  CountingGate headers_hook_limit_{1};
  CountingGate other_hooks_limit_{1};
};

}  // namespace qv_sdk::transfer
