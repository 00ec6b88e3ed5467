#include "qv_core/api/router.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/api/services.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::api {
namespace {

using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;

const auto ECHO = [](const Call& /*call*/, const auto&... values) { return Json(JsonArray{Json(values)...}); };

const Router ROUTER = {
    Route("GET", "/things", ECHO, Query<>{"key"}, Query<std::int64_t>{"limit", 200}, OptionalQuery<bool>{"seen"}),
    Route("POST", "/things", ECHO, Body()).with_status(201),
    Route("POST", "/things/{key}/parts/{name}", ECHO, Path<std::int64_t>{"key"}, Path<>{"name"}, OptionalBody()),
};

awaitable<std::string> respond(const Call& call) {
  http::Response response{0};
  try {
    if (auto routed = ROUTER.dispatch(call)) {
      response = co_await *std::move(routed);
    }
  } catch (const http::HttpError& refusal) {
    response.status = refusal.status();
  }
  co_return std::to_string(response.status) + response.body;
}

TEST(Router, ParametersAndErrors) {
  const std::string long_body = fmt::format(R"({{"a":["{}"]}})", std::string(100'000, 'x'));
  const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
      {"GET", "/api/things?key=", "", R"(200["",200,null])"},
      {"GET", "/api/things?key=a+b%26&limit=1&limit=-5&seen=True", "", R"(200["a b&",-5,true])"},
      {"GET", "/api/things?key=a&seen=0", "", R"(200["a",200,false])"},
      {"GET", "/api/things", "", "422"},
      {"GET", "/api/things?key=a&limit=1.5", "", "422"},
      {"GET", "/api/things?key=a&limit=9223372036854775808", "", "422"},
      {"GET", "/api/things?key=a&seen=perhaps", "", "422"},
      {"POST", "/api/things", R"({"a": [1]})", R"(201[{"a":[1]}])"},
      {"POST", "/api/things", long_body, "201[" + long_body + "]"},
      {"POST", "/api/things", "", "422"},
      {"POST", "/api/things", "[]", "422"},
      {"POST", "/api/things", "{", "422"},
      {"POST", "/api/things", R"({"a": NaN})", "422"},
      {"POST", "/api/things/7/parts/%C3%A9", "", R"(200[7,"é",null])"},
      {"POST", "/api/things/7/parts/a", "{}", R"(200[7,"a",{}])"},
      {"POST", "/api/things/7/parts/a", "1", "422"},
      {"POST", "/api/things/icon/parts/a", "", "422"},
      // Requests that no route takes:
      {"DELETE", "/api/things", "", "0"},
      {"GET", "/things?key=a", "", "0"},
      {"GET", "/api/things/?key=a", "", "0"},
      {"POST", "/api/things/7/parts/", "", "0"},
      {"POST", "/api/things/7/parts/a/b", "", "0"},
  };
  const TemporaryFolder folder;
  loop::EventLoop loop;
  const CoreContext context{CorePaths::resolve(folder.path()), "token", 0};
  CoreServices services(loop, context);
  loop.run([&]() -> awaitable<void> {
    for (const auto& [method, target, body, expected] : cases) {
      const http::Request request{
          method, http::Target(target), {}, [&](auto) -> awaitable<std::string> { co_return body; }};
      const std::string actual = co_await respond({request, context, services});
      EXPECT_EQ(actual, expected) << method << ' ' << target << ' ' << body;
    }
  }());
}

}  // namespace
}  // namespace qv_core::api
