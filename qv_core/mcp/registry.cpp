/*
 * Gathers the tools of the core and the plug-ins, and settles who owns a name. Callers go through
 * `ask_and_wait`, which starts an `ask` task for a plug-in without a current answer and sleeps
 * until something changes or time is up; then they read what `listings_` holds. `ask` stores
 * answers there and wakes the waiters through `changes_` and `changed_`. `forget` raises
 * `generation_`, which outdates all stored answers without discarding those of unchanged plug-ins.
 */
#include "qv_core/mcp/registry.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/plugins/tool_workers.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using plugins::InstalledPlugin;
using qv_sdk::tools::Requirement;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.mcp.registry");

constexpr const char* THE_CORE = "the core";

// True only if the audience is exactly the core. A tool that is also offered to others has to
// compete for its name.
bool is_for_core_alone(const Registered& tool) {
  return std::ranges::equal(tool.declaration.audience, std::array{Audience::CORE});
}

Tool find_in(const std::vector<Tool>& tools, std::string_view name) {
  const auto found = std::ranges::find(tools, name, [](const Tool& tool) -> std::string_view { return tool->name(); });
  return found == tools.end() ? nullptr : *found;
}

}  // namespace

bool Registered::offered_to(Audience audience) const {
  return std::ranges::find(declaration.audience, audience) != declaration.audience.end();
}

bool Registered::needs_browser() const {
  return std::ranges::find(declaration.requirements, Requirement::BROWSER) != declaration.requirements.end();
}

ToolRegistry::ToolRegistry(std::vector<CoreTool> core_tools, Plugins plugins, plugins::ToolWorkers& workers,
                           const loop::Executor& executor, loop::ThreadPool& pool, ListingTimeouts timeouts)
    : core_tools_(std::move(core_tools)),
      plugins_(std::move(plugins)),
      workers_(workers),
      pool_(pool),
      timeouts_(timeouts),
      questions_(executor, "the questions for tools") {}

awaitable<std::vector<Tool>> ToolRegistry::tools(Audience audience) {
  // A search that finds nothing makes `ask_and_wait` consider all plug-ins, rather than stop at
  // the one that has the tool.
  co_await ask_and_wait([] { return nullptr; }, timeouts_.tools);
  std::vector<Tool> offered = tools_with_unique_names(audience);
  // Filtered only after the names are settled, so a tool that this audience may not call still
  // keeps its name from later plug-ins.
  std::erase_if(offered, [&](const Tool& tool) { return !tool->offered_to(audience); });
  co_return offered;
}

awaitable<Tool> ToolRegistry::find(std::string name, Audience audience, std::optional<std::string> plugin_id) {
  Tool tool;
  // Runs again after each change and leaves its latest result in `tool`, which is what the method
  // returns after the wait.
  const auto find_tool = [&] {
    if (!plugin_id) {
      tool = find_in(registered_core_tools(), name);
      tool = tool ? tool : find_in(tools_with_unique_names(audience), name);
      return tool;
    }
    // Looks at the plug-in's own list, so it also finds a tool that lost its name to an earlier
    // owner.
    const OfferedTools* const offered = offered_tools(*plugin_id);
    tool = offered == nullptr ? nullptr : find_in(offered->tools, name);
    return tool;
  };
  co_await ask_and_wait(find_tool, plugins::LIST_TIMEOUT, plugin_id);
  co_return tool && tool->offered_to(audience) ? tool : nullptr;
}

awaitable<Tool> ToolRegistry::find_in_worker(std::shared_ptr<plugins::ToolWorker> worker, std::string name,
                                             Audience audience) {
  // Bypasses `listings_`: the answer is neither shared with other callers nor kept. The returned
  // pointer keeps the tool alive after `offered` is gone.
  const OfferedTools offered = co_await request_tools(worker, worker->manifest());
  const Tool tool = find_in(offered.tools, name);
  co_return tool && tool->offered_to(audience) ? tool : nullptr;
}

awaitable<std::vector<std::string>> ToolRegistry::instructions() {
  co_await ask_and_wait([] { return nullptr; }, timeouts_.instructions);
  std::vector<std::string> paragraphs;
  for (const InstalledPlugin& plugin : plugins_()) {
    const OfferedTools* const offered = offered_tools(plugin.id());
    if (offered != nullptr && !offered->instructions.empty()) {
      paragraphs.push_back(offered->instructions);
    }
  }
  co_return paragraphs;
}

bool ToolRegistry::is_complete() const {
  // Covers only plug-ins that have a listing, and is true if there are none. One that has never
  // answered has generation 0, which can't match, since `generation_` starts at 1.
  return std::ranges::all_of(listings_, [this](const auto& entry) { return entry.second->generation == generation_; });
}

