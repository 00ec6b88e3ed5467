#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/mcp/registry.hpp"
#include "qv_core/questions/questions.hpp"
#include "qv_sdk/addresses.hpp"

namespace qv_core::mcp {

/// Gives a key's text in a locale, in the words of the plug-in if one is given.
using Words = std::function<std::string(const qv_sdk::Manifest* plugin, std::string_view key,
                                        const qv_sdk::text::JsonObject& params, std::string_view locale)>;

/// What the core's own tools read of it, each time they are called.
struct CoreFacts {
  loop::Pool& pool;
  std::function<awaitable<std::vector<questions::Candidate>>(std::string source)> ask;     ///< who takes an address
  std::function<std::vector<plugins::InstalledPlugin>(std::string_view source)> matching;  ///< whom `ask` would ask
  Words words;
  std::function<bool()> window;   ///< one is open, in which the person can be shown a page
  std::function<bool()> browser;  ///< there is one for plug-ins
  std::function<std::string()> language;
  std::function<std::vector<std::string>(std::string_view host)> resolve = qv_sdk::addresses_of;
};

/// What only the core can tell an agent: `identify` says who takes an address, and `get_environment` what this
/// installation can do.
std::vector<CoreTool> core_tools(const CoreFacts& core);

}  // namespace qv_core::mcp
