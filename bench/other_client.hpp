#pragma once

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>

#include "tests/end_to_end/running_core.hpp"

/// A client that repeats a quick request while the core has other work, and measures how long it waits.
class OtherClient {
 public:
  explicit OtherClient(Client client, std::string request = "GET /api/health", std::string body = "")
      : thread_([this, client = std::move(client), request = std::move(request),
                 body = std::move(body)](const std::stop_token& stop) mutable {
          using Clock = std::chrono::steady_clock;
          while (!stop.stop_requested()) {
            const Clock::time_point start_time = Clock::now();
            client.ask(request, "", body);
            longest_ms_ =
                std::max(longest_ms_, std::chrono::duration<double, std::milli>(Clock::now() - start_time).count());
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // to ask more often would itself be a load
          }
        }) {}

  /// Ends the requests. Returns the longest time that a response took.
  double longest_wait_ms() {
    thread_.request_stop();
    thread_.join();
    return longest_ms_;
  }

 private:
  double longest_ms_ = 0;
  std::jthread thread_;
};
