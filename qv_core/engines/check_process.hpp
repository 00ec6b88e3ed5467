#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/engines/pack.hpp"
#include "qv_core/platform/environment.hpp"
#include "qv_core/support/loop.hpp"

/// Runs the process that checks an engine. The engine's code runs in there, and may do anything.
namespace qv_core::engines {

/// The result of a process that has ended by itself.
struct FinishedCheck {
  int code;            ///< exit code, or minus the number of the signal that ended it
  std::string output;  ///< end of its standard output, in valid UTF-8
  std::string errors;
};

/// The process didn't end in time, and was killed.
class CheckTimedOut : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Runs a command with the processor time that the core and its workers leave, and returns once it has ended. The
/// process is killed if it takes longer than `timeout`, or if the waiting task is cancelled. The programs that it has
/// started end with it, unless they have left its process group. Throws CheckTimedOut, and a std::system_error if it
/// can't be started.
awaitable<FinishedCheck> run_check(std::vector<std::string> command, platform::Environment environment,
                                   RealSeconds timeout);

/// Returns the refusal that the process has written as its last line. Without such a line, the kind is "unknown", and
/// the reason is the end of the output. Long reasons are cut: they may hold an engine's own words, which may be
/// endless.
Refusal refusal_in(std::string_view output);

/// Returns the last `max_length` code points of `text`.
std::string_view tail(std::string_view text, std::size_t max_length = 500);

}  // namespace qv_core::engines
