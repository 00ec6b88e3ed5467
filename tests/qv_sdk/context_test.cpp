#include "qv_sdk/context.hpp"

#include <gmock/gmock.h>

#include <future>

namespace qv_sdk {
namespace {

using namespace std::chrono_literals;

TEST(RunContext, WaitsForTheCoreBeyondAPluginsLimitUntilAStop) {
  const auto buffer = std::make_shared<OutboundBuffer>();
  RunContext context(buffer, "run-1", 0.1s);
  EXPECT_THROW(context.call("m", {}), RpcError);
  buffer->take();

  const auto ask = [&] { return context.call_patiently("m", {}); };
  auto answer = std::async(std::launch::async, ask);
  EXPECT_EQ(answer.wait_for(SIGN_OF_LIFE + 0.5s), std::future_status::timeout);
  EXPECT_EQ(buffer->take().size(), 2) << "the request, and one sign of life";
  context.resolve("r-2", 5, {});
  EXPECT_EQ(answer.get(), text::Json(5));

  answer = std::async(std::launch::async, ask);
  EXPECT_EQ(answer.wait_for(100ms), std::future_status::timeout);
  context.request_stop();
  EXPECT_EQ(answer.wait_for(2s), std::future_status::ready);
  EXPECT_THROW(answer.get(), Stopped);
}

}  // namespace
}  // namespace qv_sdk
