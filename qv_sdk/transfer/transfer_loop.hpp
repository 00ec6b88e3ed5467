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
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/hooks.hpp"
#include "qv_sdk/transfer/landings.hpp"
#include "qv_sdk/transfer/room.hpp"
#include "qv_sdk/transfer/settings.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// The file lies in the destination folder.
struct Landed {
  std::string name;        ///< from there
  bool was_there = false;  ///< and nothing had to be fetched
  Claim claim{};           ///< to be held until the core has been told whose the name is
};

/// What a file tells on its way.
struct Observer {
  std::function<void(std::int64_t downloaded, std::optional<std::int64_t> total)> progress;

  /// It steps aside while it only waits, for a time that somebody has named or for its last bytes to reach the disk:
  /// another file may come forward then.
  std::function<void(bool is_aside)> stepped;
};

/// Fetches files to their end, any number at once: through the gates, the retries, the plug-in's verdicts, redirects
/// and further addresses, into partial files that get their names once they are whole. It belongs to its loop's thread,
/// and outlives all that it fetches.
class TransferLoop {
 public:
  /// Files that are whole and on their way to the disk. A slow one holds up further fetching, rather than fill the
  /// memory with small files. The more there are, the more of them share each wait for the disk.
  static constexpr std::int64_t MOST_LANDING = 256;

  using Ending = std::variant<Landed, Abort>;

  struct Means {
    http::Client& client;
    TransferGates& gates;
    Destination& destination;
    Room& room;
    loop::Pool& pool;
    Clock& clock = system_clock();
  };

  TransferLoop(Means means, DownloadSettings settings, std::shared_ptr<const Hooks> hooks)
      : means_(means), settings_(settings), hooks_(std::move(hooks)), landings_(means.pool) {}

  /// `place` is where the file goes, if that is known already. One that the project has there is fetched only if it has
  /// changed. Throws work::TransferError when the file can't be had, and std::filesystem::filesystem_error when it
  /// can't be written.
  awaitable<Ending> fetch(const Wanted& file, std::optional<Place> place, Observer observer);

  /// Whether any file waits for a server, the disk or a certain time. All of these end by themselves; a plug-in's
  /// decision may not.
  bool is_at_work() const { return own_waits_ > 0 || means_.gates.is_waiting_out(); }

 private:
  class Journey;

  const Means means_;
  const DownloadSettings settings_;
  const std::shared_ptr<const Hooks> hooks_;
  CountingGate landing_{MOST_LANDING};
  Landings landings_;
  std::int64_t own_waits_ = 0;

  // The plug-in decides one thing of each kind at a time. Answers that wait for the first kind hold places, and it may
  // need one of those for the second.
  CountingGate at_headers_{1};
  CountingGate elsewhere_{1};
};

}  // namespace qv_sdk::transfer
