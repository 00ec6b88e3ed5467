/*
 * Sorts the core's frames on the reader's thread: what can't wait is applied to the current
 * context at once, and other commands are queued for the thread that calls `next`. Between
 * commands there is no context, so ReaderState keeps a stop and the count of viewers until `set`
 * brings the next one. When reading ends, the present context is stopped before the queue is
 * ended.
 */
#include "qv_sdk/plugin/reader.hpp"

#include "qv_sdk/commands.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::plugin {
namespace {

using text::Json;

constexpr Logger LOG("qv_sdk.plugin");

bool is_control(const Message& frame) {
  const auto message_class = messages::known_class(frame);
  if (message_class != messages::CONTROL) {
    LOG.warning("ignoring {} frame from the core", message_class ? "a non-control" : "an unreadable");
  }
  // An unreadable class is an empty optional, which equals no value, so such a frame is dropped
  // too.
  return message_class == messages::CONTROL;
}

/// Applies a command that doesn't wait for its turn. Returns false if it must be queued.
bool apply(const Message& frame, ReaderState& state) {
  const Json& action = commands::action_of(frame);
  if (action == commands::Stop::ACTION) {
    // Without a context, the stop is both kept for the next one and queued, so that the thread
    // that takes commands sees it as well.
    return state.request_stop();
  }
  if (action == commands::Viewers::ACTION) {
    state.saw_viewers(commands::Viewers::read(frame).count);
    return true;
  }
  if (action == commands::RpcResult::ACTION) {
    // The copied pointer keeps the context alive during the call, even if `set` replaces it
    // meanwhile. A result that comes between commands has no taker and is dropped.
    if (const auto context = state.get()) {
      auto [request_id, result, error] = commands::RpcResult::read(frame);
      context->resolve(request_id, std::move(result), std::move(error));
    }
    return true;
  }
  if (action == commands::Relay::ACTION) {
    if (const auto context = state.get()) {
      context->relayed(commands::Relay::read(frame).payload);
    }
    return true;
  }
  return false;
}

}  // namespace

void ReaderState::set(std::shared_ptr<ProbeContext> context) {
  const std::lock_guard lock(mutex_);
  context_.swap(context);  // the old one is destroyed after the lock is released, since it may hold a plug-in's hooks
  if (context_) {
    // The flag is cleared as it is read, so one early stop ends one context and not those after
    // it.
    if (std::exchange(is_stop_pending_, false)) {
      context_->request_stop();
    }
    context_->viewers_changed(viewers_seen_);
  }
}

std::shared_ptr<ProbeContext> ReaderState::get() const {
  const std::lock_guard lock(mutex_);
  return context_;
}

bool ReaderState::request_stop() {
  const std::lock_guard lock(mutex_);
  if (context_) {
    context_->request_stop();
  } else {
    is_stop_pending_ = true;
  }
  return context_ != nullptr;
}

void ReaderState::saw_viewers(std::int64_t count) {
  const std::lock_guard lock(mutex_);
  // Kept even if there is a context now, since `set` passes the latest count to each later one.
  viewers_seen_ = count;
  if (context_) {
    context_->viewers_changed(count);
  }
}

void CommandQueue::put(Message command) {
  const std::lock_guard lock(mutex_);
  commands_.push_back(std::move(command));
  changed_.notify_all();
}

void CommandQueue::end() {
  const std::lock_guard lock(mutex_);
  has_ended_ = true;
  changed_.notify_all();
}

std::optional<Message> CommandQueue::next() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !commands_.empty() || has_ended_; });
  // Tests for commands and not for the end: if two are queued when `end` is called, two more calls
  // return them, and the third returns nothing.
  if (commands_.empty()) {
    return std::nullopt;
  }
  Message command = std::move(commands_.front());
  commands_.pop_front();
  return command;
}

void read_loop(WorkerConnection& connection, CommandQueue& commands, ReaderState& state) {
  try {
    while (true) {
      Message frame = connection.receive();
      // The order matters: `apply` reads the action of a frame, which only a control frame is
      // known to have.
      if (is_control(frame) && !apply(frame, state)) {
        commands.put(std::move(frame));
      }
    }
  } catch (const EndOfStream&) {
    LOG.debug("the core has closed the pipe");
  } catch (const std::exception& error) {
    // An exception from applying a command lands here too and ends the loop, not just that
    // command. The steps below run in either case.
    LOG.warning("reader stopped: {}", error.what());
  }
  if (const auto context = state.get()) {
    context->request_stop();
  }
  commands.end();
}

}  // namespace qv_sdk::plugin
