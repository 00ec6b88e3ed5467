#include "qv_core/api/routes/event_stream.hpp"

#include <fmt/core.h>

#include "qv_core/api/services.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::api {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.routes");

/// Events that wait go out together, up to about this much, so that a burst takes one turn of the loop.
constexpr std::size_t BATCH_BYTES = 64UL * 1024;

std::string frame_of(const Event& event) {
  return fmt::format("event: {}\ndata: {}\n\n", event.name, http::json_text(event.payload, qv_sdk::text::SPACED));
}

std::string opening(const Broadcaster& events) {
  std::string frames = ": open\n\n";
  for (const Event& event : events.snapshot()) {
    frames += frame_of(event);
  }
  return frames;
}

std::string take_frames(Listener& listener) {
  std::string frames;
  for (std::shared_ptr<const Event> event; frames.size() < BATCH_BYTES && (event = listener.take());) {
    frames += frame_of(*event);
  }
  return frames;
}

awaitable<void> send_events(const Broadcaster& events, Listener& listener, const http::Send& send) {
  co_await send(opening(events));
  while (true) {
    const bool has_news = co_await listener.wait(loop::after(in_real_time(EVENTS_PING_SECONDS)));
    co_await send(has_news ? take_frames(listener) : ": ping\n\n");
  }
}

awaitable<void> follow(Broadcaster& events, std::string locale, const http::Send& send) {
  Listener listener = events.join(std::move(locale));
  // A client that has stopped reading holds up the write, and would never come to take another event.
  co_await loop::race(send_events(events, listener, send), listener.until_overflowed());
  LOG.info("closing an events stream that fell behind");
}

}  // namespace

http::Response stream_events(const Call& call, std::string locale) {
  return {
      .headers = {{"Content-Type", "text/event-stream"}, {"cache-control", "no-cache"}, {"x-accel-buffering", "no"}},
      .stream = http::Stream{std::bind_front(follow, std::ref(call.services.events), std::move(locale))},
  };
}

}  // namespace qv_core::api
