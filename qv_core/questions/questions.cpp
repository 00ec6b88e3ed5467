/*
 * Answers what a waiting person needs to know from plug-ins: verdicts on addresses, forms for one
 * address, and searches. A question that needs a worker goes through `with_worker`, which gives it
 * a harness and clears up after it. `probe` looks among the remembered verdicts first and asks a
 * worker about the rest, while forms and searches aren't remembered here. Failures end
 * differently: `probe` throws, `ask_verdict` turns that into a verdict, and forms and searches
 * fall back to an empty result. Raw forms and words are read on the thread pool, so a large answer
 * doesn't hold up the loop.
 */
#include "qv_core/questions/questions.hpp"

#include <algorithm>
#include <map>

#include "qv_core/plugins/harness.hpp"
#include "qv_core/questions/readable.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/probe.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::questions {
namespace {

namespace text = qv_sdk::text;
using plugins::InstalledPlugin;
using plugins::WorkerHarness;
using qv_sdk::AskAbout;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.api.services");

/// For an answer that a person can do without. If the question fails, logs `warning`, and returns `std::nullopt`.
awaitable<std::optional<JsonObject>> answer_or_none(awaitable<JsonObject> question, std::string warning) {
  try {
    co_return co_await std::move(question);
  } catch (const std::exception&) {
    // A cancellation must pass through. Otherwise it would be logged as a failure of the plug-in,
    // and the cancelled caller would go on with an empty answer.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("{}", warning);
    co_return std::nullopt;
  }
}

}  // namespace

// The services are held by reference and must outlive this object. Of the two sets of methods,
// `installs_through` equips just the second, so workers that probe or list searches don't get that
// installer. Both read `services_`, which is declared before them and so is initialized first.
Questions::Questions(const Services& services)
    : services_(services),
      reading_methods_(services_.settings),
      installing_methods_(services_.settings),
      verdicts_(services_.clock) {}

template <class Ask>
std::invoke_result_t<Ask, WorkerHarness&> Questions::with_worker(InstalledPlugin plugin,
                                                                 messaging::CommonMethods& methods, Ask ask) {
  // The lambda holds its own copies of the paths and the id, so the pool's thread shares no object
  // with the loop's thread.
  const auto home_dir =
      co_await services_.pool.run([paths = services_.paths, id = plugin.id()] { return paths.home_dir(id); });
  // The random address stands for this one worker, and `owner` for the plug-in, which may have
  // several workers at once. The cleanup below can thus forget this reader without touching the
  // others.
  const std::string address = plugins::random_address();
  const std::string owner = qv_sdk::messages::plugin_address(plugin.id());
  WorkerHarness harness(plugin.manifest, {.address = address,
                                          .rpc_handler = methods.handler_for(address, owner),
                                          .home_dir = home_dir,
                                          .catalog_dir = services_.paths.catalog_dir(plugin.id()),
                                          .engines = services_.engines,
                                          .pool = &services_.pool});
  // The cleanup runs whether the question succeeds or throws. The harness, `ask` and `address`
  // live in this frame and are used by reference, so the answer must be awaited here, before the
  // frame ends.
  co_return co_await loop::finally(harness.within(ask(harness)), [&]() -> awaitable<void> {
    services_.settings.forget_reader(address);
    co_return;
  });
}

awaitable<std::vector<JsonObject>> Questions::probe(InstalledPlugin plugin, std::vector<std::string> urls) {
  std::map<std::string, JsonObject> answers;
  std::vector<std::string> unknown_urls;
  for (const std::string& url : urls) {
    if (auto remembered = verdicts_.recall(plugin.id(), url)) {
      answers.insert_or_assign(url, *std::move(remembered));
    } else {
      unknown_urls.push_back(url);
    }
  }
  if (!unknown_urls.empty()) {
    // Read before the worker starts, so that a change of the plug-in meanwhile is noticed. If this
    // is 4 and `forget_probes` makes it 5 during the question, `remember` drops the verdicts,
    // though this caller still gets them.
    const std::uint64_t generation = verdicts_.generation_of(plugin.id());
    // Moves the addresses out, so `ask` can be called once, and `unknown_urls` mustn't be read
    // afterwards.
    const auto ask = [&](WorkerHarness& harness) { return harness.probe(std::move(unknown_urls)); };
    for (JsonObject& verdict : objects_in(co_await with_worker(plugin, reading_methods_, ask))) {
      // Verdicts are matched by the address they name, not by position, so a worker may answer in
      // another order. `remember` gets a copy, because the verdict itself is moved away after it.
      const std::string url = optional_text(verdict["url"]).value_or("");
      verdicts_.remember(plugin.id(), generation, url, verdict);
      answers.insert_or_assign(url, std::move(verdict));
    }
  }
  std::vector<JsonObject> verdicts;
  verdicts.reserve(urls.size());
  // Gives exactly one verdict for each requested address, which `ask_verdict` relies on when it
  // takes the first. For a, b, a the result has three entries, and so a found verdict is copied,
  // not moved. An address that the worker left out counts as unreachable, but that isn't
  // remembered.
  for (const std::string& url : urls) {
    const auto found = answers.find(url);
    verdicts.push_back(found == answers.end() ? JsonObject{{"url", url}, {"verdict", qv_sdk::Verdict::UNREACHABLE}}
                                              : found->second);
  }
  co_return verdicts;
}

