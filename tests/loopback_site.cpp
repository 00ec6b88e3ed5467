#include "tests/loopback_site.hpp"

#include <arpa/inet.h>
#include <fmt/core.h>
#include <linux/filter.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <strings.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <list>
#include <mutex>
#include <thread>

#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace {

namespace text = qv_sdk::text;
using qv_sdk::platform::checked;
using qv_sdk::platform::Descriptor;

using TlsContext = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;
using TlsSession = std::unique_ptr<SSL, decltype(&SSL_free)>;

/// Thrown out of a handler whose visitor has disconnected.
struct VisitorDisconnected {};

TlsContext tls_with(const std::string& certificate) {
  TlsContext context(nullptr, SSL_CTX_free);
  if (!certificate.empty()) {
    context.reset(SSL_CTX_new(TLS_server_method()));
    if (SSL_CTX_use_certificate_chain_file(context.get(), certificate.c_str()) != 1 ||
        SSL_CTX_use_PrivateKey_file(context.get(), certificate.c_str(), SSL_FILETYPE_PEM) != 1) {
      throw std::runtime_error("not a certificate with its key: " + certificate);
    }
  }
  return context;
}

sockaddr_in socket_address(const std::string& host) {
  sockaddr_in address{AF_INET, 0, {}, {}};
  if (inet_pton(AF_INET, host.c_str(), &address.sin_addr) != 1 || !host.starts_with("127.")) {
    throw std::invalid_argument("not a loopback address: " + host);
  }
  return address;
}

Descriptor listen_at(const std::string& host) {
  Descriptor listening(checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket"));
  const sockaddr_in address = socket_address(host);
  checked(bind(listening.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address), "bind");
  checked(listen(listening.number(), SOMAXCONN), "listen");
  return listening;
}

std::uint16_t port_of(const Descriptor& listening) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  checked(getsockname(listening.number(), reinterpret_cast<sockaddr*>(&address), &size), "getsockname");
  return ntohs(address.sin_port);
}

/// Returns the result of `setsockopt`.
int drop_all(int socket) {
  sock_filter nothing_passes = BPF_STMT(BPF_RET | BPF_K, 0);
  const sock_fprog filter{.len = 1, .filter = &nothing_passes};
  return setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
}

LoopbackSite::Request parse(std::string_view head) {
  LoopbackSite::Request request;
  std::string_view first = text::consume_until(head, "\n");
  request.method = text::consume_until(first, " ");
  request.target = text::consume_until(first, " ");
  while (!head.empty()) {
    std::string_view value = text::consume_until(head, "\n");
    const std::string_view name = text::consume_until(value, ":");
    request.headers.emplace_back(name, text::trim(value));
  }
  return request;
}

}  // namespace

struct LoopbackSite::State {
  State(Handler on_request, std::string at, const std::string& certificate)
      : handler(std::move(on_request)),
        host(std::move(at)),
        tls(tls_with(certificate)),
        listening(listen_at(host)),
        port(port_of(listening)) {}

  void accept_all();
  void note(Request& request);
  void forget_visit();

  const Handler handler;
  const std::string host;
  const TlsContext tls;
  const Descriptor listening;
  const std::uint16_t port;
  std::thread acceptor;

  std::mutex mutex;  ///< guards what follows, and the sockets of the connections
  std::list<Visit::Connection> connections;
  std::vector<Request> requests;
  int being_handled = 0;
};

/// A visitor's connection and the thread that serves it. Once the thread has ended, the rest stays until the site goes.
struct LoopbackSite::Visit::Connection {
  Connection(State& at, Descriptor accepted, int which)
      : site(at), socket(std::move(accepted)), number(which), thread([this] { serve(); }) {}

  void serve();
  void talk();
  bool greet();
  bool take_request();
  std::string take_body();
  bool fill();
  void send(std::string_view bytes);
  void hang_up();

  State& site;
  Descriptor socket;
  const int number;
  TlsSession tls{nullptr, SSL_free};
  std::string unread;
  Request request;
  bool is_over = false;
  std::thread thread;
};

