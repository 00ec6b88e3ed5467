/*
 * Runs closing steps one after another, and holds back the first exception until all have had
 * their turn.
 */
#include "qv_sdk/loop/closing.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

constexpr Logger LOG("qv_sdk.loop.closing");

}  // namespace

// `steps` is taken by value, so the coroutine owns the functions while it is suspended in one.
awaitable<void> close_in_order(std::vector<ClosingStep> steps) {
  std::exception_ptr first_failure;
  for (const ClosingStep& step : steps) {
    try {
      co_await step.run();
    } catch (...) {
      LOG.because(std::current_exception()).error("closing {} failed", step.name);
      first_failure = first_failure ? first_failure : std::current_exception();
    }
  }
  if (first_failure) {
    std::rethrow_exception(first_failure);
  }
}

}  // namespace qv_sdk::loop