awaitable<std::vector<Candidate>> Questions::ask_candidates(std::string source) {
  std::vector<Candidate> candidates;
  for (InstalledPlugin& plugin : services_.plugins.candidates_for(source)) {
    candidates.push_back({std::move(plugin)});
  }
  std::vector<awaitable<void>> questions;
  questions.reserve(candidates.size());
  // The questions keep references into `candidates`, so the vector must be complete before the
  // first is made. Adding a candidate later could move the elements and leave those references
  // dangling.
  for (Candidate& candidate : candidates) {
    questions.push_back(ask_verdict(candidate, source));
  }
  co_await loop::when_all(std::move(questions));
  co_return candidates;
}

awaitable<void> Questions::ask_verdict(Candidate& candidate, std::string source) {
  auto& [plugin, verdict] = candidate;
  // A plug-in that can't be used gets its verdict without a worker being started.
  if (!plugin.usable()) {
    verdict = {{"verdict", "unavailable"}};
    co_return;
  }
  try {
    verdict = std::move((co_await probe(plugin, {source})).front());
  } catch (const std::exception& failure) {
    // Without this, a cancelled question would end as an unreachable verdict, and `ask_candidates`
    // would carry on.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("probe of {} failed for {}", plugin.id(), host_in(source));
    // This verdict goes to the candidate alone and isn't remembered, so the next question tries
    // the plug-in again. The text of an exception may hold invalid UTF-8, which is replaced before
    // it goes into JSON.
    verdict = {{"verdict", qv_sdk::Verdict::UNREACHABLE},
               {"error_key", "probe.failed"},
               {"params", JsonObject{{"detail", text::replace_invalid(failure.what())}}}};
  }
}

awaitable<AskAbout> Questions::ask_about(InstalledPlugin plugin, std::string url, JsonObject answers, bool wizard) {
  // Holds just the address so far, and is returned like this if the plug-in has no such settings
  // or doesn't answer.
  AskAbout result{.url = url};
  if (!plugin.manifest->per_address_settings) {
    co_return result;
  }
  const auto ask = [&](WorkerHarness& harness) { return harness.ask_about(url, std::move(answers), wizard); };
  auto answer =
      co_await answer_or_none(with_worker(plugin, installing_methods_, ask),
                              fmt::format("plugin {} did not answer ask_about for {}", plugin.id(), host_in(url)));
  if (answer) {
    // The lambda owns all that it reads, since it runs on another thread. Sections and words are
    // read separately, so an unreadable dictionary doesn't cost the person the form.
    result = co_await services_.pool.run([id = plugin.id(), url, answer = *std::move(answer)] {
      return AskAbout{url, readable_sections(answer["settings_schema"], id), qv_sdk::read_menu(answer["menu"]),
                      readable_words(answer["i18n"], id)};
    });
  }
  co_return result;
}

awaitable<SearchOffers> Questions::searches(InstalledPlugin plugin) {
  if (!plugin.manifest->offers_searches) {
    co_return SearchOffers();
  }
  const auto ask = [](WorkerHarness& harness) { return harness.searches(); };
  auto answer = co_await answer_or_none(with_worker(plugin, reading_methods_, ask),
                                        fmt::format("plugin {} did not answer searches", plugin.id()));
  if (!answer) {
    co_return SearchOffers();
  }
  co_return co_await services_.pool.run([id = plugin.id(), answer = *std::move(answer)] {
    return SearchOffers{objects_in(answer["searches"]), readable_words(answer["i18n"], id)};
  });
}

// Forgets before it publishes, so that a listener that probes at once isn't given an old verdict.
// Probes already under way can't store theirs either, since the generation has changed.
void Questions::catalog_changed(const std::set<std::string>& plugin_ids) {
  std::ranges::for_each(plugin_ids, [this](const std::string& id) { forget_probes(id); });
  services_.events.publish(CATALOG_CHANGED, {{"plugins", text::array_of(plugin_ids)}});
}

// Looks at remembered verdicts without starting a worker. The order of `urls` decides: the first
// address with a picture wins.
std::string Questions::preview_for(std::string_view plugin_id, const std::vector<std::string>& urls) const {
  for (const std::string& url : urls) {
    if (std::string preview = verdicts_.preview_of(plugin_id, url); !preview.empty()) {
      return preview;
    }
  }
  return "";
}

}  // namespace qv_core::questions
