/*
 * Checks the three ways in which a request of a RunContext can end: by its timeout, by a reply
 * from another thread, or by a stop.
 */
#include "qv_sdk/context.hpp"

#include <gmock/gmock.h>

#include <future>

namespace qv_sdk {
namespace {

using namespace std::chrono_literals;

TEST(RunContext, RequestTimeoutAndStop) {
  const auto buffer = std::make_shared<OutboundBuffer>();
  RunContext context(buffer, "run-1", 0.1s);
  EXPECT_THROW(context.call("m", {}), RpcError);
  // Removes the frame of the timed-out request, so that the count below covers only the second
  // one.
  buffer->take();

  const auto send_request = [&] { return context.call_without_timeout("m", {}); };
  auto reply = std::async(std::launch::async, send_request);
  EXPECT_EQ(reply.wait_for(KEEP_ALIVE_INTERVAL + 0.5s), std::future_status::timeout);
  EXPECT_EQ(buffer->take().size(), 2) << "the request, and one sign of life";
  // The timed-out call used up the first number, so this request is "r-2".
  context.resolve("r-2", 5, {});
  EXPECT_EQ(reply.get(), text::Json(5));

  reply = std::async(std::launch::async, send_request);
  EXPECT_EQ(reply.wait_for(100ms), std::future_status::timeout);
  context.request_stop();
  EXPECT_EQ(reply.wait_for(2s), std::future_status::ready);
  EXPECT_THROW(reply.get(), Stopped);
}

}  // namespace
}  // namespace qv_sdk
