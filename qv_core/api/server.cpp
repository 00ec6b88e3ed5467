/*
 * Runs the core at a loopback address until it is told to stop. `serve` vets the host and claims
 * the installation before it builds the App and the server, whose constructor binds the port. A
 * signal or the closed pipe of the parent leads to `stop_serving`, which sets a flag on the loop
 * and wakes `serve_until_stopped`. That then withdraws the listen file and ends the tools, after
 * which `run_app` stops the HTTP server and the App, in this order.
 */
#include "qv_core/api/server.hpp"

#include <fmt/core.h>

#include <boost/asio/post.hpp>
#include <boost/asio/signal_set.hpp>
#include <csignal>
#include <iostream>

#include "qv_core/api/installation.hpp"
#include "qv_core/mcp/listen.hpp"
#include "qv_core/parent.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/token.hpp"
#include "qv_sdk/addresses.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/platform/memory.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/sealing.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::api {
namespace {

namespace asio = boost::asio;

constexpr qv_sdk::Logger LOG("qv_core.api.server");

App build_default_app(const ServeOptions& options) {
  CorePaths paths = CorePaths::resolve(options.install_dir, {.portable_root = options.portable_root});
  // Has to come before the return statement, which moves `paths` away.
  std::string token = ensure_token(paths.install_dir);
  return App({std::move(paths), std::move(token), options.port, options.spa_dir, qv_sdk::own_key_file(),
              options.health_tag, options.catalog_keys});
}

/// Leaves most file descriptors to databases and workers. A connection may need a second one, for the file that it
/// sends.
std::size_t max_connections() { return std::min(platform::descriptor_limit() / 4, http::Limits().connections); }

}  // namespace

asio::ip::address check_bind_host(std::string_view host) {
  constexpr std::string_view RULE = "only loopback is allowed until authentication exists";
  if (host == "localhost") {
    return asio::ip::address_v4::loopback();
  }
  if (!qv_sdk::is_ipv4_literal(host) && !qv_sdk::is_ipv6_literal(host)) {
    throw NetworkBindRefused(fmt::format("refusing to bind to {}: {}", qv_sdk::text::quote(host), RULE));
  }
  const asio::ip::address address = asio::ip::make_address(host);
  if (!address.is_loopback()) {
    throw NetworkBindRefused(
        fmt::format("refusing to bind to {}: {}. A network bind needs the deferred authentication first.", host, RULE));
  }
  return address;
}

void serve(const ServeOptions& options) {
  const asio::ip::address address = check_bind_host(options.host);
  // The real path makes two spellings of one folder, such as one through a link, count as the same
  // installation. The claim precedes `build_default_app`, which gets the token from that folder.
  claim_installation(qv_sdk::platform::real_path(expand_home(options.install_dir)));
  App app = build_default_app(options);
  std::optional<ParentPipe> parent = options.exit_with_parent ? std::optional(pipe_from_stdin()) : std::nullopt;
  // Precedes the server, whose constructor takes its connection limit from `descriptor_limit()`:
  // with 1024 descriptors it allows at most 256 connections.
  platform::raise_descriptor_limit();
  qv_sdk::platform::keep_freed_memory();
  AnnouncingServer server(std::move(app), address);

  // Declared after `server`, so that its destructor joins the thread while the callback's `server`
  // still exists.
  const std::jthread parent_watch =
      parent ? end_when_pipe_closes(*std::move(parent), [&] { server.stop_serving(); }) : std::jthread();
  asio::signal_set signals(server.executor(), SIGINT, SIGTERM);
  signals.async_wait([&](const boost::system::error_code& error, int signal) {
    if (!error) {
      LOG.info("told to stop by {} — shutting down", signal == SIGINT ? "SIGINT" : "SIGTERM");
      server.stop_serving();
    }
  });

  // The port is bound by now. Without the flush, a program that reads this through a pipe could
  // wait for it until the buffer is full.
  std::cout << "Quivane core on http://" << http::authority(options.host, options.port) << '\n'
            << "access token in " << token_path(options.install_dir).string() << '\n'
            << std::flush;
  server.run();
}

AnnouncingServer::AnnouncingServer(App app, const asio::ip::address& address)
    : app_(std::move(app)),
      http_(loop_.executor(), {address, app_.context().port}, std::bind_front(&App::answer, &app_),
            {.connections = max_connections()}) {
  if (address != asio::ip::address_v6::loopback()) {
    listen_on_ipv6();
  }
}

/// Listens at ::1 too. That is where a browser looks for a name below "localhost" first, and it would hand the token in
/// its address to any other program that listens there. On a machine without IPv6, no program can.
void AnnouncingServer::listen_on_ipv6() {
  try {
    http_.listen_at(asio::ip::address_v6::loopback());
  } catch (const std::system_error& refusal) {
    if (refusal.code() != std::errc::address_not_available &&
        refusal.code() != std::errc::address_family_not_supported) {
      LOG.warning("{}; by a name, a browser would hand the token to the program there: enter by the printed address",
                  refusal.what());
    }
  }
}

void AnnouncingServer::run() { loop_.run(run_app()); }

void AnnouncingServer::stop_serving() {
  // The parent's watcher calls from a thread of its own. Posting leaves the plain bool to the
  // loop's thread, so it needs no lock.
  asio::post(loop_.executor(), [this] {
    is_stop_requested_ = true;
    stop_request_.notify();
  });
}

awaitable<void> AnnouncingServer::run_app() {
  app_.start(loop_, http_.port());
  const auto stop_app = [this] { return app_.stop(); };
  // The nesting stops the HTTP server before the App, since its requests are answered by `app_`.
  co_await loop::finally(serve_until_stopped(), [&] { return loop::finally(http_.stop(), stop_app); });
  LOG.info("the core has stopped");
}

awaitable<void> AnnouncingServer::serve_until_stopped() {
  const std::filesystem::path& install_dir = app_.context().paths.install_dir;
  // Comes before the announcement, so that a program that reads the listen file finds a server
  // that accepts.
  http_.accept();
  try {
    mcp::listen::announce(install_dir, http_.port());
  } catch (const std::filesystem::filesystem_error&) {
    LOG.because(std::current_exception())
        .warning("core-listen not written; AI apps will see the program as not running");
  }
  LOG.info("listening on http://{}; the access token is in {}",
           http::authority(http_.endpoint().address().to_string(), http_.port()), token_path(install_dir).string());
  co_await stop_request_.wait([this] { return is_stop_requested_; });
  mcp::listen::withdraw(install_dir);
  app_.services().stop_tools();
}

}  // namespace qv_core::api
