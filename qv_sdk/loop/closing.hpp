#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "qv_sdk/loop/awaitable.hpp"

namespace qv_sdk::loop {

struct ClosingStep {
  std::string_view name;  ///< of what it closes, for the log
  std::function<awaitable<void>()> run;
};

/// Runs every step, one after the other, whatever became of those before it: a loop that died days ago must not keep
/// the runs from being stopped. Each failure is logged, and the first is thrown at the end.
awaitable<void> close_in_order(std::vector<ClosingStep> steps);

}  // namespace qv_sdk::loop
