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

/// Starts a worker for one conversation, such as a question to its plug-in, and ends it afterwards:
///
///   WorkerHarness harness(plugin.manifest, {.home_dir = home, .engines = engines});
///   const JsonArray verdicts = co_await harness.within(harness.probe(urls));
///
/// A conversation may also be a whole run, as `collect.hpp` describes.
namespace qv_core::plugins {

inline constexpr RealSeconds DEFAULT_SILENCE_TIMEOUT{30.0};    ///< for any one frame
inline constexpr RealSeconds DEFAULT_QUESTION_TIMEOUT{120.0};  ///< for an answer, however much else the worker says

/// The worker ended without an answer, or was killed because it gave none in time.
class QuestionFailed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns a random address, for one conversation.
std::string random_address();

struct HarnessOptions {
  std::string address = random_address();
  ipc::RpcHandler rpc_handler{};  ///< without one, every request is refused
  RealSeconds silence_timeout = DEFAULT_SILENCE_TIMEOUT;
  RealSeconds question_timeout = DEFAULT_QUESTION_TIMEOUT;
  std::optional<std::filesystem::path> home_dir{};  ///< these two go with each question, and not with a run
  std::optional<std::filesystem::path> catalog_dir{};
  std::reference_wrapper<engines::Leases> engines = engines::NO_ENGINES;
  loop::ThreadPool* pool = nullptr;  ///< as in `ipc::SessionOptions`
};

/// One conversation with a plug-in's worker, for one task at a time. All that talks to the worker must run inside
/// `within`, and throws as an `ipc::WorkerSession` does.
class WorkerHarness {
 public:
  explicit WorkerHarness(std::shared_ptr<const qv_sdk::Manifest> manifest, HarnessOptions options = {});

  /// Starts a worker, and then awaits `conversation`. However that ends, even if it is cancelled, the worker is ended
  /// and the lease of its engines is released before this returns or throws.
  awaitable<void> within(awaitable<void> conversation);

  template <class Answer>
  awaitable<Answer> within(awaitable<Answer> conversation) {
    std::optional<Answer> answer;
    co_await within(loop::store_result(answer, std::move(conversation)));
    co_return *std::move(answer);
  }

  /// Throws std::logic_error outside `within`.
  ipc::WorkerSession& session();

  // Questions to the plug-in. They answer the worker's requests meanwhile, and ignore everything else that it says.
  // Besides what a session throws, they throw QuestionFailed and UnknownMessageClass.

  /// Returns the verdicts as the plug-in sent them, in any order: match them to the addresses by their "url".
  awaitable<qv_sdk::text::JsonArray> probe(std::vector<std::string> urls);
  awaitable<qv_sdk::text::JsonObject> ask_about(std::string url, qv_sdk::text::JsonObject answers = {},
                                                bool wizard = false);
  awaitable<qv_sdk::text::JsonObject> searches();

  // A run.

  /// Sends the order, with the plug-in's `state_dir` filled in.
  void start(qv_sdk::commands::Start order);
  void stop() { session().send_unless_gone(qv_sdk::commands::Stop()); }
  awaitable<RunResult> collect(OnRecord on_record = {});

 private:
  /// `name` stands for the question in the text of an exception.
  template <class Command>
  awaitable<qv_sdk::text::JsonObject> ask(Command question, std::string request_id, const char* name);
  awaitable<qv_sdk::text::JsonObject> wait_for_answer(std::string request_id, const char* name);

  std::shared_ptr<const qv_sdk::Manifest> manifest_;
  HarnessOptions options_;
  std::optional<ipc::WorkerSession> session_;
};

}  // namespace qv_core::plugins