void ToolRegistry::forget() {
  ++generation_;
  const std::vector<InstalledPlugin> installed = plugins_();
  std::erase_if(listings_, [&](const auto& entry) {
    Listing& listing = *entry.second;
    // The flag is set before the listing leaves the map, since a running `ask` shares the listing
    // and learns from the flag that its answer is no longer needed.
    listing.is_forgotten = std::ranges::none_of(installed, [&](const InstalledPlugin& plugin) {
      return plugin.usable() && *plugin.manifest == *listing.plugin;
    });
    return listing.is_forgotten;
  });
  notify_waiters();
}

awaitable<void> ToolRegistry::close() {
  // The questions stop before the listings go; the waiters are woken last, so that they look at
  // the emptied state.
  co_await loop::stop_background(questions_);
  listings_.clear();
  notify_waiters();
}

const ToolRegistry::OfferedTools* ToolRegistry::offered_tools(std::string_view plugin_id) const {
  const auto listing = listings_.find(plugin_id);
  return listing == listings_.end() ? nullptr : &listing->second->offered;
}

const std::vector<Tool>& ToolRegistry::registered_core_tools() {
  if (registered_core_tools_.size() < core_tools_.size()) {
    // Built aside and moved in when complete: if a schema throws, the member stays as it was and
    // the next call starts over.
    std::vector<Tool> registered;
    registered.reserve(core_tools_.size());
    for (const CoreTool& tool : core_tools_) {
      registered.push_back(std::make_shared<const Registered>(
          Registered{tool.declaration, ArgumentSchema(tool.declaration.input_schema), nullptr, tool.handler}));
    }
    registered_core_tools_ = std::move(registered);
  }
  return registered_core_tools_;
}

/// Asks the plug-ins, or only the one with `plugin_id`, for their tools. Returns when each has answered, failed, or had
/// `timeout` since it was asked. Waits for a plug-in that is known to be late only if `plugin_id` names it.
///
/// Once `find_tool` returns a tool, only the plug-ins before the tool's own matter, since the name may be theirs: those
/// that have never answered and aren't known to be late get `ListingTimeouts::tools`.
awaitable<void> ToolRegistry::ask_and_wait(std::function<Tool()> find_tool, RealSeconds timeout,
                                           std::optional<std::string> plugin_id) {
  const loop::Deadline end = loop::after(timeout);
  // Limits each call to one attempt per plug-in and generation. Without it, a plug-in that fails
  // at once would be asked again in every round.
  std::set<std::pair<std::string, std::uint64_t>> tried;  // a plug-in, and the generation in which it was asked
  while (true) {
    const Tool found = find_tool();
    if (found && !found->plugin) {
      co_return;  // the core's own tools come first
    }
    loop::Deadline until = loop::now();
    for (const InstalledPlugin& plugin : plugins_()) {
      // Plug-ins from here on come too late to take the name from the tool that was found.
      if (found && plugin.id() == found->plugin->id) {
        break;
      }
      if (!plugin.manifest->offers_tools || !plugin.usable() || (plugin_id && plugin.id() != *plugin_id)) {
        continue;
      }
      std::shared_ptr<Listing>& listing = listings_[plugin.id()];
      if (!listing) {
        listing = std::make_shared<Listing>(Listing{plugin.manifest});
      }
      // Nothing to ask if the answer is current. Once a tool is found, an outdated answer will do
      // as well, and a late plug-in isn't waited for.
      if (listing->generation == generation_ || (found && (listing->generation != 0 || listing->is_late))) {
        continue;
      }
      const Question question{generation_, loop::now()};
      // Joins a running question instead of starting a second. If that one is from generation 1
      // and the registry is now at 2, only 1 is marked as tried, so the plug-in can be asked anew
      // once it ends.
      if (listing->question) {
        tried.emplace(plugin.id(), listing->question->generation);
      } else if (tried.emplace(plugin.id(), generation_).second && questions_.start(ask(listing, question))) {
        listing->question = question;
      }
      // Time counts from when the plug-in was asked, not from this call: if `instructions` asked
      // at 0 s and `tools` joins at 3 s with a timeout of 10 s, it waits until 10 s, not 13 s. A
      // late plug-in is still asked, but extends no wait unless it was named.
      if (listing->question && (plugin_id || !listing->is_late)) {
        until = std::max(until, listing->question->asked_at + qv_sdk::to_duration(found ? timeouts_.tools : timeout));
      }
    }
    // If no question is worth waiting for, `until` is still the time at which this round began, so
    // the wait is over at once. Otherwise any change starts another round, which searches again.
    const auto is_changed = [this, before = changes_] { return changes_ != before; };
    if (!co_await changed_.wait(is_changed, std::min(until, end))) {
      co_return;
    }
  }
}

