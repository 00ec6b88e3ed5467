#include "qv_sdk/http/multi.hpp"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::http {
namespace {

using boost::asio::posix::stream_descriptor;

constexpr Logger LOG("qv_sdk.http.multi");

/// The most connections that are kept for further requests. A server closes them after a minute or so.
constexpr long MAX_CONNECTIONS_KEPT = 100;

void check(CURLMcode result) {
  if (result != CURLM_OK) {
    throw RequestError(ErrorKind::REQUEST, curl().multi_strerror(result));
  }
}

/// Does the work of a callback. An exception can't pass through the functions of curl, so this logs it and returns a
/// failure, after which curl ends the transfer or all of them.
int catch_for_curl(const auto& work) {
  constexpr int DONE = 0;
  constexpr int FAILED = -1;
  try {
    work();
    return DONE;
  } catch (...) {
    LOG.because(std::current_exception()).error("transfers can't go on");
    return FAILED;
  }
}

/// Has the system give a connection up once the other side hasn't confirmed anything for `timeout`: neither what was
/// sent, nor probes while nothing is.
void set_connection_timeout(curl_socket_t number, RealSeconds timeout) {
  constexpr double MAX_SECONDS = 24 * 60 * 60;  // the system takes no more than nine hours between two probes
  const double seconds = std::min(timeout.count(), MAX_SECONDS);
  const auto set = [number](int level, int option, double value) {
    const int rounded = std::max(1, static_cast<int>(value));
    setsockopt(number, level, option, &rounded, sizeof rounded);  // without it, files still arrive on a good network
  };
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, seconds / 8);
  set(IPPROTO_TCP, TCP_KEEPINTVL, seconds / 8);
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, seconds * 1000);
}

}  // namespace

/// One of curl's sockets, which curl opens and closes. Most are a connection's. Its resolver has some of its own.
class Multi::Socket : public std::enable_shared_from_this<Socket> {
 public:
  Socket(Multi& multi, curl_socket_t number, bool is_connection)
      : multi_(multi), descriptor_(multi.timer_.get_executor(), number), is_connection_(is_connection) {}
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;
  ~Socket() { release(); }

  bool is_connection() const { return is_connection_; }
  /// Returns true also while a large body is sent.
  bool is_connecting() const { return (wanted_events_ & CURL_POLL_OUT) != 0; }

  /// `events` are curl's: CURL_POLL_IN, CURL_POLL_OUT, both or none.
  void set_events(int events) {
    wanted_events_ = events;
    watch(CURL_POLL_IN, CURL_CSELECT_IN, stream_descriptor::wait_read);
    watch(CURL_POLL_OUT, CURL_CSELECT_OUT, stream_descriptor::wait_write);
  }

  /// Must be called before the socket is closed: the next one may get the same number.
  void release() {
    wanted_events_ = 0;
    descriptor_.release();
  }

 private:
  void watch(int event, int action, stream_descriptor::wait_type readiness) {
    if ((wanted_events_ & ~awaited_events_ & event) == 0) {
      return;
    }
    awaited_events_ |= event;
    descriptor_.async_wait(readiness, [=, this, weak = weak_from_this()](boost::system::error_code) {
      const std::shared_ptr<Socket> socket = weak.lock();
      if (!socket) {
        return;
      }
      awaited_events_ &= ~event;
      if ((wanted_events_ & event) != 0) {
        multi_.process_socket(descriptor_.native_handle(), action);
        watch(event, action, readiness);
      }
    });
  }

  Multi& multi_;
  stream_descriptor descriptor_;
  const bool is_connection_;
  int wanted_events_ = 0;
  int awaited_events_ = 0;
};

Multi::Multi(const loop::Executor& executor, OnEnd on_end)
    : on_end_(std::move(on_end)), timer_(executor), multi_(curl().multi_init()) {
  const auto set = [this](CURLMoption option, auto value) { check(curl().multi_setopt(multi_.get(), option, value)); };
  set(CURLMOPT_SOCKETFUNCTION, &Multi::on_socket);
  set(CURLMOPT_SOCKETDATA, this);
  set(CURLMOPT_TIMERFUNCTION, &Multi::on_timer);
  set(CURLMOPT_TIMERDATA, this);
  set(CURLMOPT_MAXCONNECTS, MAX_CONNECTIONS_KEPT);
}

Multi::~Multi() = default;

