#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/channel.hpp"

namespace qv_sdk::plugin {

/// The thread "qv-board", which hands a run's progress to the buffer whenever it has changed. An idle run is silent.
class BoardTicker {
 public:
  static constexpr RealSeconds STOP_TIMEOUT{2.0};

  /// Calls `frame` on that thread, every `PROGRESS_INTERVAL`. It must own what it uses. If it throws, that is logged,
  /// and the thread ends.
  BoardTicker(std::function<Message()> frame, std::shared_ptr<OutboundBuffer> buffer);
  BoardTicker(const BoardTicker&) = delete;
  BoardTicker& operator=(const BoardTicker&) = delete;
  ~BoardTicker();

  /// Asks the thread to end, and waits for that for up to `STOP_TIMEOUT`. Then calls `frame` once more, on the caller's
  /// thread. Throws what that throws.
  void stop();

 private:
  struct Shared;

  std::shared_ptr<Shared> shared_;
  DetachedThread thread_;
};

}  // namespace qv_sdk::plugin
