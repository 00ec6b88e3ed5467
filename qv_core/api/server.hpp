#pragma once

#include <boost/asio/ip/address.hpp>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/api/app.hpp"
#include "qv_core/http/server.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/event_loop.hpp"

namespace qv_core::api {

inline constexpr std::uint16_t DEFAULT_PORT = 8765;

class NetworkBindRefused : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the loopback address that `host` names. Throws NetworkBindRefused for any other address, and no setting
/// changes that.
boost::asio::ip::address check_bind_host(std::string_view host);

struct ServeOptions {
  std::filesystem::path install_dir{};
  std::string host = "127.0.0.1";
  std::uint16_t port = DEFAULT_PORT;
  std::optional<std::filesystem::path> spa_dir{};
  std::optional<std::filesystem::path> portable_root{};
  bool exit_with_parent = false;
  std::string health_tag{};
  std::vector<std::string> catalog_keys{};
};

/// Runs the core on the calling thread until a signal asks it to stop or its parent is gone. Throws NetworkBindRefused,
/// InstallationInUse, or what kept the core from starting.
void serve(const ServeOptions& options);

/// Runs an App on its port and on an event loop of its own. While it listens, the listen file tells other programs the
/// port.
class AnnouncingServer {
 public:
  /// Binds the port and does nothing else, so that a start on a port that is in use fails before it has touched a
  /// database.
  AnnouncingServer(App app, const boost::asio::ip::address& address);

  /// Starts the app, serves until `stop_serving` is called, and closes everything in order. Blocks all that time.
  void run();

  /// Asks the server to stop, and returns at once. Thread-safe.
  void stop_serving();

  loop::Executor executor() { return loop_.executor(); }
  App& app() { return app_; }

 private:
  void listen_on_ipv6();
  awaitable<void> run_app();
  awaitable<void> serve_until_stopped();

  loop::EventLoop loop_;
  App app_;
  http::Server http_;
  bool is_stop_requested_ = false;
  loop::Condition stop_request_;
};

}  // namespace qv_core::api
