#include "qv_core/engines/check_process.hpp"

#include <fmt/core.h>

#include <boost/asio/this_coro.hpp>

#include "qv_core/ipc/bytes.hpp"
#include "qv_core/ipc/child_process.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::engines {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::platform::Pipe;

/// In bytes. A refusal holds an engine's own words, which may be many. What comes before it is of no use.
constexpr std::size_t MAX_OUTPUT_SIZE = 256 << 10;

/// In code points. Each check of a plug-in's engines reads all its reasons again.
constexpr std::size_t MAX_REASON_LENGTH = 2000;

/// How long to wait for output after the process has ended. A program that it has started in a session of its own may
/// hold the pipes open for ever.
constexpr RealSeconds OUTPUT_TIMEOUT{5.0};

awaitable<void> until_ended_or_silent(ipc::ChildProcess& process, loop::Deadline deadline) {
  if (co_await process.wait(deadline)) {
    co_await loop::sleep(OUTPUT_TIMEOUT);
  }
}

}  // namespace

awaitable<FinishedCheck> run_check(std::vector<std::string> command, platform::Environment environment,
                                   RealSeconds timeout) {
  const loop::Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<Pipe> output_pipe(std::in_place);
  std::optional<Pipe> error_pipe(std::in_place);
  ipc::ChildProcess process(executor, {.command = std::move(command),
                                       .environment = std::move(environment),
                                       .output = output_pipe->writing.number(),
                                       .errors = error_pipe->writing.number(),
                                       .in_background = true});
  loop::AsyncDescriptor output(executor, std::move(output_pipe->reading));
  loop::AsyncDescriptor errors(executor, std::move(error_pipe->reading));
  output_pipe.reset();  // only the process holds the other ends now, so that its end is seen
  error_pipe.reset();

  FinishedCheck finished{};
  const loop::Deadline deadline = loop::after(timeout);
  std::vector<awaitable<void>> reading;
  reading.push_back(ipc::read_last(output, finished.output, MAX_OUTPUT_SIZE));
  reading.push_back(ipc::read_last(errors, finished.errors, MAX_OUTPUT_SIZE));
  co_await loop::with_limit(loop::when_all(std::move(reading)), until_ended_or_silent(process, deadline));
  if (!co_await process.wait(deadline)) {
    co_await ipc::force_kill_process(process);
    throw CheckTimedOut(fmt::format("no end within {} s", timeout.count()));
  }
  finished.code = process.poll().value();
  finished.output = text::replace_invalid(finished.output);
  finished.errors = text::replace_invalid(finished.errors);
  co_return finished;
}

Refusal refusal_in(std::string_view output) {
  output = text::trim(output);
  try {
    const text::Json line = text::read_json(text::after_last(output, "\r\n"));
    const auto* const kind = line["kind"].get_if<std::string>();
    const auto* const reason = line["reason"].get_if<std::string>();
    if (kind != nullptr && reason != nullptr) {
      return {.kind = *kind,
              .reason = std::string(text::truncated(*reason, MAX_REASON_LENGTH)),
              .other = text::text_or_empty(line["other"])};
    }
  } catch (const text::JsonError&) {  // it has written something else  NOLINT(bugprone-empty-catch)
  }
  return {.kind = "unknown", .reason = std::string(tail(output))};
}

std::string_view tail(std::string_view text, std::size_t max_length) {
  const std::size_t length = text::length(text);
  return length <= max_length ? text : text.substr(text::truncated(text, length - max_length).size());
}

}  // namespace qv_core::engines
