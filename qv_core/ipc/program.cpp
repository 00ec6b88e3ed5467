/*
 * Runs an outside program and collects its standard output within limits. One coroutine starts the
 * child on the writing end of a pipe, reads from the other end, waits for the exit and then judges
 * by the exit code. `process` is a local variable, so leaving early destroys it, and that kills
 * the child.
 */
#include "qv_core/ipc/program.hpp"

#include <boost/asio/this_coro.hpp>
#include <stdexcept>

#include "qv_core/ipc/bytes.hpp"
#include "qv_core/ipc/child_process.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::ipc {

awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, Limits limits) {
  const loop::Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<qv_sdk::platform::Pipe> pipe(std::in_place);
  ChildProcess process(executor, {.command = std::move(command),
                                  .environment = platform::own_environment(),
                                  .output = pipe->writing.number(),
                                  .in_background = true,
                                  .most_memory = limits.memory});
  loop::Watched output(executor, std::move(pipe->reading));
  pipe.reset();  // its other end is the program's alone, so that its end is seen
  // Asks for one byte too many: with a limit of 100, a result of 101 bytes shows that the program
  // wrote more than it may.
  auto written = co_await loop::with_limit(read_bytes(output, limits.output + 1), process.worn_out(limits.work));
  if (!written || written->size() > limits.output || !co_await process.wait(loop::after(HARD_KILL_TIMEOUT))) {
    co_return std::nullopt;
  }
  if (process.was_ended()) {
    throw std::runtime_error("the program was ended before its time");
  }
  co_return process.poll() == 0 ? std::move(written) : std::nullopt;
}

}  // namespace qv_core::ipc
