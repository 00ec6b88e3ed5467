#include "qv_core/mcp/core_tools.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/http/headers.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/probe.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using questions::Candidate;
using qv_sdk::tools::ToolDeclaration;
using qv_sdk::tools::ToolResult;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// A plug-in that takes recipes claims any site with at most this weight, and a site that it has a recipe for with
/// more.
constexpr double GENERIC_WEIGHT = 0.5;

/// A plug-in that takes any address, and knows nothing of the site, claims it with less than this.
constexpr double CATCH_ALL_WEIGHT = 0.0;

constexpr std::string_view NOT_ASKED = "not_asked";

ToolDeclaration identify_declaration() {
  return ToolDeclaration({
      .name = "identify",
      .description =
          "Ask Quivane which of its plugins already take an address. Call it first, before writing anything: when a "
          "specialist plugin or an existing recipe takes the site, no new recipe is needed - unless the person asks "
          "to fix that recipe.\n"
          "Returns the candidates - plugin, verdict, weight and the plugin's own reason - and advice: "
          "no_recipe_needed (a specialist takes it), recipe_exists (a recipe of this site exists, the person's own or "
          "a shipped one), generic_only (only the generic menu, no recipe of the site) or not_asked (an address "
          "inside the person's own network: Quivane does not look there for an agent, and the candidates are only the "
          "plugins whose patterns match).",
      .input_schema =
          JsonObject{
              {"type", "object"},
              {"properties", JsonObject{{"url", JsonObject{{"type", "string"},
                                                           {"description", "The address, as the person gave it."}}}}},
              {"required", JsonArray{"url"}},
              {"additionalProperties", false}},
      .hints = {{.read_only = true, .open_world = true}},
  });
}

ToolDeclaration get_environment_declaration() {
  return ToolDeclaration({
      .name = "get_environment",
      .description =
          "Describe this Quivane: version, operating system, desktop or server mode, whether a window is open where "
          "the person can be shown a page, whether its browser is there, and the interface language. Use it before "
          "asking the person to look at something. Write recipes and answers in the language of the conversation, not "
          "of the interface.",
      .input_schema = JsonObject{{"type", "object"}, {"properties", JsonObject()}, {"additionalProperties", false}},
      .hints = {{.read_only = true, .idempotent = true}},
  });
}

double weight_of(const JsonObject& verdict) { return verdict["weight"].number().value_or(1.0); }

/// Returns the advice by the claim with the most weight, and by the first of equals.
std::string_view advice_from(const std::vector<Candidate>& candidates) {
  const Candidate* taker = nullptr;
  for (const Candidate& candidate : candidates) {
    if (candidate.verdict["verdict"] == Json(qv_sdk::Verdict::MINE) &&
        (taker == nullptr || weight_of(candidate.verdict) > weight_of(taker->verdict))) {
      taker = &candidate;
    }
  }
  return taker == nullptr || weight_of(taker->verdict) < CATCH_ALL_WEIGHT ? "generic_only"
         : !taker->plugin.manifest->offers_tools                          ? "no_recipe_needed"
         : weight_of(taker->verdict) > GENERIC_WEIGHT                     ? "recipe_exists"
                                                                          : "generic_only";
}

JsonObject candidate_dict(const Candidate& candidate, const Words& words) {
  const auto& [plugin, verdict] = candidate;
  const Json& said = verdict["verdict"];
  JsonObject form{{"plugin", plugin.id()},
                  {"name", plugin.manifest->display_name(qv_sdk::i18n::ENGLISH)},
                  {"verdict", said.is_null() ? Json(qv_sdk::Verdict::UNREACHABLE) : said},
                  {"takes_recipes", plugin.manifest->offers_tools}};
  if (said != Json(NOT_ASKED)) {
    form.set("weight", weight_of(verdict));
  }
  if (const std::string reason = text_or_empty(verdict["error_key"]); !reason.empty()) {
    form.set("reason", words(plugin.manifest.get(), reason, text::or_empty<JsonObject>(verdict["params"]),
                             qv_sdk::i18n::ENGLISH));
  }
  form.set_present({{"suggested_name", verdict["suggested_name"]}, {"item_count", verdict["item_count"]}});
  return form;
}

