#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "qv_sdk/loop/awaitable.hpp"

namespace qv_sdk::loop {

struct ClosingStep {
  std::string_view name;  ///< what is closed, for the log
  std::function<awaitable<void>()> run;
};

/// Runs all steps in order, also after one has failed: a background task that died days ago must not keep the runs from
/// being stopped. Logs each failure, and throws the first one at the end.
awaitable<void> close_in_order(std::vector<ClosingStep> steps);

}  // namespace qv_sdk::loop
