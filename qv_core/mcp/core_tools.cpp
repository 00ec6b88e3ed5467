/*
 * Gives AI agents two read-only tools: one reports which plug-ins claim an address, the other
 * describes the running core. An address first gets a scheme, then a check of where it would lead.
 * Only if that stays out of the person's own network are the plug-ins asked about it; otherwise
 * they are merely matched. The answers become one word of advice and a list of candidates, in
 * which names and reasons are marked as untrusted by their paths.
 */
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

// Stands both as a candidate's verdict and as the advice. As a verdict it also keeps the weight
// out of the candidate, since nothing was weighed.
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

// A verdict without a numeric weight counts as 1.0. That is above GENERIC_WEIGHT, so such a claim
// by a plug-in that takes recipes leads to "recipe_exists".
double weight_of(const JsonObject& verdict) { return verdict["weight"].number().value_or(1.0); }

/// Returns the advice by the claim with the most weight, and by the first of equals.
std::string_view choose_advice(const std::vector<Candidate>& candidates) {
  const Candidate* best = nullptr;
  for (const Candidate& candidate : candidates) {
    // Verdicts other than MINE never compete, however heavy. The strict comparison keeps the first
    // of equals: with weights 0.5, 1.0 and 1.0, the second candidate wins.
    if (candidate.verdict["verdict"] == Json(qv_sdk::Verdict::MINE) &&
        (best == nullptr || weight_of(candidate.verdict) > weight_of(best->verdict))) {
      best = &candidate;
    }
  }
  // The order of the cases matters. A best claim of -0.5 gives "generic_only" even for a plug-in
  // without recipes, while one of exactly 0.0 passes on to the next case. For a plug-in that takes
  // recipes, 0.5 is still generic and 0.6 means "recipe_exists".
  return best == nullptr || weight_of(best->verdict) < CATCH_ALL_WEIGHT ? "generic_only"
         : !best->plugin.manifest->offers_tools                         ? "no_recipe_needed"
         : weight_of(best->verdict) > GENERIC_WEIGHT                    ? "recipe_exists"
                                                                        : "generic_only";
}

JsonObject candidate_dict(const Candidate& candidate, const Words& words) {
  const auto& [plugin, verdict] = candidate;
  // An answer without a verdict is reported as UNREACHABLE, so the agent always finds a value
  // here.
  const Json& verdict_text = verdict["verdict"];
  JsonObject dict{{"plugin", plugin.id()},
                  {"name", plugin.manifest->display_name(qv_sdk::i18n::ENGLISH)},
                  {"verdict", verdict_text.is_null() ? Json(qv_sdk::Verdict::UNREACHABLE) : verdict_text},
                  {"takes_recipes", plugin.manifest->offers_tools}};
  if (verdict_text != Json(NOT_ASKED)) {
    dict.set("weight", weight_of(verdict));
  }
  if (const std::string reason = text_or_empty(verdict["error_key"]); !reason.empty()) {
    dict.set("reason", words(plugin.manifest.get(), reason, text::or_empty<JsonObject>(verdict["params"]),
                             qv_sdk::i18n::ENGLISH));
  }
  dict.set_present({{"suggested_name", verdict["suggested_name"]}, {"item_count", verdict["item_count"]}});
  return dict;
}

/// Returns the length of what a lenient client strips off the front of an address, as Python's `urlopen` does.
std::size_t wrapper_length(std::string_view address) {
  // Zero means that nothing is left to strip, which ends the caller's loop.
  return address.starts_with('<') ? 1 : http::same_word(address.substr(0, 4), "url:") ? 4 : 0;
}