/// Returns the length of what a lenient client strips off the front of an address, as Python's `urlopen` does.
std::size_t wrapping_of(std::string_view address) {
  return address.starts_with('<') ? 1 : http::same_word(address.substr(0, 4), "url:") ? 4 : 0;
}

/// Returns whether a client that opens this address would reach somebody's own network, or this machine's files.
awaitable<bool> leads_home(CoreToolServices core, std::string source) {
  std::erase_if(source, [](char c) { return c >= '\0' && c <= ' '; });  // some drop a line break within a host's name
  while (const std::size_t size = wrapping_of(source)) {
    source.erase(0, size);
  }
  // An address that begins with a slash is a path, or lacks its scheme.
  if (http::same_word(std::string_view(source).substr(0, 5), "file:") || source.find_first_of("/\\") == 0) {
    co_return true;
  }
  const std::size_t begin = host_begin(source);
  const std::string authority(text::before_first(std::string_view(source).substr(begin), "/?#>"));
  const std::string host = text::percent_decode(qv_sdk::host_of("//" + authority).value_or(authority));
  if (host == "localhost" || host.ends_with(".localhost") || qv_sdk::in_own_network(host)) {
    co_return true;
  }
  if (begin == 0) {
    co_return false;  // without a scheme, the first word needn't be the name of a host
  }
  const bool is_ambiguous = text::contains(authority, "\\");  // clients disagree on where the host ends
  co_return is_ambiguous || co_await core.pool.run([resolve = core.resolve, host] {
    return std::ranges::any_of(resolve(host), qv_sdk::in_own_network);
  });
}

awaitable<ToolResult> identify(CoreToolServices core, JsonObject arguments) {
  const std::string source = with_scheme(to_text(arguments["url"]));
  std::vector<Candidate> candidates;
  std::string_view advice = NOT_ASKED;
  if (co_await leads_home(core, source)) {  // an agent mustn't use plug-ins to look around there
    for (plugins::InstalledPlugin& plugin : core.matching(source)) {
      candidates.push_back({std::move(plugin), {{"verdict", NOT_ASKED}}});
    }
  } else {
    candidates = co_await core.ask(source);
    advice = advice_from(candidates);
  }
  JsonArray listed;
  JsonArray untrusted;
  for (const Candidate& candidate : candidates) {
    const JsonObject form = candidate_dict(candidate, core.words);
    for (const std::string_view name : {"suggested_name", "reason"}) {
      if (form.contains(name)) {
        untrusted.emplace_back(fmt::format("/candidates/{}/{}", listed.size(), name));
      }
    }
    listed.emplace_back(form);
  }
  co_return ToolResult{
      .result = JsonObject{{"url", source}, {"candidates", std::move(listed)}, {"advice", advice}},
      .activity = {{.key = "agent.identify", .params = JsonObject{{"url", without_login(source)}, {"advice", advice}}}},
      .untrusted = std::move(untrusted)};
}

awaitable<ToolResult> get_environment(CoreToolServices core) {
  const bool has_window = core.window();
  co_return ToolResult{.result = JsonObject{{"version", qv_sdk::VERSION},
                                            {"os", platform::os_name()},
                                            {"mode", has_window ? "desktop" : "server"},
                                            {"window", has_window},
                                            {"browser", core.browser()},
                                            {"language", core.language()}},
                       .activity = {{.key = "agent.get_environment"}}};
}

}  // namespace

std::vector<CoreTool> core_tools(const CoreToolServices& core) {
  return {
      {identify_declaration(), [core](JsonObject arguments) { return identify(core, std::move(arguments)); }},
      {get_environment_declaration(), [core](const JsonObject& /*none*/) { return get_environment(core); }},
  };
}

}  // namespace qv_core::mcp
