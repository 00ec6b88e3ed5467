#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/mcp/registry.hpp"
#include "qv_core/questions/questions.hpp"
#include "qv_sdk/addresses.hpp"

namespace qv_core::mcp {

/// Returns the text of an i18n key in a locale. A plug-in's own keys need its manifest; otherwise `plugin` may be null.
using Words = std::function<std::string(const qv_sdk::Manifest* plugin, std::string_view key,
                                        const qv_sdk::text::JsonObject& params, std::string_view locale)>;

/// What the core's own tools need of it. They call these functions each time, so the results are current.
struct CoreToolServices {
  loop::ThreadPool& pool;
  std::function<awaitable<std::vector<questions::Candidate>>(std::string source)> ask;  ///< asks who takes an address
  std::function<std::vector<plugins::InstalledPlugin>(std::string_view source)> matching;  ///< whom `ask` would ask
  Words words;
  std::function<bool()> window;   ///< whether one is open that can show the person a page
  std::function<bool()> browser;  ///< whether plug-ins have one
  std::function<std::string()> language;
  std::function<std::vector<std::string>(std::string_view host)> resolve = qv_sdk::addresses_of;
};

/// Returns the tools that the core itself offers: `identify` says who takes an address, and `get_environment` what this
/// installation can do.
std::vector<CoreTool> core_tools(const CoreToolServices& core);

}  // namespace qv_core::mcp
