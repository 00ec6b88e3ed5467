#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "qv_sdk/context.hpp"
#include "qv_sdk/support/daemon.hpp"
#include "qv_sdk/transfer/destination.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/hooks.hpp"
#include "qv_sdk/transfer/settings.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// Brings files into a run's destination, on a thread of its own, "qv-transfer". A plug-in hands them over and goes on
/// looking for more; the core hears of each by itself.
///
/// Any thread may use it, and none of it needs the interpreter but the hooks.
class Pump {
 public:
  static constexpr std::int64_t USUAL_CONNECTIONS = 4;
  static constexpr RealSeconds STOP_PATIENCE{1.0};

  struct Order {
    std::shared_ptr<RunContext> context;
    std::filesystem::path state_dir;
    std::filesystem::path destination_root;
    bool resume = false;
    OnExisting on_existing = OnExisting::RECOGNISE;
    text::JsonObject numbers;                 ///< as the core has sent them with the run
    text::JsonArray hosts;                    ///< the manifest's rules for them, likewise
    std::optional<std::int64_t> connections;  ///< the plug-in's own number of downloads at once
    Hooks hooks{};
  };

  /// Asks the core what not to fetch, and goes on with what an earlier run has left. Throws RpcError, and Stopped as
  /// `submit` does.
  explicit Pump(Order order);
  Pump(const Pump&) = delete;
  Pump& operator=(const Pump&) = delete;
  ~Pump();

  /// Announces a file and has it fetched. It waits only while the core is behind. Throws Stopped once a stop was asked
  /// for, or the run was given up since nothing more can be written. A key that has come before is only announced.
  void submit(const Wanted& file);

  /// Waits until every file has ended. A stop ends the waiting, as not to wait for files does, and keeps what there is
  /// of them for another run.
  void close(bool waits_for_files = true);

  // A plug-in that asks the same hosts for pages, with a client of its own, paces itself here.

  /// For what any thread may ask them.
  TransferGates& gates();

  /// The right to make one request, for as long as this is held. Throws Stopped.
  std::shared_ptr<const TransferGates::Slot> slot(std::string host);

  HostLimits tighten(std::string host, std::optional<std::int64_t> connections, std::optional<double> min_interval);
  double back_off(std::string host, double seconds);

 private:
  struct Machinery;

  static std::shared_ptr<Machinery> open(Order order);

  template <class Result>
  Result ask_loop(awaitable<Result> work);

  std::shared_ptr<Machinery> machinery_;
  Daemon thread_;
  bool is_closed_ = false;
};

}  // namespace qv_sdk::transfer
