/*
 * Runs closing steps one at a time in the given order, even after one fails.
 */
#include "qv_core/closing.hpp"

#include "qv_sdk/logger.hpp"

namespace qv_core {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.closing");

}  // namespace

awaitable<void> close_in_order(std::vector<ClosingStep> steps) {
  std::exception_ptr first;
  for (const ClosingStep& step : steps) {
    try {
      co_await step.run();
    } catch (...) {
      LOG.because(std::current_exception()).error("closing {} failed", step.name);
      // Keeps the first failure for the caller; later ones are only logged.
      first = first ? first : std::current_exception();
    }
  }
  if (first) {
    std::rethrow_exception(first);
  }
}

}  // namespace qv_core
