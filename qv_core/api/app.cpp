#include "qv_core/api/app.hpp"

#include "qv_core/api/routes.hpp"
#include "qv_core/api/security.hpp"
#include "qv_sdk/loop/ending.hpp"

namespace qv_core::api {
namespace {

bool only_reads(const http::Request& request) { return request.method == "GET" || request.method == "HEAD"; }

}  // namespace

App::App(CoreContext context) : context_(std::move(context)), router_(build_router()), spa_(context_.spa_dir) {}

void App::start(loop::EventLoop& loop, std::uint16_t bound_port) {
  context_.port = bound_port;
  services_ = std::make_unique<CoreServices>(loop, context_);
  services_->start(loop.executor());
}

awaitable<http::Response> App::answer(const http::Request& request) {
  if (auto refusal = guard(request, context_.token, context_.port)) {
    co_return *std::move(refusal);
  }
  const Call call{request, context_, *services_};
  if (auto routed = router_.dispatch(call)) {
    if (only_reads(request)) {
      co_return co_await *std::move(routed);
    }
    // The response leaves only when the change is on the disk, so that no power cut undoes what a client was told.
    co_return co_await loop::finally(*std::move(routed), [this] { return services_->until_durable(); });
  }
  if (spa_) {
    co_return co_await spa_->answer(request, services_->pool);
  }
  throw http::HttpError(404, "Not Found");
}

}  // namespace qv_core::api
