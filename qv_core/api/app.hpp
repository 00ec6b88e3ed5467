#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

#include "qv_core/api/context.hpp"
#include "qv_core/api/router.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::api {

/// Serves the interface's built files. The interface is one page that draws every screen itself, so a path without a
/// file gets that page. A path with an extension doesn't, otherwise a broken build would look like one that does
/// nothing.
class SpaFiles {
 public:
  /// Throws std::runtime_error unless `folder` is a folder: a core that shows nothing should not seem to have started.
  explicit SpaFiles(std::filesystem::path folder);

  awaitable<http::Response> handle(const http::Request& request, loop::ThreadPool& pool) const;

 private:
  std::filesystem::path folder_;
};

/// Handles every request that reaches the port. The guards come first, then the API's routes, then the interface's
/// files, so that a file can never hide a route.
class App {
 public:
  /// Starts nothing. Throws std::runtime_error if the interface's folder is missing.
  explicit App(CoreContext context);

  const CoreContext& context() const { return context_; }

  /// Builds and starts the services. To be called once, on the loop's thread, when the port is bound.
  void start(loop::EventLoop& loop, std::uint16_t bound_port);

  /// Closes the services. To be called once, when the server takes no more requests.
  awaitable<void> stop() { return services_->close(); }

  // Only between `start` and `stop`:
  CoreServices& services() { return *services_; }
  awaitable<http::Response> answer(const http::Request& request);

 private:
  CoreContext context_;
  Router router_;
  std::optional<SpaFiles> spa_;
  std::unique_ptr<CoreServices> services_;
};

}  // namespace qv_core::api
