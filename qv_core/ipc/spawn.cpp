#include "qv_core/ipc/spawn.hpp"

#include <fmt/format.h>

#include "qv_core/frozen.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/platform/program.hpp"
#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::ipc {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Descriptor;
using qv_sdk::platform::Pipe;

constexpr qv_sdk::Logger LOG("qv_core.ipc.spawn");

/// Returns the folder of the outside programs that ship with the core, if there is one.
std::optional<fs::path> bundled_tools_dir() {
  const fs::path folder = dist_dir() / TOOLS_DIR;
  std::error_code unknown;
  return fs::is_directory(folder, unknown) ? std::optional(folder) : std::nullopt;
}

Environment worker_environment(Environment extra, int reading, int writing) {
  Environment variables = environment_for_plugins(std::move(extra));
  variables[qv_sdk::QV_IPC_READ_FD_ENV] = std::to_string(reading);
  variables[qv_sdk::QV_IPC_WRITE_FD_ENV] = std::to_string(writing);
  return variables;
}

}  // namespace

Environment environment_for_plugins(Environment extra) {
  Environment variables = std::move(extra);
  variables.merge(platform::own_environment());
  variables["PYTHONIOENCODING"] = "utf-8";  // which the drain expects
  variables["PATH"] = with_bundled_tools(variables["PATH"], bundled_tools_dir());
  return variables;
}

Command python_worker_command(const fs::path& script) { return {executable(), std::string(RUN_WORKER), script}; }

std::string with_bundled_tools(std::string_view path_value, const std::optional<fs::path>& tools) {
  const std::string entry = tools.value_or("").string();
  // A folder with the separator in its name would be read as two other folders, one of them relative.
  if (!tools || text::contains(entry, platform::PATH_SEPARATOR)) {
    return std::string(path_value);
  }
  std::vector<std::string_view> entries = text::split(path_value, platform::PATH_SEPARATOR);
  std::erase(entries, "");
  if (!entries.empty() && entries.front() == entry) {
    return std::string(path_value);
  }
  std::erase(entries, entry);
  entries.insert(entries.begin(), entry);
  return fmt::to_string(fmt::join(entries, platform::PATH_SEPARATOR));
}

WorkerProcess::WorkerProcess(const loop::Executor& executor, const platform::Launch& launch, Descriptor writing,
                             Descriptor reading)
    : writer(executor, std::move(writing)), reader(executor, std::move(reading)), process(executor, launch, [this] {
        writer.close();
        reader.end_when_empty();
      }) {}

void WorkerProcess::close() {
  writer.close();
  reader.close();
}

std::unique_ptr<WorkerProcess> spawn_worker(const loop::Executor& executor, Command command, Environment env_extra) {
  // This scope closes the core's copies of the child's ends, or the core wouldn't see when the child closes them.
  Pipe to_child;
  Pipe from_child;
  Pipe output;
  Pipe errors;
  const platform::Launch launch{
      .command = std::move(command),
      .environment = worker_environment(std::move(env_extra), to_child.reading.number(), from_child.writing.number()),
      .output = output.writing.number(),
      .errors = errors.writing.number(),
      .inherited = {to_child.reading.number(), from_child.writing.number()}};
  auto worker =
      std::make_unique<WorkerProcess>(executor, launch, std::move(to_child.writing), std::move(from_child.reading));
  worker->output.push_back({"stdout", std::move(output.reading)});
  worker->output.push_back({"stderr", std::move(errors.reading)});
  return worker;
}

WorkerSilent::WorkerSilent(std::int64_t pid, RealSeconds timeout)
    : std::runtime_error(fmt::format("worker pid={} said nothing within {}s and was killed", pid,
                                     text::write_real(timeout.count()))) {}

awaitable<std::optional<qv_sdk::Message>> read_message_async(WorkerProcess& worker, std::optional<RealSeconds> timeout,
                                                             loop::ThreadPool* pool) {
  if (!co_await worker.reader.wait(timeout ? loop::after(*timeout) : loop::NEVER)) {
    worker.reader.discard_rest();
    co_await force_kill_process(worker.process);
    throw WorkerSilent(worker.pid(), *timeout);
  }
  try {
    if (pool != nullptr && worker.reader.is_large()) {
      co_return co_await pool->run([body = worker.reader.take_body()] { return qv_sdk::decode_body(body); });
    }
    co_return worker.reader.read_message();
  } catch (const qv_sdk::EndOfStream&) {
    co_return std::nullopt;
  } catch (const qv_sdk::TruncatedFrame& error) {
    LOG.warning("the last frame of worker pid={} is lost: {}", worker.pid(), error.what());
    worker.reader.close();
    co_return std::nullopt;
  }
}

}  // namespace qv_core::ipc
