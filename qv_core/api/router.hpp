#pragma once

#include <concepts>
#include <cstdint>
#include <exception>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

#include "qv_core/api/parameters.hpp"
#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"

namespace qv_core::api {

struct CoreContext;
class CoreServices;

/// The maximum size of a body that a route declares. It has room for the keys of every file of a large project.
inline constexpr std::uint64_t BODY_LIMIT = 16UL * 1024 * 1024;

/// A handler's first argument, and its only access to the core.
struct Call {
  const http::Request& request;
  const CoreContext& context;
  CoreServices& services;
};

/// Throws the http::HttpError for a subsystem's refusal, so that no handler needs a `catch`. Rethrows any other
/// `failure`: an HttpError keeps its status, and everything else ends as a 500. Defined in `refusals.cpp`, which knows
/// the subsystems.
[[noreturn]] void throw_as_http(const std::exception_ptr& failure);

/// One line of the route table.
///
/// The handler takes the call, then one value for each of the `parameters`. It may be a plain function, which nothing
/// interrupts, or a coroutine. It returns an http::Response, or JSON, which is written in the pool if it is long. It
/// doesn't catch what a subsystem throws, since `throw_as_http` turns that into a response. For a refusal of its own it
/// throws http::HttpError.
class Route {
 public:
  template <class Handler, class... Parameters>
  Route(std::string_view method, std::string_view path, Handler handler, const Parameters&... parameters)
      : method_(method),
        path_(path),
        takes_body_(((std::same_as<Parameters, Body> || std::same_as<Parameters, OptionalBody>) || ...)),
        run_([=](const Call& call, [[maybe_unused]] RequestParameters& raw) -> awaitable<HandlerResult> {
          std::tuple arguments{std::cref(call), parameters.bind(raw)...};
          auto result = std::apply(handler, std::move(arguments));
          if constexpr (requires { result.await_resume(); }) {
            co_return co_await std::move(result);
          } else {
            co_return std::move(result);
          }
        }) {}

  /// Sets the status for the handler's JSON. The default is 200.
  Route with_status(unsigned status) && {
    status_ = status;
    return std::move(*this);
  }

  /// Cancels the handler as soon as nobody waits for its response any more. Only for handlers that leave nothing half
  /// done wherever they are cancelled.
  Route cancel_on_disconnect() && {
    cancels_on_disconnect_ = true;
    return std::move(*this);
  }

  /// Returns the request's parameters without its body, or `std::nullopt` if this route doesn't match. `path` is what
  /// follows the API's prefix.
  std::optional<RequestParameters> match(const http::Request& request, std::string_view path) const;

  awaitable<http::Response> handle(const Call& call, RequestParameters raw) const;

 private:
  using HandlerResult = std::variant<http::Response, qv_sdk::text::Json>;

  std::string_view method_;
  std::string_view path_;
  bool takes_body_;
  bool cancels_on_disconnect_ = false;
  unsigned status_ = 200;
  std::function<awaitable<HandlerResult>(const Call&, RequestParameters&)> run_;
};

class Router {
 public:
  Router(std::initializer_list<Route> routes) : routes_(routes) {}

  /// Returns the response of the first route with the request's method and path, or `std::nullopt` if there is none.
  std::optional<awaitable<http::Response>> dispatch(const Call& call) const;

 private:
  std::vector<Route> routes_;
};

}  // namespace qv_core::api
