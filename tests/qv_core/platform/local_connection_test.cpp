#include "qv_core/platform/local_connection.hpp"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <cstddef>
#include <fstream>
#include <system_error>
#include <thread>
#include <vector>

#include "qv_sdk/platform/checked.hpp"

namespace qv_core::platform {
namespace {

using boost::asio::ip::tcp;

struct Listener {
  const char* address;
  bool is_other_users = false;
};

/// Opens the listeners on one port. Returns whether a connection to that port finds one of this user's.
bool is_reached(const std::vector<Listener>& listeners) {
  boost::asio::io_context loop;
  std::vector<tcp::acceptor> open;
  std::uint16_t port = 0;
  for (const auto& [address, is_other_users] : listeners) {
    setfsuid(is_other_users ? 12345 : geteuid());  // the owner of sockets that this thread opens
    tcp::acceptor& listener = open.emplace_back(loop);
    const tcp::endpoint endpoint(boost::asio::ip::make_address(address), port);
    listener.open(endpoint.protocol());
    setfsuid(geteuid());
    boost::system::error_code failure;
    listener.bind(endpoint, failure);
    if (failure == boost::asio::error::address_in_use) {
      return is_reached(listeners);  // another program has this port, but only at the second address
    }
    listener.listen();
    port = open.back().local_endpoint().port();
  }
  try {
    const LocalConnection connection(port, qv_sdk::RealSeconds(5));
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

void reach_only_this_users(const char* way) {
  const bool has_ipv6 = std::ifstream("/proc/net/if_inet6").peek() != EOF;
  for (const char* address : {"127.0.0.1", "0.0.0.0", "::ffff:127.0.0.1", "::1", "::"}) {
    if (has_ipv6 || std::string_view(address).find(':') == std::string_view::npos) {
      EXPECT_TRUE(is_reached({{address}})) << address << way;
      EXPECT_FALSE(is_reached({{address, true}})) << address << way;
    }
  }
  if (has_ipv6) {
    EXPECT_TRUE(is_reached({{"127.0.0.1", true}, {"::1"}})) << way;
    EXPECT_TRUE(is_reached({{"::1", true}, {"127.0.0.1"}})) << way;
  }
}

/// Refuses netlink sockets to this thread, as some containers do. The kernel is asked about other sockets with these.
void forbid_netlink() {
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPROTONOSUPPORT),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog filter{std::size(steps), steps};
  qv_sdk::platform::checked(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), "cannot give up privileges");
  qv_sdk::platform::checked(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), "cannot filter system calls");
}

TEST(LocalConnection, RefusesServersOfOtherUsers) {
  if (geteuid() != 0) {
    GTEST_SKIP() << "only root can listen as another user";
  }
  reach_only_this_users(" by the kernel's answer");
  std::thread([] {
    forbid_netlink();
    reach_only_this_users(" by the table of sockets");
  }).join();
}

}  // namespace
}  // namespace qv_core::platform
