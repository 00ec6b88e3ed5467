#include <fmt/core.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <optional>
#include <span>
#include <string>

#include "qv_core/platform/local_connection.hpp"
#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::platform {
namespace {

using qv_sdk::platform::checked;
using qv_sdk::platform::Descriptor;

template <class Address>
Descriptor connected(const Address& address, qv_sdk::RealSeconds timeout) {
  const auto* const socket_address = reinterpret_cast<const sockaddr*>(&address);
  Descriptor socket(
      checked(::socket(socket_address->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0), "cannot make a socket"));
  const timeval limit{std::chrono::duration_cast<std::chrono::seconds>(timeout).count(), 0};
  for (const int wait : {SO_SNDTIMEO, SO_RCVTIMEO}) {  // the first also limits `connect`
    checked(setsockopt(socket.number(), SOL_SOCKET, wait, &limit, sizeof limit), "cannot limit a socket's waits");
  }
  checked(connect(socket.number(), socket_address, sizeof address), "cannot connect");
  return socket;
}

/// Returns the user whose socket would take a connection to this port of the family's loopback address. Returns
/// `std::nullopt` if nobody listens there, and also if the kernel can't be asked: it may lack the module, or a sandbox
/// forbid it.
std::optional<uid_t> listening_user(sa_family_t family, std::uint16_t port) {
  struct {
    nlmsghdr head;
    inet_diag_req_v2 about;
  } request{};
  request.head.nlmsg_len = sizeof request;
  request.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  request.head.nlmsg_flags = NLM_F_REQUEST;
  request.about.sdiag_family = static_cast<__u8>(family);
  request.about.sdiag_protocol = IPPROTO_TCP;
  inet_diag_sockid& socket_id = request.about.id;  // the other end stays all zeros, as only a listener's is
  socket_id.idiag_sport = htons(port);
  socket_id.idiag_src[family == AF_INET ? 0 : 3] = htonl(family == AF_INET ? INADDR_LOOPBACK : 1);
  socket_id.idiag_if = 1;  // the loopback interface has this number on every system
  std::ranges::fill(socket_id.idiag_cookie, INET_DIAG_NOCOOKIE);
  struct {
    nlmsghdr head;
    inet_diag_msg found;
  } response{};

  // The kernel has responded before `send` returns, and what it adds to the response is cut off.
  const Descriptor socket(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  const bool is_known = socket && ::send(socket.number(), &request, sizeof request, 0) == sizeof request &&
                        recv(socket.number(), &response, sizeof response, MSG_DONTWAIT) == sizeof response &&
                        response.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
  return is_known ? std::optional(response.found.idiag_uid) : std::nullopt;
}

// Where a connection to a loopback address may end, as the system's tables of sockets write it.
constexpr std::string_view ANY = "00000000000000000000000000000000";
constexpr std::string_view AT_IPV4[] = {"0100007F", "00000000", "0000000000000000FFFF00000100007F", ANY};
constexpr std::string_view AT_IPV6[] = {"00000000000000000000000001000000", ANY};

/// Returns whether another user listens at one of these addresses. Reads about every socket of the system, which takes
/// long if there are many.
bool belongs_to_other_user(std::uint16_t port, std::span<const std::string_view> addresses) {
  const std::string user = std::to_string(geteuid());
  const std::string end = fmt::format(":{:04X}", port);
  for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    std::ifstream lines(table);
    for (std::string line; std::getline(lines, line);) {
      const auto fields = qv_sdk::text::words(line);  // the second is an address, the fourth a state, the eighth a user
      if (fields.size() > 7 && fields[3] == "0A" && fields[7] != user && fields[1].ends_with(end) &&
          std::ranges::find(addresses, fields[1].substr(0, fields[1].size() - end.size())) != addresses.end()) {
        return true;
      }
    }
  }
  return false;
}

Descriptor connected(std::uint16_t port, qv_sdk::RealSeconds timeout) {
  const auto at_ipv4 = listening_user(AF_INET, port);
  const auto at_ipv6 = listening_user(AF_INET6, port);
  const bool is_known = at_ipv4 || at_ipv6;  // otherwise the kernel may not have understood the request
  const auto may_connect = [&](std::optional<uid_t> user, std::span<const std::string_view> addresses) {
    return is_known ? user == geteuid() : !belongs_to_other_user(port, addresses);
  };
  try {
    if (may_connect(at_ipv4, AT_IPV4)) {
      return connected(sockaddr_in{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}}, timeout);
    }
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::connection_refused) {
      throw;
    }
  }
  if (!may_connect(at_ipv6, AT_IPV6)) {
    throw std::system_error(std::make_error_code(std::errc::connection_refused), "another user listens there");
  }
  return connected(sockaddr_in6{AF_INET6, htons(port), 0, IN6ADDR_LOOPBACK_INIT, 0}, timeout);
}

/// Repeats a wait that was interrupted: if a process is paused and goes on, that ends its waits with a time limit.
ssize_t uninterrupted(const auto& wait) {
  ssize_t result = 0;
  do {
    result = wait();
  } while (result < 0 && errno == EINTR);
  return result;
}

}  // namespace

LocalConnection::LocalConnection(std::uint16_t port, qv_sdk::RealSeconds timeout) : socket_(connected(port, timeout)) {}

bool LocalConnection::send(std::string_view bytes) {
  for (ssize_t sent = 0; !bytes.empty() && sent >= 0;) {
    sent = uninterrupted([&] { return ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL); });
    bytes.remove_prefix(static_cast<std::size_t>(std::max<ssize_t>(0, sent)));
  }
  return bytes.empty();
}

std::string_view LocalConnection::receive(std::span<char> buffer) {
  const auto count =
      checked(uninterrupted([&] { return recv(socket_.number(), buffer.data(), buffer.size(), 0); }), "cannot receive");
  return {buffer.data(), static_cast<std::size_t>(count)};
}

}  // namespace qv_core::platform