/// Returns whether a client that opens this address would reach somebody's own network, or this machine's files.
awaitable<bool> reaches_own_network(CoreToolServices services, std::string source) {
  // The lower bound matters where `char` is signed: bytes of UTF-8 beyond ASCII are negative there
  // and must stay.
  std::erase_if(source, [](char c) { return c >= '\0' && c <= ' '; });  // some drop a line break within a host's name
  while (const std::size_t size = wrapper_length(source)) {
    source.erase(0, size);
  }
  // An address that begins with a slash is a path, or lacks its scheme.
  if (http::same_word(std::string_view(source).substr(0, 5), "file:") || source.find_first_of("/\\") == 0) {
    co_return true;
  }
  const std::size_t begin = host_begin(source);
  const std::string authority(text::before_first(std::string_view(source).substr(begin), "/?#>"));
  // The slashes make the bare authority readable as an address. If no host is found in it, the
  // whole authority is judged instead. Decoding comes last, so that "%6cocalhost" is compared as
  // "localhost".
  const std::string host = text::percent_decode(qv_sdk::host_of("//" + authority).value_or(authority));
  if (host == "localhost" || host.ends_with(".localhost") || qv_sdk::in_own_network(host)) {
    co_return true;
  }
  if (begin == 0) {
    co_return false;  // without a scheme, the first word needn't be the name of a host
  }
  // An ambiguous authority counts as the own network without a lookup, because `||` then skips the
  // resolver.
  const bool is_ambiguous = text::contains(authority, "\\");  // clients disagree on where the host ends
  // One such address among the results is enough, even if the others are public. The task holds
  // its own copies of `resolve` and `host`.
  co_return is_ambiguous || co_await services.pool.run([resolve = services.resolve, host] {
    return std::ranges::any_of(resolve(host), qv_sdk::in_own_network);
  });
}

awaitable<ToolResult> identify(CoreToolServices services, JsonObject arguments) {
  const std::string source = with_scheme(to_text(arguments["url"]));
  std::vector<Candidate> candidates;
  // Stays as it is unless the plug-ins are really asked below.
  std::string_view advice = NOT_ASKED;
  // This has to be settled before `ask`, which hands the address to the plug-ins.
  if (co_await reaches_own_network(services, source)) {  // an agent mustn't use plug-ins to look around there
    for (plugins::InstalledPlugin& plugin : services.matching(source)) {
      candidates.push_back({std::move(plugin), {{"verdict", NOT_ASKED}}});
    }
  } else {
    candidates = co_await services.ask(source);
    advice = choose_advice(candidates);
  }
  JsonArray candidate_dicts;
  JsonArray untrusted;
  for (const Candidate& candidate : candidates) {
    const JsonObject dict = candidate_dict(candidate, services.words);
    for (const std::string_view name : {"suggested_name", "reason"}) {
      if (dict.contains(name)) {
        // The index is the list's size before this candidate is added, so the first one gives
        // "/candidates/0/reason". Adding it before this loop would shift every path by one.
        untrusted.emplace_back(fmt::format("/candidates/{}/{}", candidate_dicts.size(), name));
      }
    }
    candidate_dicts.emplace_back(dict);
  }
  // The agent gets back the address with its scheme, as it was judged. The activity takes it
  // through `without_login` instead.
  co_return ToolResult{
      .result = JsonObject{{"url", source}, {"candidates", std::move(candidate_dicts)}, {"advice", advice}},
      .activity = {{.key = "agent.identify", .params = JsonObject{{"url", without_login(source)}, {"advice", advice}}}},
      .untrusted = std::move(untrusted)};
}

awaitable<ToolResult> get_environment(CoreToolServices services) {
  // Read once, so that "mode" and "window" can't contradict each other within one answer.
  const bool has_window = services.window();
  co_return ToolResult{.result = JsonObject{{"version", qv_sdk::VERSION},
                                            {"os", platform::os_name()},
                                            {"mode", has_window ? "desktop" : "server"},
                                            {"window", has_window},
                                            {"browser", services.browser()},
                                            {"language", services.language()}},
                       .activity = {{.key = "agent.get_environment"}}};
}

}  // namespace

// The handlers capture copies, and the coroutines take the services by value. So a call that is
// suspended doesn't depend on the caller's reference, nor on the handler itself.
std::vector<CoreTool> core_tools(const CoreToolServices& services) {
  return {
      {identify_declaration(), [services](JsonObject arguments) { return identify(services, std::move(arguments)); }},
      {get_environment_declaration(), [services](const JsonObject& /*none*/) { return get_environment(services); }},
  };
}

}  // namespace qv_core::mcp
