#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/engines/pack.hpp"
#include "qv_core/platform/environment.hpp"
#include "qv_core/support/loop.hpp"

/// The process that checks an engine, as the core sees it: an engine's code runs in there, and may do anything.
namespace qv_core::engines {

/// One that has ended by itself.
struct FinishedCheck {
  int code;            ///< or minus the signal that ended it
  std::string output;  ///< the last that it wrote, in sound UTF-8
  std::string errors;
};

/// It came to no end in its time, and was ended.
class Hung : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Runs it in the background. Whatever it has started ends with it, and it ends when the task that waits
/// is cancelled. Throws Hung, and a std::system_error for a process that can't be started.
awaitable<FinishedCheck> run_check(std::vector<std::string> command, platform::Environment environment,
                                   RealSeconds timeout);

/// The refusal that the process has written as its last line. Without such a line the kind is "unknown", and the reason
/// what it wrote last. An engine's own words may be endless, so only some of them are taken.
Refusal refusal_in(std::string_view output);

/// The last so many code points.
std::string_view tail(std::string_view text, std::size_t most = 500);

}  // namespace qv_core::engines
