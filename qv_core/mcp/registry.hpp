#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/mcp/argument_schema.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/tools/answer.hpp"
#include "qv_sdk/tools/declaration.hpp"

namespace qv_core::plugins {
class ToolWorker;
class ToolWorkers;
}  // namespace qv_core::plugins

namespace qv_core::mcp {

using qv_sdk::tools::Audience;

/// Handles a call of one of the core's own tools. Throws ToolError to refuse it.
using CoreHandler = std::function<awaitable<qv_sdk::tools::ToolResult>(qv_sdk::text::JsonObject arguments)>;

struct CoreTool {
  qv_sdk::tools::ToolDeclaration declaration;
  CoreHandler handler;
};

/// A tool that can be called.
struct Registered {
  qv_sdk::tools::ToolDeclaration declaration;
  ArgumentSchema schema;
  std::shared_ptr<const qv_sdk::Manifest> plugin;  ///< null for a tool of the core's, which has a handler instead
  CoreHandler handler;

  const std::string& name() const { return declaration.name; }
  bool offered_to(Audience audience) const;
  bool needs_browser() const;
};

/// Immutable, and valid for as long as the pointer exists, also after the registry has dropped it.
using Tool = std::shared_ptr<const Registered>;

/// How long a plug-in may take to list its tools, from when it is asked, before callers are answered without it.
struct ListingTimeouts {
  RealSeconds instructions{2.0};  ///< an AI app starts without the tools, or gives up, if `initialize` takes longer
  RealSeconds tools{10.0};
};

/// Finds tools: the core's own, and then each plug-in's in the order of the plug-ins' folders. If several declare the
/// same name, the first one keeps it. Tools for the core alone may share a name, since the core also names the plug-in
/// that it calls.
///
/// Plug-ins are asked for their tools when a caller first needs them: until then, none has a tool worker. An invalid
/// declaration costs only that tool. A plug-in that fails to answer is asked again the next time.
///
/// All callers share one question to a plug-in. It goes on after they have stopped waiting, so that the next caller
/// finds its answer. Until then, the plug-in keeps the tools that it listed last. Once a question has failed after more
/// than `ListingTimeouts::tools`, only a `find` that names the plug-in waits for it, until it has answered.
///
/// Not thread-safe: use it on the loop's thread.
class ToolRegistry {
 public:
  using Plugins = std::function<std::vector<plugins::InstalledPlugin>()>;

  /// `plugins` returns those that are installed now.
  ToolRegistry(std::vector<CoreTool> core_tools, Plugins plugins, plugins::ToolWorkers& workers,
               const loop::Executor& executor, loop::ThreadPool& pool, ListingTimeouts timeouts = {});

  /// Returns the tools that this audience may call.
  awaitable<std::vector<Tool>> tools(Audience audience);

  /// Returns the tool, or null if there is none of that name that this audience may call. With a `plugin_id`, it must
  /// be that plug-in's. Otherwise it is the one that `tools` returns, so an earlier plug-in that has never listed its
  /// tools gets `ListingTimeouts::tools` to do so.
  ///
  /// While no such tool is known, waits for longer than `tools` does: an AI app that outlives the core goes on calling
  /// the tools that it knows, before their plug-in has listed them again.
  awaitable<Tool> find(std::string name, Audience audience, std::optional<std::string> plugin_id = {});

  /// Like `find`, but among the tools that `worker` lists now. Waits for no other worker. Throws std::runtime_error if
  /// `worker` can't list its tools.
  awaitable<Tool> find_in_worker(std::shared_ptr<plugins::ToolWorker> worker, std::string name, Audience audience);

  /// Returns what the plug-ins tell agents about their tools, a paragraph from each that does.
  awaitable<std::vector<std::string>> instructions();

  /// Call this right after `tools` or `instructions`. Returns false if what that has returned may lack something, since
  /// a plug-in hasn't answered since the plug-ins were read.
  bool is_complete() const;

  /// Call this after the plug-ins were read again: the next caller that needs their tools asks all of them anew. Until
  /// one has answered, it keeps its tools, unless its manifest has changed.
  void forget();

  /// Cancels all questions to plug-ins. Call this once the tool workers are closed.
  awaitable<void> close();

 private:
  struct OfferedTools {
    std::vector<Tool> tools{};
    std::string instructions{};
  };

  struct Question {
    std::uint64_t generation;  ///< the `generation_` in which it was asked
    loop::Deadline asked_at;
  };

  /// What is known of a plug-in's tools, for as long as its manifest stays the same.
  struct Listing {
    std::shared_ptr<const qv_sdk::Manifest> plugin;
    OfferedTools offered{};        ///< its latest answer
    std::uint64_t generation = 0;  ///< the `generation_` in which that was asked for; 0 if it has never answered
    std::optional<Question> question{};
    bool is_late = false;       ///< its last question failed after more than `ListingTimeouts::tools`
    bool is_forgotten = false;  ///< the plug-in is gone or has another manifest, so nobody needs the answer
  };

  static OfferedTools read_listing(const std::shared_ptr<const qv_sdk::Manifest>& plugin,
                                   qv_sdk::text::JsonObject listing);
  awaitable<OfferedTools> request_tools(std::shared_ptr<plugins::ToolWorker> worker,
                                        std::shared_ptr<const qv_sdk::Manifest> plugin);

  const std::vector<Tool>& registered_core_tools();
  const OfferedTools* offered_tools(std::string_view plugin_id) const;
  std::vector<Tool> tools_with_unique_names(Audience audience);
  awaitable<void> ask_and_wait(std::function<Tool()> find_tool, RealSeconds timeout,
                               std::optional<std::string> plugin_id = {});
  awaitable<void> ask(std::shared_ptr<Listing> listing, Question question);
  awaitable<void> until_forgotten(std::shared_ptr<const Listing> listing);
  void notify_waiters();
  void warn_once(const std::string& plugin_id, const std::string& tool, const std::string& warning);

  std::vector<CoreTool> core_tools_;
  std::vector<Tool> registered_core_tools_;  ///< made of `core_tools_` on first use
  const Plugins plugins_;
  plugins::ToolWorkers& workers_;
  loop::ThreadPool& pool_;
  const ListingTimeouts timeouts_;
  std::uint64_t generation_ = 1;                                           ///< counts how often the plug-ins were read
  std::map<std::string, std::shared_ptr<Listing>, std::less<>> listings_;  ///< by the ids of plug-ins that were asked
  loop::TaskGroup questions_;
  loop::Condition changed_;
  std::uint64_t changes_ = 0;                             ///< counts answers, failures, and readings of the plug-ins
  std::set<std::pair<std::string, std::string>> warned_;  ///< a plug-in and its tool, which is empty for all of them
};

}  // namespace qv_core::mcp