void LoopbackSite::State::accept_all() {
  while (true) {
    Descriptor socket(accept4(listening.number(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!socket) {
      return;  // the site is being closed
    }
    // Pieces must go out as the test sends them.
    const int yes = 1;
    setsockopt(socket.number(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    const std::lock_guard lock(mutex);
    connections.emplace_back(*this, std::move(socket), static_cast<int>(connections.size()) + 1);
  }
}

void LoopbackSite::State::note(Request& request) {
  const std::lock_guard lock(mutex);
  request.received_at = Clock::now();
  request.concurrent = ++being_handled;
  requests.push_back(request);
}

void LoopbackSite::State::forget_visit() {
  const std::lock_guard lock(mutex);
  --being_handled;
}

void LoopbackSite::Visit::Connection::serve() {
  // OpenSSL's writes raise SIGPIPE when the visitor is gone, which would end the process.
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

  talk();

  const std::lock_guard lock(site.mutex);
  socket = Descriptor();
}

void LoopbackSite::Visit::Connection::talk() {
  if (!greet()) {
    return;
  }
  while (!is_over && take_request()) {
    site.note(request);
    try {
      Visit visit(*this);
      site.handler(visit);
    } catch (const VisitorDisconnected&) {
      is_over = true;
    }
    site.forget_visit();
  }
}

/// Returns false if the TLS handshake fails, as when a visitor doesn't trust the site's certificate.
bool LoopbackSite::Visit::Connection::greet() {
  if (!site.tls) {
    return true;
  }
  tls.reset(SSL_new(site.tls.get()));
  SSL_set_fd(tls.get(), socket.number());
  return SSL_accept(tls.get()) == 1;
}

bool LoopbackSite::Visit::Connection::take_request() {
  constexpr std::string_view BLANK_LINE = "\r\n\r\n";
  std::size_t end = 0;
  while ((end = unread.find(BLANK_LINE)) == std::string::npos) {
    if (!fill()) {
      return false;
    }
  }
  request = parse(std::string_view(unread).substr(0, end));
  request.connection = number;
  unread.erase(0, end + BLANK_LINE.size());
  return true;
}

std::string LoopbackSite::Visit::Connection::take_body() {
  const std::size_t size = std::stoul(request.header("Content-Length"));
  while (unread.size() < size) {
    if (!fill()) {
      throw VisitorDisconnected();
    }
  }
  std::string body = unread.substr(0, size);
  unread.erase(0, size);
  return body;
}

bool LoopbackSite::Visit::Connection::fill() {
  std::array<char, 16384> bytes{};
  const ssize_t count =
      tls ? SSL_read(tls.get(), bytes.data(), bytes.size()) : recv(socket.number(), bytes.data(), bytes.size(), 0);
  if (count > 0) {
    unread.append(bytes.data(), static_cast<std::size_t>(count));
  }
  return count > 0;
}

void LoopbackSite::Visit::Connection::send(std::string_view bytes) {
  while (!bytes.empty()) {
    std::size_t count = 0;
    if (tls) {
      SSL_write_ex(tls.get(), bytes.data(), bytes.size(), &count);
    } else {
      count = static_cast<std::size_t>(std::max<ssize_t>(write(socket.number(), bytes.data(), bytes.size()), 0));
    }
    if (count == 0) {
      throw VisitorDisconnected();
    }
    bytes.remove_prefix(count);
  }
}

void LoopbackSite::Visit::Connection::hang_up() {
  is_over = true;
  shutdown(socket.number(), SHUT_WR);
}

std::string LoopbackSite::Request::header(const char* name) const {
  const auto found =
      std::ranges::find_if(headers, [&](const auto& header) { return strcasecmp(header.first.c_str(), name) == 0; });
  return found == headers.end() ? "" : found->second;
}

const LoopbackSite::Request& LoopbackSite::Visit::request() const { return connection_.request; }

std::string LoopbackSite::Visit::read_body() { return connection_.take_body(); }

void LoopbackSite::Visit::respond(std::string_view status, std::string_view headers, std::string_view body) {
  send(fmt::format("HTTP/1.1 {}\r\n{}Content-Length: {}\r\n\r\n{}", status, headers, body.size(), body));
}

void LoopbackSite::Visit::send(std::string_view bytes) { connection_.send(bytes); }

void LoopbackSite::Visit::wait(std::chrono::milliseconds time) {
  pollfd visitor{connection_.socket.number(), POLLRDHUP, 0};
  if (poll(&visitor, 1, static_cast<int>(time.count())) != 0) {
    throw VisitorDisconnected();
  }
}

void LoopbackSite::Visit::hang_up() {
  if (connection_.tls) {
    SSL_shutdown(connection_.tls.get());
  }
  connection_.hang_up();
}

void LoopbackSite::Visit::abort_connection() { connection_.hang_up(); }

void LoopbackSite::Visit::lose_connection() { checked(drop_all(connection_.socket.number()), "setsockopt"); }

bool LoopbackSite::can_lose_connections() {
  const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  return drop_all(socket.number()) == 0;
}

LoopbackSite::LoopbackSite(Handler handler, const std::string& host, const std::string& certificate)
    : state_(std::make_unique<State>(std::move(handler), host, certificate)) {
  state_->acceptor = std::thread(&State::accept_all, state_.get());
}

LoopbackSite::~LoopbackSite() {
  shutdown(state_->listening.number(), SHUT_RDWR);
  state_->acceptor.join();
  {
    const std::lock_guard lock(state_->mutex);
    for (const Visit::Connection& connection : state_->connections) {
      shutdown(connection.socket.number(), SHUT_RDWR);
    }
  }
  for (Visit::Connection& connection : state_->connections) {
    connection.thread.join();
  }
}

std::string LoopbackSite::address(std::string_view target) const {
  return fmt::format("{}://{}:{}{}", state_->tls ? "https" : "http", state_->host, state_->port, target);
}

std::uint16_t LoopbackSite::port() const { return state_->port; }

std::vector<LoopbackSite::Request> LoopbackSite::requests() const {
  const std::lock_guard lock(state_->mutex);
  return state_->requests;
}
