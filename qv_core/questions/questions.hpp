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

/// Where a plug-in can start from a phrase. Nothing in the offers is checked.
struct Offers {
  std::vector<qv_sdk::text::JsonObject> offers{};
  qv_sdk::i18n::Tables words{};
};

/// Each question has a worker of its own, which is gone before the answer is there, or when the task that asks is
/// cancelled. Belongs to the loop's thread.
class Questions {
 public:
  struct Services {
    const CorePaths& paths;
    loop::Pool& pool;
    plugins::PluginRegistry& plugins;
    settings::SettingsService& settings;
    Broadcaster& events;
    qv_sdk::Clock& clock;
    engines::Leases& engines;
  };

  explicit Questions(const Services& services);

  /// For workers that are asked about one address: they may fetch what they lack for it. What `install` has begun it
  /// must end by itself, as the person may leave meanwhile.
  void installs_through(messaging::CommonMethods::Install install) { installing_.installs_through(std::move(install)); }

  /// One answer for each address, in their order. All that no verdict is remembered for go to one worker. Fails if
  /// that does.
  awaitable<std::vector<qv_sdk::text::JsonObject>> probe(plugins::InstalledPlugin plugin,
                                                         std::vector<std::string> urls);

  /// Who takes an address. All are asked at once, and one that can't answer costs only its own verdict.
  awaitable<std::vector<Candidate>> ask_candidates(std::string source);

  /// What the plug-in wants to know about one address, with what it was told before. Asked anew each time: people edit
  /// such forms. Nothing but the address when the plug-in doesn't ask, or fails.
  awaitable<qv_sdk::AskAbout> ask_about(plugins::InstalledPlugin plugin, std::string url,
                                        qv_sdk::text::JsonObject answers, bool wizard);

  /// Nothing when the plug-in has none, or fails.
  awaitable<Offers> searches(plugins::InstalledPlugin plugin);

  /// The address of a picture for a project of these sources, as far as the plug-in has told of one. Empty without one.
  std::string preview_for(std::string_view plugin_id, const std::vector<std::string>& urls) const;

  // For when a plug-in has become another one, or may have.
  void forget_probes(std::string_view plugin_id) { verdicts_.forget(plugin_id); }
  void forget_all_probes() { verdicts_.forget_all(); }
  void catalog_changed(const std::set<std::string>& plugin_ids);

 private:
  /// `ask` is given the harness of a fresh worker, which may call `methods` meanwhile.
  template <class Ask>
  std::invoke_result_t<Ask, plugins::WorkerHarness&> converse(plugins::InstalledPlugin plugin,
                                                              messaging::CommonMethods& methods, Ask ask);

  awaitable<void> judge(Candidate& candidate, std::string source);

  Services core_;
  messaging::CommonMethods reading_;
  messaging::CommonMethods installing_;
  Verdicts verdicts_;
};

}  // namespace qv_core::questions
