#pragma once

#include <functional>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

#include "qv_core/engines/leases.hpp"
#include "qv_core/events.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/questions/verdicts.hpp"
#include "qv_sdk/ask_about.hpp"

namespace qv_core::plugins {
class WorkerHarness;
}

/// What the core asks plug-ins while a person waits, outside any run.
namespace qv_core::questions {

/// A plug-in whose masks claim an address, and what it says about that.
struct Candidate {
  plugins::InstalledPlugin plugin;
  qv_sdk::text::JsonObject verdict{};
};

/// The searches with which a plug-in can start from a phrase. Nothing in the offers is checked.
struct SearchOffers {
  std::vector<qv_sdk::text::JsonObject> offers{};
  qv_sdk::i18n::Tables words{};
};

/// Asks plug-ins questions. Each question has a worker of its own, which has ended before the answer is returned, or
/// when the caller is cancelled. Belongs to the loop's thread.
class Questions {
 public:
  struct Services {
    const CorePaths& paths;
    loop::ThreadPool& pool;
    plugins::PluginRegistry& plugins;
    settings::SettingsService& settings;
    Broadcaster& events;
    qv_sdk::Clock& clock;
    engines::Leases& engines;
  };

  explicit Questions(const Services& services);

  /// Lets the workers of `ask_about` install what they lack for an address. If the person leaves meanwhile, the call of
  /// `install` is cancelled, and what it has begun must go on by itself.
  void installs_through(messaging::CommonMethods::Install install) {
    installing_methods_.installs_through(std::move(install));
  }

  /// Returns one verdict for each address, in their order. Starts one worker for all addresses without a remembered
  /// verdict, and throws if that worker fails.
  awaitable<std::vector<qv_sdk::text::JsonObject>> probe(plugins::InstalledPlugin plugin,
                                                         std::vector<std::string> urls);

  /// Returns the plug-ins whose masks claim an address, with what they say about it. All that are usable are asked at
  /// once. If one fails, its own verdict says why, and the others stand.
  awaitable<std::vector<Candidate>> ask_candidates(std::string source);

  /// Returns what the plug-in wants to know about one address, given the `answers` so far. Asks anew each time, since
  /// people edit such forms. If the plug-in has no questions or fails, the result holds nothing but the address.
  awaitable<qv_sdk::AskAbout> ask_about(plugins::InstalledPlugin plugin, std::string url,
                                        qv_sdk::text::JsonObject answers, bool wizard);

  /// Returns no offers if the plug-in has none, or fails.
  awaitable<SearchOffers> searches(plugins::InstalledPlugin plugin);

  /// Returns the address of a picture for a project of these sources, or an empty text if the plug-in has named none.
  std::string preview_for(std::string_view plugin_id, const std::vector<std::string>& urls) const;

  // To be called when a plug-in has changed, or may have.
  void forget_probes(std::string_view plugin_id) { verdicts_.forget(plugin_id); }
  void forget_all_probes() { verdicts_.forget_all(); }
  void catalog_changed(const std::set<std::string>& plugin_ids);

 private:
  /// Starts a worker, and returns what `ask` makes of its harness. The worker may call `methods` meanwhile.
  template <class Ask>
  std::invoke_result_t<Ask, plugins::WorkerHarness&> with_worker(plugins::InstalledPlugin plugin,
                                                                 messaging::CommonMethods& methods, Ask ask);

  awaitable<void> ask_verdict(Candidate& candidate, std::string source);

  Services services_;
  messaging::CommonMethods reading_methods_;
  messaging::CommonMethods installing_methods_;
  Verdicts verdicts_;
};

}  // namespace qv_core::questions
