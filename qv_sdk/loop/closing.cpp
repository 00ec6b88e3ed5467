#include "qv_sdk/loop/closing.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

constexpr Logger LOG("qv_sdk.loop.closing");

}  // namespace

awaitable<void> close_in_order(std::vector<ClosingStep> steps) {
  std::exception_ptr first;
  for (const ClosingStep& step : steps) {
    try {
      co_await step.run();
    } catch (...) {
      LOG.because(std::current_exception()).error("closing {} failed", step.name);
      first = first ? first : std::current_exception();
    }
  }
  if (first) {
    std::rethrow_exception(first);
  }
}

}  // namespace qv_sdk::loop
