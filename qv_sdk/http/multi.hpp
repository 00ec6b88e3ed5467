#pragma once

#include <boost/asio/steady_timer.hpp>
#include <functional>
#include <map>
#include <memory>
#include <unordered_map>

#include "qv_sdk/http/curl.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_sdk::http {

/// Runs any number of curl's transfers on a loop: tells curl when a socket is ready and when time has passed. Keeps
/// their connections for the next ones. Belongs to the loop's thread.
class Multi : public std::enable_shared_from_this<Multi> {
 public:
  /// Called for each transfer that has ended, after it was removed. Like every callback of curl, it must not resume a
  /// coroutine at once: that could call curl in the middle of its work.
  using OnEnd = std::function<void(CURL*, CURLcode)>;

  Multi(const loop::Executor& executor, OnEnd on_end);
  Multi(const Multi&) = delete;
  Multi& operator=(const Multi&) = delete;
  ~Multi();

  /// A connection that the transfer opens is given up once the other side hasn't confirmed anything for `timeout`. Curl
  /// itself would keep a connection that a change of network has cut, and hand it to each further transfer.
  void add(CURL* transfer, RealSeconds timeout);

  /// Ends a transfer early, and its connection if nothing else can use that any more.
  void remove(CURL* transfer);

 private:
  class Socket;

  /// What curl passes to `on_open` for a transfer.
  struct SocketContext {
    Multi& multi;
    RealSeconds timeout;
  };

  static int on_socket(CURL* transfer, curl_socket_t number, int events, void* self, void* unused);
  static int on_open(void* context, curl_socket_t number, curlsocktype);
  static int on_close(void* self, curl_socket_t number);
  static int on_timer(CURLM* multi, long milliseconds, void* self);

  void watch(curl_socket_t number, int events);
  void forget(curl_socket_t number);
  void wake_after(std::chrono::milliseconds time);
  void process_socket(curl_socket_t number, int events);
  void process_all_soon();
  void report_finished(CURLMcode code);

  OnEnd on_end_;
  bool is_adding_ = false;  ///< curl is being given a transfer
  boost::asio::steady_timer timer_;
  std::unordered_map<curl_socket_t, std::shared_ptr<Socket>> sockets_;
  std::map<RealSeconds, SocketContext> socket_contexts_;          ///< transfers with the same time limit share one
  std::unique_ptr<CURLM, FreeWith<&Curl::multi_cleanup>> multi_;  ///< destroyed first, since it calls back until then
};

}  // namespace qv_sdk::http
