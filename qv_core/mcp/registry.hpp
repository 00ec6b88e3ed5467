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

/// Answers a call of a tool that is the core's own, or refuses it with ToolError.
using CoreHandler = std::function<awaitable<qv_sdk::tools::ToolResult>(qv_sdk::text::JsonObject arguments)>;

struct CoreTool {
  qv_sdk::tools::ToolDeclaration declaration;
  CoreHandler handler;
};

/// A tool that can be called, and how.
struct Registered {
  qv_sdk::tools::ToolDeclaration declaration;
  ArgumentSchema schema;
  std::shared_ptr<const qv_sdk::Manifest> plugin;  ///< null for a tool of the core's, which has a handler instead
  CoreHandler handler;

  const std::string& name() const { return declaration.name; }
  bool offered_to(Audience audience) const;
  bool needs_browser() const;
};

/// It stays as it is when the registry forgets it.
using Tool = std::shared_ptr<const Registered>;

/// All tools: the core's, and then each plug-in's in the order of installation. A name has one owner, and the first to
/// claim it keeps it. What a plug-in offers to the core alone stands outside of that, since the core says whom it asks.
///
/// Plug-ins are asked when somebody first needs to know, so without an agent none has a tool worker. A bad declaration
/// costs that tool. One that can't answer is asked again the next time, and holds up nobody who needs another's tool.
/// Belongs to the loop's thread.
class ToolRegistry {
 public:
  using Plugins = std::function<std::vector<plugins::InstalledPlugin>()>;

  /// `plugins` gives those that are installed now.
  ToolRegistry(std::vector<CoreTool> core_tools, Plugins plugins, plugins::ToolWorkers& workers,
               const loop::Executor& executor, loop::Pool& pool);

  /// What this audience may call.
  awaitable<std::vector<Tool>> tools(Audience audience);

  /// Null unless there is such a tool, of that plug-in if one is named, and this audience may call it.
  awaitable<Tool> find(std::string name, Audience audience, std::optional<std::string> plugin_id = {});

  /// The same for what this worker lists now, whatever the others are at.
  awaitable<Tool> find_at(std::shared_ptr<plugins::ToolWorker> worker, std::string name, Audience audience);

  /// What the plug-ins tell agents about their tools, a paragraph from each that does.
  awaitable<std::vector<std::string>> instructions();

  /// The plug-ins were read again, and are asked again. Until one has answered, it has the tools that it had, unless it
  /// is another one now.
  void forget();

  /// Once the tool workers are closed.
  awaitable<void> close();

 private:
  struct Offered {
    std::shared_ptr<const qv_sdk::Manifest> plugin;  ///< that has said it
    std::vector<Tool> tools{};
    std::string instructions{};
    std::uint64_t edition = 0;
  };

  static Offered read_listing(const std::shared_ptr<const qv_sdk::Manifest>& plugin, qv_sdk::text::JsonObject listing);
  awaitable<Offered> listing_of(std::shared_ptr<plugins::ToolWorker> worker,
                                std::shared_ptr<const qv_sdk::Manifest> plugin);

  const std::vector<Tool>& core();
  const Offered* offered_by(std::string_view plugin_id) const;
  std::vector<Tool> all(Audience audience);
  awaitable<void> ask_until(std::function<bool()> is_enough, std::optional<std::string> plugin_id = {});
  awaitable<void> ask(plugins::InstalledPlugin plugin, std::uint64_t edition);
  void tell_askers();
  void warn_once(const std::string& plugin_id, const std::string& tool, const std::string& warning);

  std::vector<CoreTool> core_tools_;
  std::vector<Tool> core_;  ///< the same, once somebody has needed them
  const Plugins plugins_;
  plugins::ToolWorkers& workers_;
  loop::Pool& pool_;
  std::uint64_t edition_ = 1;                            ///< counts how often the plug-ins were read
  std::map<std::string, Offered, std::less<>> offered_;  ///< by each plug-in that has ever answered
  std::map<std::string, std::uint64_t> asked_;           ///< who is being asked, and in which edition
  loop::TaskGroup questions_;
  loop::Condition answered_;
  std::uint64_t answers_ = 0;                             ///< and failures
  std::set<std::pair<std::string, std::string>> warned_;  ///< of a plug-in, and of its tool or of all of them
};

}  // namespace qv_core::mcp
