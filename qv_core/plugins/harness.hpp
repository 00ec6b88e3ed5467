#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/requests.hpp"
#include "qv_core/plugins/collect.hpp"

/// The core's half of one conversation with a worker that is started for it:
///
///   WorkerHarness harness(plugin.manifest, {.home_dir = home, .engines = engines});
///   const JsonArray verdicts = co_await harness.within(harness.probe(urls));
///
/// It can also carry one run to its end, as `collect.hpp` describes.
namespace qv_core::plugins {

inline constexpr RealSeconds DEFAULT_SILENCE_TIMEOUT{30.0};    ///< for any one frame
inline constexpr RealSeconds DEFAULT_QUESTION_TIMEOUT{120.0};  ///< for an answer, however much else the worker says

/// The worker has ended without an answer, or was killed for not coming to one.
class Unanswered : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// For one conversation, and never used again.
std::string fresh_address();

struct HarnessOptions {
  std::string address = fresh_address();
  ipc::RpcHandler rpc_handler{};  ///< without one, every request is refused
  RealSeconds silence_timeout = DEFAULT_SILENCE_TIMEOUT;
  RealSeconds question_timeout = DEFAULT_QUESTION_TIMEOUT;
  std::optional<std::filesystem::path> home_dir{};  ///< these two go with each question, and not with a run
  std::optional<std::filesystem::path> catalog_dir{};
  std::reference_wrapper<engines::Leases> engines = engines::NO_ENGINES;
  loop::Pool* pool = nullptr;  ///< as in `ipc::SessionOptions`
};

/// One task uses it at a time. All that talks to the worker does so inside `within`, and fails as a session does.
class WorkerHarness {
 public:
  explicit WorkerHarness(std::shared_ptr<const qv_sdk::Manifest> manifest, HarnessOptions options = {});

  /// Starts a worker, and then awaits `conversation`. However that ends, its cancelling included, the worker is gone
  /// and its engines are given back before this does.
  awaitable<void> within(awaitable<void> conversation);

  template <class Answer>
  awaitable<Answer> within(awaitable<Answer> conversation) {
    std::optional<Answer> answer;
    co_await within(loop::keep_in(answer, std::move(conversation)));
    co_return *std::move(answer);
  }

  /// Throws std::logic_error outside `within`.
  ipc::WorkerSession& session();

  // The questions. They answer the worker's requests meanwhile, and pass over all else that it says. Beyond the
  // failures of a session, they throw Unanswered and UnknownMessageClass.

  /// The verdicts as they came: match them to the addresses by their "url".
  awaitable<qv_sdk::text::JsonArray> probe(std::vector<std::string> urls);
  awaitable<qv_sdk::text::JsonObject> ask_about(std::string url, qv_sdk::text::JsonObject answers = {},
                                                bool wizard = false);
  awaitable<qv_sdk::text::JsonObject> searches();

  // A run.

  /// Fills in the plug-in's `state_dir`.
  void start(qv_sdk::commands::Start order);
  void stop() { session().send_unless_gone(qv_sdk::commands::Stop()); }
  awaitable<RunResult> collect(OnRecord on_record = {});

 private:
  /// `name` is what a failure calls the question.
  template <class Command>
  awaitable<qv_sdk::text::JsonObject> ask(Command question, std::string request_id, const char* name);
  awaitable<qv_sdk::text::JsonObject> answer_to(std::string request_id, const char* name);

  std::shared_ptr<const qv_sdk::Manifest> manifest_;
  HarnessOptions options_;
  std::optional<ipc::WorkerSession> session_;
};

}  // namespace qv_core::plugins
