#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "qv_core/api/context.hpp"
#include "qv_core/api/router.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/api/spa_files.hpp"

namespace qv_core::api {

/// What stands behind the port: the guards, then the API's routes, then the interface's files, which so can never hide
/// a route.
class App {
 public:
  /// Only looks whether the interface's folder is there.
  explicit App(CoreContext context);

  const CoreContext& context() const { return context_; }

  /// The start hook, on the loop's thread, once the port is this process's: builds the services, and starts them.
  void start(loop::EventLoop& loop, std::uint16_t bound_port);

  /// The stop hook, once no request comes any more.
  awaitable<void> stop() { return services_->close(); }

  // Between the two hooks:
  CoreServices& services() { return *services_; }
  awaitable<http::Response> answer(const http::Request& request);

 private:
  CoreContext context_;
  Router router_;
  std::optional<SpaFiles> spa_;
  std::unique_ptr<CoreServices> services_;
};

}  // namespace qv_core::api
