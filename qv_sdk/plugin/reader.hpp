#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "qv_sdk/context.hpp"
#include "qv_sdk/worker.hpp"

/// Receives all frames from the core in a plug-in's worker. `discover` may run for an hour, so a stop, a reply, a relay
/// and the count of viewers don't wait for the end of the current command: they are applied to its context as they
/// come.
namespace qv_sdk::plugin {

/// The context of the current command, and what has come while there was none. Thread-safe.
class ReaderState {
 public:
  /// Sets the context, which is null between commands. It first gets what has come while there was none.
  void set(std::shared_ptr<ProbeContext> context);
  std::shared_ptr<ProbeContext> get() const;

  /// Returns whether there was a context to stop. If not, the next one is stopped at once.
  bool request_stop();

  void saw_viewers(std::int64_t count);

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<ProbeContext> context_;
  bool is_stop_pending_ = false;
  std::int64_t viewers_seen_ = 0;
};

/// The commands that wait for the plug-in. Thread-safe.
class CommandQueue {
 public:
  void put(Message command);

  /// Says that no more commands will come.
  void end();

  /// Blocks until there is a command. Returns `std::nullopt` after `end`, once the last command is taken.
  std::optional<Message> next();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Message> commands_;
  bool has_ended_ = false;
};

/// Reads until the pipe ends, or carries something that is no frame. Then stops the present context and ends the queue.
void read_loop(WorkerConnection& connection, CommandQueue& commands, ReaderState& state);

}  // namespace qv_sdk::plugin
