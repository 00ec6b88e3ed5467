#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "qv_sdk/context.hpp"
#include "qv_sdk/worker.hpp"

/// The way of every frame from the core to a plug-in. `discover` may run for an hour, so a stop, a reply, a relay and
/// the count of viewers don't wait for the command in hand: they are applied to its context as they come.
namespace qv_sdk::plugin {

/// The context of the command in hand, and what has come while there was none.
class ReaderState {
 public:
  /// Null between commands. A context learns what was remembered before anybody sees it.
  void set(std::shared_ptr<ProbeContext> context);
  std::shared_ptr<ProbeContext> get() const;

  /// Answers whether a context has taken it. If not, the next one will.
  bool request_stop();

  void saw_viewers(std::int64_t count);

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<ProbeContext> context_;
  bool is_stop_pending_ = false;
  std::int64_t viewers_seen_ = 0;
};

class CommandQueue {
 public:
  void put(Message command);

  /// Says that no more commands will come.
  void end();

  /// Waits for the next command; nothing once the last is taken.
  std::optional<Message> next();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Message> commands_;
  bool has_ended_ = false;
};

/// Reads until the pipe ends or carries what is no frame. Then it stops the live context and ends the queue.
void read_loop(WorkerConnection& connection, CommandQueue& commands, ReaderState& state);

}  // namespace qv_sdk::plugin