awaitable<void> ToolRegistry::ask(std::shared_ptr<Listing> listing, Question question) {
  const std::string& id = listing->plugin->id;
  std::optional<OfferedTools> offered;
  try {
    // The second task finishes once `forget` has dropped this listing, so a question doesn't
    // outlive the need for its answer.
    offered = co_await loop::with_limit(request_tools(workers_.of(listing->plugin), listing->plugin),
                                        until_forgotten(listing));
  } catch (const plugins::WorkerUnavailable& error) {
    // The empty tool name stands for the whole plug-in, so this is logged once in the registry's
    // lifetime, however often the plug-in is asked.
    warn_once(id, "", fmt::format("plugin {} offers no tools: {}", id, error.what()));
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("plugin {} did not list its tools", id);
  }
  if (offered) {
    listing->offered = *std::move(offered);
    // The generation of the question, not the present one: if `forget` went from 1 to 2 meanwhile,
    // the answer is stored as 1, remains usable, and the next caller asks again.
    listing->generation = question.generation;
    listing->is_late = false;
  } else if (loop::now() - question.asked_at >= timeouts_.tools) {
    listing->is_late = true;
  }
  // Cleared before the waiters wake, or they would take the question for one that is still
  // running.
  listing->question.reset();
  notify_waiters();
}

awaitable<void> ToolRegistry::until_forgotten(std::shared_ptr<const Listing> listing) {
  co_await changed_.wait([&] { return listing->is_forgotten; });
}

awaitable<ToolRegistry::OfferedTools> ToolRegistry::request_tools(std::shared_ptr<plugins::ToolWorker> worker,
                                                                  std::shared_ptr<const qv_sdk::Manifest> plugin) {
  JsonObject listing = co_await worker->tools();
  // Parsing runs on the pool, away from the loop's thread. `read_listing` is static and the lambda
  // owns its arguments, so it touches no state of the registry there.
  co_return co_await pool_.run(
      [=, listing = std::move(listing)]() mutable { return read_listing(plugin, std::move(listing)); });
}

void ToolRegistry::notify_waiters() {
  // Waiters compare this count with the one they saw, so it has to change before they are
  // notified.
  ++changes_;
  changed_.notify();
}

ToolRegistry::OfferedTools ToolRegistry::read_listing(const std::shared_ptr<const qv_sdk::Manifest>& plugin,
                                                      JsonObject listing) {
  OfferedTools offered;
  const auto declared = text::or_empty<JsonArray>(listing.move_out("tools"));
  for (std::size_t i = 0; i < declared.size(); ++i) {
    try {
      auto declaration = qv_sdk::tools::parse_tool(declared[i], fmt::format("plugin {}: tool #{}", plugin->id, i));
      // Has to be built before the declaration is moved into the tool below.
      ArgumentSchema schema(declaration.input_schema);
      offered.tools.push_back(
          std::make_shared<const Registered>(Registered{std::move(declaration), std::move(schema), plugin, nullptr}));
    } catch (const std::exception& error) {
      const std::string name = text::text_or_empty(declared[i]["name"]);
      LOG.warning("plugin {}: tool {} dropped: {}", plugin->id,
                  text::quote(name.empty() ? fmt::format("#{}", i) : name), error.what());
    }
  }
  if (const auto* const instructions = listing["instructions"].get_if<std::string>()) {
    offered.instructions = text::trim(*instructions);
  }
  return offered;
}

/// Returns every tool that owns its name, and for `Audience::CORE` also the tools that are meant for the core alone.
std::vector<Tool> ToolRegistry::tools_with_unique_names(Audience audience) {
  std::vector<Tool> tools = registered_core_tools();
  std::map<std::string, std::string, std::less<>> owners;
  for (const Tool& tool : tools) {
    // The core's tools claim their names first, whatever their audience, so no plug-in can take
    // one over.
    owners.emplace(tool->name(), THE_CORE);
  }
  for (const InstalledPlugin& plugin : plugins_()) {
    const OfferedTools* const offered = offered_tools(plugin.id());
    for (const Tool& tool : offered == nullptr ? std::vector<Tool>() : offered->tools) {
      // Such a tool skips `owners`: it neither claims a name nor loses one.
      if (is_for_core_alone(*tool)) {
        if (audience == Audience::CORE) {
          tools.push_back(tool);
        }
        continue;
      }
      // The first to insert a name owns it. A plug-in that declares a name twice loses its second
      // tool in the same way.
      const auto& [owner, is_first] = owners.emplace(tool->name(), plugin.id());
      if (is_first) {
        tools.push_back(tool);
      } else {
        warn_once(plugin.id(), tool->name(),
                  fmt::format("plugin {}: tool '{}' dropped, the name is already {}'s", plugin.id(), tool->name(),
                              owner->second));
      }
    }
  }
  return tools;
}

void ToolRegistry::warn_once(const std::string& plugin_id, const std::string& tool, const std::string& warning) {
  if (warned_.emplace(plugin_id, tool).second) {
    LOG.warning("{}", warning);
  }
}

}  // namespace qv_core::mcp
