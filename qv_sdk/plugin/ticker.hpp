#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/channel.hpp"

namespace qv_sdk::plugin {

/// The thread "qv-board", which hands a run's progress to the buffer whenever it has changed. An idle run is silent.
class BoardTicker {
 public:
  static constexpr RealSeconds STOP_TIMEOUT{2.0};

  /// The first look is one PROGRESS_INTERVAL from now. `frame` owns what it uses; if it fails, that is logged and ends
  /// the thread.
  BoardTicker(std::function<Message()> frame, std::shared_ptr<OutboundBuffer> buffer);
  BoardTicker(const BoardTicker&) = delete;
  BoardTicker& operator=(const BoardTicker&) = delete;
  ~BoardTicker();

  /// Ends the thread and looks once more, on this one. Fails as that look does.
  void stop();

 private:
  struct Shared;

  std::shared_ptr<Shared> shared_;
  Daemon thread_;
};

}  // namespace qv_sdk::plugin
