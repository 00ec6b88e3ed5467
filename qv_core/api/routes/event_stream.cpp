#include <fmt/core.h>

#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/run_form.hpp"
#include "qv_core/api/services.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::api {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.api.routes");

constexpr ClockSeconds EVENTS_PING_SECONDS{20.0};

/// Waiting events are sent together, up to about this many bytes, so that a burst takes one turn of the loop.
constexpr std::size_t BATCH_BYTES = 64UL * 1024;

/// Writes what one client is sent, in its own language.
class EventWriter {
 public:
  EventWriter(CoreServices& core, Listener& listener) : core_(core), listener_(listener) {}

  std::string opening() const {
    std::string frames = ": open\n\n";
    for (const Event& event : core_.events.snapshot()) {
      frames += frame_of(event);
    }
    return frames;
  }

  std::string take_frames() {
    std::string frames;
    for (std::shared_ptr<const Event> event; frames.size() < BATCH_BYTES && (event = listener_.next());) {
      frames += frame_of(*event);
    }
    return frames;
  }

 private:
  std::string frame_of(const Event& event) const {
    const bool is_a_run = event.name == RUN_BEGAN || event.name == RUN_PROGRESS || event.name == RUN_ENDED;
    return fmt::format("event: {}\ndata: {}\n\n", event.name,
                       write_any_json(is_a_run ? shown_run(core_, event.payload, listener_.locale()) : event.payload,
                                      qv_sdk::text::SPACED));
  }

  CoreServices& core_;
  Listener& listener_;
};

awaitable<void> send_events(EventWriter writer, Listener& listener, const http::Send& send) {
  co_await send(writer.opening());
  while (true) {
    const bool has_news = co_await listener.wait(loop::after(in_real_time(EVENTS_PING_SECONDS)));
    co_await send(has_news ? writer.take_frames() : ": ping\n\n");
  }
}

awaitable<void> stream_to_client(CoreServices& core, std::string locale, const http::Send& send) {
  Listener listener = core.events.join(std::move(locale));
  // A client that has stopped reading blocks `send`, so the overflow has to end the stream from outside.
  co_await loop::race(send_events(EventWriter(core, listener), listener, send), listener.until_overflowed());
  LOG.info("closing an events stream that fell behind");
}

}  // namespace

http::Response event_stream(std::function<awaitable<void>(const http::Send& send)> write) {
  return {
      .headers = {{"Content-Type", "text/event-stream"}, {"cache-control", "no-cache"}, {"x-accel-buffering", "no"}},
      .stream = http::Stream{std::move(write)},
  };
}

http::Response stream_events(const Call& call, std::string locale) {
  return event_stream(std::bind_front(stream_to_client, std::ref(call.services), std::move(locale)));
}

}  // namespace qv_core::api
