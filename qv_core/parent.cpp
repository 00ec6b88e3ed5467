/*
 * Blocks a thread on the parent's pipe, whose end is the sign that the parent is gone.
 */
#include "qv_core/parent.hpp"

#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.parent");

}  // namespace

ParentPipe pipe_from_stdin() {
  ParentPipe pipe;
  LOG.info("the parent's pipe moved off stdin to descriptor {}", pipe.descriptor());
  return pipe;
}

std::jthread end_when_pipe_closes(ParentPipe pipe, std::function<void()> on_gone) {
  // Destroying a std::jthread requests the stop and then joins, so the read must heed `stop`. The
  // thread's function owns the pipe.
  return std::jthread([pipe = std::move(pipe), on_gone = std::move(on_gone)](const std::stop_token& stop) {
    qv_sdk::platform::name_this_thread("qv-parent-watch");
    if (pipe.read_to_end(stop)) {
      LOG.info("the process that started the core is gone — shutting down");
      on_gone();
    }
  });
}

}  // namespace qv_core
