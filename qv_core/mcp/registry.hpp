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

/// How long a plug-in may take to say what it offers, from when it is asked, before others are answered without it.
struct ListingPatience {
  RealSeconds instructions{2.0};  ///< an AI app begins without the tools, or gives up, when its greeting takes longer
  RealSeconds tools{10.0};
};

/// All tools: the core's, and then each plug-in's in the order of installation. A name has one owner, and the first to
/// claim it keeps it. What a plug-in offers to the core alone stands outside of that, since the core says whom it asks.
///
/// Plug-ins are asked when somebody first needs to know, so without an agent none has a tool worker. A bad declaration
/// costs that tool. One that can't answer is asked again the next time.
///
/// All who want to know share one question to a plug-in, which goes on when they have stopped waiting: its answer is
/// there for the next. Until then, the plug-in has what it said last. One that has let `ListingPatience::tools` pass is
/// still asked, but not waited for until it has answered.
///
/// Belongs to the loop's thread.
class ToolRegistry {
 public:
  using Plugins = std::function<std::vector<plugins::InstalledPlugin>()>;

  /// `plugins` gives those that are installed now.
  ToolRegistry(std::vector<CoreTool> core_tools, Plugins plugins, plugins::ToolWorkers& workers,
               const loop::Executor& executor, loop::Pool& pool, ListingPatience patience = {});

  /// What this audience may call.
  awaitable<std::vector<Tool>> tools(Audience audience);

  /// Null unless there is such a tool, of that plug-in if one is named, and this audience may call it. Returns as soon
  /// as the tool is found. Otherwise this waits for longer than a listing does: an AI app that outlives the core goes
  /// on calling the tools that it knows, before their plug-in has listed them again.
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
    std::vector<Tool> tools{};
    std::string instructions{};
  };

  struct Question {
    std::uint64_t edition;  ///< of the plug-ins, in which it was asked
    loop::Deadline asked_at;
  };

  /// What is known of a plug-in's tools, for as long as its manifest stays the same.
  struct Listing {
    std::shared_ptr<const qv_sdk::Manifest> plugin;
    Offered offered{};          ///< as it has said last
    std::uint64_t edition = 0;  ///< in which it was asked for that; 0 if it has never answered
    std::optional<Question> question{};
    bool is_late = false;       ///< its latest question took too long, and had no answer
    bool is_forgotten = false;  ///< the plug-in is gone or another one, and nobody needs the answer
  };

  static Offered read_listing(const std::shared_ptr<const qv_sdk::Manifest>& plugin, qv_sdk::text::JsonObject listing);
  awaitable<Offered> listing_of(std::shared_ptr<plugins::ToolWorker> worker,
                                std::shared_ptr<const qv_sdk::Manifest> plugin);

  const std::vector<Tool>& core();
  const Offered* offered_by(std::string_view plugin_id) const;
  std::vector<Tool> all(Audience audience);
  awaitable<void> ask_until(std::function<bool()> is_enough, RealSeconds patience,
                            std::optional<std::string> plugin_id = {});
  awaitable<void> ask(std::shared_ptr<Listing> listing, Question question);
  awaitable<void> until_forgotten(std::shared_ptr<const Listing> listing);
  void tell_askers();
  void warn_once(const std::string& plugin_id, const std::string& tool, const std::string& warning);

  std::vector<CoreTool> core_tools_;
  std::vector<Tool> core_;  ///< the same, once somebody has needed them
  const Plugins plugins_;
  plugins::ToolWorkers& workers_;
  loop::Pool& pool_;
  const ListingPatience patience_;
  std::uint64_t edition_ = 1;                                              ///< counts how often the plug-ins were read
  std::map<std::string, std::shared_ptr<Listing>, std::less<>> listings_;  ///< by each plug-in that was ever asked
  loop::TaskGroup questions_;
  loop::Condition changed_;
  std::uint64_t changes_ = 0;                             ///< answers, failures, and readings of the plug-ins
  std::set<std::pair<std::string, std::string>> warned_;  ///< of a plug-in, and of its tool or of all of them
};

}  // namespace qv_core::mcp