void Multi::add(CURL* transfer, RealSeconds timeout) {
  set(transfer, CURLOPT_SOCKOPTFUNCTION, &Multi::on_open);
  set(transfer, CURLOPT_SOCKOPTDATA, &socket_contexts_.try_emplace(timeout, *this, timeout).first->second);
  set(transfer, CURLOPT_CLOSESOCKETFUNCTION, &Multi::on_close);
  set(transfer, CURLOPT_CLOSESOCKETDATA, this);
  is_adding_ = true;
  const CURLMcode result = curl().multi_add_handle(multi_.get(), transfer);
  is_adding_ = false;
  check(result);
  process_socket(CURL_SOCKET_TIMEOUT, 0);  // sends the request now: a connection that waits for the loop is idle
}

void Multi::remove(CURL* transfer) { curl().multi_remove_handle(multi_.get(), transfer); }

int Multi::on_socket(CURL*, curl_socket_t number, int events, void* self, void*) {
  return catch_for_curl([&] { static_cast<Multi*>(self)->watch(number, events); });
}

int Multi::on_open(void* context, curl_socket_t number, curlsocktype) {
  return catch_for_curl([&] {
    const auto& [multi, timeout] = *static_cast<const SocketContext*>(context);
    set_connection_timeout(number, timeout);
    multi.forget(number);
    multi.sockets_.emplace(number, std::make_shared<Socket>(multi, number, true));
  });
}

int Multi::on_close(void* self, curl_socket_t number) {
  static_cast<Multi*>(self)->forget(number);
  return close(number);
}

int Multi::on_timer(CURLM*, long milliseconds, void* self) {
  // Curl doesn't mind being woken too often, so a timer that it no longer wants may run out.
  return milliseconds < 0
             ? 0
             : catch_for_curl([&] { static_cast<Multi*>(self)->wake_after(std::chrono::milliseconds(milliseconds)); });
}

/// Curl stops watching a connection after each request, and watches it again for the next. The loop keeps it until it
/// is closed: registering it anew takes longer than many a response. Other sockets are forgotten at once, since nothing
/// tells when they are closed.
void Multi::watch(curl_socket_t number, int events) {
  auto known = sockets_.find(number);
  if (events != CURL_POLL_REMOVE) {
    if (known == sockets_.end()) {
      known = sockets_.emplace(number, std::make_shared<Socket>(*this, number, false)).first;
    }
    known->second->set_events(events);
  } else if (known != sockets_.end() && known->second->is_connection()) {
    if (known->second->is_connecting()) {
      process_all_soon();
    }
    known->second->set_events(0);
  } else {
    forget(number);
  }
}

void Multi::forget(curl_socket_t number) {
  if (const auto socket = sockets_.extract(number)) {
    socket.mapped()->release();
  }
}

void Multi::wake_after(std::chrono::milliseconds time) {
  if (is_adding_ && time == time.zero()) {
    return;  // `add` is about to call it
  }
  const auto wake = [weak = weak_from_this()](boost::system::error_code error = {}) {
    if (const std::shared_ptr<Multi> multi = weak.lock(); multi && !error) {
      multi->process_socket(CURL_SOCKET_TIMEOUT, 0);
    }
  };
  if (time == time.zero()) {
    boost::asio::post(timer_.get_executor(), wake);  // a timer would cost three system calls
  } else {
    timer_.expires_after(time);
    timer_.async_wait(wake);
  }
}

void Multi::process_socket(curl_socket_t number, int events) {
  int running = 0;
  report_finished(curl().multi_socket_action(multi_.get(), number, events, &running));
}

/// When curl 7.88 gives up an address that doesn't respond, it goes on to the site's next one only when it is called
/// again, and asks for no such call. One for a socket or a timer doesn't reach the transfer, which has neither by then.
void Multi::process_all_soon() {
  boost::asio::post(timer_.get_executor(), [weak = weak_from_this()] {
    if (const std::shared_ptr<Multi> multi = weak.lock()) {
      int running = 0;
      multi->report_finished(curl().multi_socket_all(multi->multi_.get(), &running));
    }
  });
}

void Multi::report_finished(CURLMcode code) {
  if (code != CURLM_OK) {
    LOG.error("transfers are stuck: {}", curl().multi_strerror(code));
  }
  for (int left = 0; const CURLMsg* const message = curl().multi_info_read(multi_.get(), &left);) {
    CURL* const transfer = message->easy_handle;
    const CURLcode result = message->data.result;
    remove(transfer);
    on_end_(transfer, result);
  }
}

}  // namespace qv_sdk::http
