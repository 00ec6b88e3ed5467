#include "qv_sdk/transfer/pump.hpp"

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/use_future.hpp>
#include <cmath>
#include <functional>
#include <unordered_set>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/support/scoped_count.hpp"
#include "qv_sdk/transfer/file_queue.hpp"

namespace qv_sdk::transfer {
namespace {

namespace asio = boost::asio;
using text::JsonArray;
using text::JsonObject;

constexpr Logger LOG("qv_sdk.transfer.pump");

constexpr std::chrono::milliseconds GLANCE(100);  // between two looks at what sends no notice, such as a stop

constexpr std::string_view CATEGORY = "run";  // of the pump's lines in the journal

JsonObject settings_of(RunContext& context, std::string_view owner, JsonArray keys) {
  return text::or_empty<JsonObject>(
      context.call_without_timeout(requests::SETTINGS_GET, {{"owner", owner}, {"keys", std::move(keys)}}));
}

/// The time-outs that the person has set for all downloads replace those that came with the run.
DownloadSettings settings_for(RunContext& context, JsonObject numbers) {
  numbers.update(settings_of(context, messages::handler_address("http"), {"connect_timeout", "read_timeout"}));
  return DownloadSettings::from_json(numbers);
}

std::vector<HostRule> rules_from(const JsonArray& hosts) {
  std::vector<HostRule> rules;
  for (const JsonObject& host : objects_in(hosts)) {
    HostRule rule{.mask = text::optional_text(host["mask"]).value_or(""),
                  .connections = to_integer(host["connections"]),
                  .min_interval = host["min_interval"].number().value_or(0)};
    try {
      rule.check();
      rules.push_back(std::move(rule));
    } catch (const InvalidHostPolicy& error) {
      LOG.warning("a rule for hosts is left out: {}", error.what());
    }
  }
  return rules;
}

HostPolicy policy_for(RunContext& context, const Pump::Options& options) {
  const auto host_default = to_integer(settings_of(context, messages::CORE, {"host_connections"})["host_connections"]);
  const std::int64_t overall = options.connections.value_or(to_integer(options.settings["overall"]).value_or(0));
  return {.overall = overall == 0 ? Pump::DEFAULT_CONNECTIONS : overall,
          .default_connections = host_default.value_or(DEFAULT_HOST_CONNECTIONS)};
}

Destination::Rules rules_for(const CoreItems& items, OnExisting on_existing, bool has_files) {
  const DestinationFacts found = items.destination();
  return {.on_existing = on_existing,
          .has_earlier_files = has_files || found.is_shared,
          .is_shared = found.is_shared,
          .names = found.rules,
          .mount = found.mount};
}

thread_local std::int64_t headers_hooks_running = 0;

/// Lets `Pump::slot` know when `on_headers` calls it.
Hooks with_mark(Hooks hooks) {
  if (hooks.on_headers) {
    hooks.on_headers = [ask = std::move(hooks.on_headers)](const HeadersView& view) {
      const ScopedCount running(headers_hooks_running);
      return ask(view);
    };
  }
  return hooks;
}

/// Returns "" for a broken address: its file fails when its turn comes.
std::string host_or_none(const std::string& url) {
  try {
    return host_of(url);
  } catch (const InvalidHostPolicy&) {
    return "";
  }
}

}  // namespace

/// All that the pump's thread works with. Owned by that thread, too, which outlives the pump if a disk hangs.
struct Pump::Impl {
  Impl(Options options, PumpFolders its_folders)
      : context(options.context),
        claim(context->claim_pump()),
        folders(std::move(its_folders)),
        ledger(std::make_shared<Ledger>(options.state_dir, options.resume)),
        not_to_fetch(std::make_shared<const CoreItems::Keys>(CoreItems(context).not_to_fetch())),
        thrown_away(CoreItems(context).thrown_away()),
        gates(policy_for(*context, options)),
        lends_permits(!options.connections),
        client(loop.executor()),
        destination(options.destination_root,
                    rules_for(CoreItems(context), options.on_existing, !not_to_fetch->empty()), ledger,
                    std::bind_front(&CoreItems::reserve_name, CoreItems(context)), loop.pool()),
        disk_space(options.destination_root, loop.pool()),
        transfers({client, gates, destination, disk_space, loop.pool()}, settings_for(*context, options.settings),
                  std::make_shared<const Hooks>(with_mark(std::move(options.hooks)))),
        queue({context, folders, ledger, not_to_fetch, thrown_away, inherited, gates, destination, transfers, loop}) {
    gates.declare(rules_from(options.host_rules));
    destination.reserve_leftovers([this](const std::string& key) { return not_to_fetch->contains(key); });
    resume(ledger->take_inherited());
  }

  void resume(std::vector<Ledger::OwedFile> owed_files) {
    const auto left =
        std::ranges::count_if(owed_files, [&](const auto& owed) { return !not_to_fetch->contains(owed.key); });
    if (left > 0) {
      context->log("transfer.resumed", {{"count", left}}, CATEGORY);
    }
    for (Ledger::OwedFile& owed : owed_files) {
      context->raise_if_stopping();
      const auto [file, needs_login] = ledger->read(owed);
      context->emit(file.item);
      if (needs_login && !has_nothing_to_do(owed.key)) {
        held_back.push_back(std::move(owed));
      } else {
        inherited.add(file);
        add(file, file.to_text(), true);
      }
    }
  }

  /// Queues the files that were held back, unless the plug-in has submitted them again. Does nothing after a stop.
  void add_held_back() {
    for (const Ledger::OwedFile& owed : std::exchange(held_back, {})) {
      if (must_stop()) {
        return;
      }
      if (register_key(owed.key)) {
        const Wanted file = ledger->read(owed).file;
        add(file, file.to_text(), true);
      }
    }
  }

  /// Returns whether the core says not to fetch the file, and there is nothing to refresh or to remove of it.
  bool has_nothing_to_do(const std::string& key) const {
    return not_to_fetch->contains(key) && destination.rules().on_existing != OnExisting::REFRESH &&
           !ledger->trace_of(key);
  }

  /// Notes a key. Returns false if it has come before.
  bool register_key(const std::string& key) {
    const std::lock_guard lock(mutex);
    return seen.insert(key).second;
  }

  /// Notes a file that was submitted, and numbers it if its key is new. Returns whether to queue it. False if its key
  /// has come before, if there is nothing to do for it, or if it is an inherited one that is queued already.
  bool register_file(Wanted& file) {
    const std::string key = file.key();
    if (!register_key(key)) {
      return false;
    }
    discarded += thrown_away.contains(key) ? 1 : 0;
    file.number = destination.planned_names().take_number(destination.folded(file.relative_path()));
    return !has_nothing_to_do(key) && !inherited.update(file);
  }

  bool must_stop() const { return is_left || context->stopping(); }

  void run() {
    try {
      loop.run(work());
    } catch (const std::exception&) {
      failure = std::current_exception();
    }
    claim.reset();
    has_ended = true;
  }

  awaitable<void> work() {
    const bool is_done = co_await loop::with_limit(finish(), watch());
    if (!is_done) {
      co_await queue.stop();
    }
    co_await loop.pool().run([ledger = ledger] { ledger->close(); });
  }

  /// Never returns after a stop, which may have kept the plug-in from naming all files: those that wait for the names
  /// of others are still owed.
  awaitable<void> finish() {
    co_await closing.wait([this] { return end && !must_stop(); });
    co_await queue.finish(end == End::FAILED);
  }

  /// Returns when the pump must stop. Until then, lends the places of silent servers, keeps the core from taking the
  /// run for one that hangs, and lets no file wait for names that may not come.
  awaitable<void> watch() {
    while (!must_stop()) {
      if (lends_permits) {
        gates.lend_permits();
      }
      if (transfers.is_at_work()) {
        context->keep_alive();
      }
      queue.start_decided();
      co_await loop::sleep(GLANCE);
    }
  }

  /// Looks here whether the file's name is free, since the plug-in's thread may wait for the disk. That saves every
  /// file a turn in the pool.
  void add(const Wanted& file, std::string form, bool is_inherited = false) {
    destination.planned_names().add(file.key(), destination.folded(file.relative_path()), file.number);
    FileQueue::QueuedFile queued{.form = std::move(form), .is_inherited = is_inherited};
    if (file.number == 1 && !destination.rules().has_earlier_files && !ledger->trace_of(file.key())) {
      Destination::NamePreview name = destination.preview(file.relative_path());
      queued.free_target = std::move(name.free_target);
      if (name.is_undecided && !transfers.asks_for_names()) {
        queued.decided_name = file.relative_path();
      }
    }
    asio::post(loop.executor(), [this, host = host_or_none(file.url()), queued = std::move(queued)]() mutable {
      queue.add(host, std::move(queued));
    });
  }

  loop::EventLoop loop;  // destroyed last: the others wait on it
  const std::shared_ptr<RunContext> context;
  std::shared_ptr<const void> claim;  ///< until the pump's thread ends
  const PumpFolders folders;
  const std::shared_ptr<Ledger> ledger;
  const std::shared_ptr<const CoreItems::Keys> not_to_fetch;
  const CoreItems::Keys thrown_away;
  InheritedFiles inherited;

  /// Inherited files that take a login. It may have expired, and many sites then send a page in place of each file. So
  /// these wait until the plug-in submits them again, or has nothing more to submit. Used by its main thread alone.
  std::vector<Ledger::OwedFile> held_back;

  TransferGates gates;
  const bool lends_permits;  ///< false if the plug-in itself has set `connections`
  http::Client client;
  Destination destination;
  DiskSpace disk_space;
  TransferLoop transfers;
  FileQueue queue;
  loop::Condition closing;
  std::optional<End> end;
  std::atomic<bool> is_left = false;  ///< closed without waiting for the files
  std::exception_ptr failure;
  std::atomic<bool> has_ended = false;

  std::mutex mutex;
  std::unordered_set<std::string> seen;     ///< keys that were submitted in this run
  std::atomic<std::int64_t> discarded = 0;  ///< of these, files that the person has thrown away
};

Pump::Pump(Options options) : impl_(open(std::move(options))), thread_("qv-transfer", [impl = impl_] { impl->run(); }) {
  impl_->context->pump_takes_files(true);
  impl_->context->watch_waiting([impl = impl_] { return waits_from(impl->gates.snapshot()); });
}

std::shared_ptr<Pump::Impl> Pump::open(Options options) {
  const PumpFolders folders(options.context, options.destination_root, options.state_dir);
  return folders.write([&] { return std::make_shared<Impl>(std::move(options), folders); });
}

Pump::~Pump() {
  try {
    close(End::STOPPED);
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).error("a pump that nobody has closed had failed");
  }
}

void Pump::submit(Wanted file) {
  RunContext& context = *impl_->context;
  context.raise_if_stopping();
  if (impl_->has_ended) {
    throw std::logic_error("this pump is closed, and takes no more files");
  }
  context.emit(file.item);
  if (impl_->register_file(file)) {
    std::string form = file.to_text();
    impl_->folders.write([&] { impl_->ledger->add_owed(file, form); });
    impl_->add(file, std::move(form));
  }
}

void Pump::close(End end) {
  if (std::exchange(is_closed_, true)) {
    return;
  }
  Impl& impl = *impl_;
  if (impl.context->is_in_a_fork()) {
    return;  // only the plug-in's own process has the thread
  }
  impl.is_left = end == End::STOPPED;
  impl.context->pump_takes_files(false);
  impl.add_held_back();
  asio::post(impl.loop.executor(), [impl = impl_, end] {
    impl->end = end;
    impl->closing.notify();
  });
  while (!thread_.wait(GLANCE)) {
    if (impl.must_stop() && !thread_.wait(STOP_TIMEOUT)) {
      impl.context->log("transfer.abandoned", {{"seconds", std::lround(STOP_TIMEOUT.count())}}, CATEGORY);
      return;
    }
  }
  impl.context->watch_waiting({});
  if (impl.failure) {
    std::rethrow_exception(impl.failure);
  }
  for (const auto& [key, count] : {std::pair("transfer.recognised", impl.queue.recognised()),
                                   {"transfer.left_alone", impl.queue.left_alone()},
                                   {"transfer.left_out", impl.discarded.load()}}) {
    if (count > 0) {
      impl.context->log(key, {{"count", count}}, CATEGORY);
    }
  }
}

TransferGates& Pump::gates() {
  impl_->context->refuse_in_a_fork();
  return impl_->gates;
}

/// Runs `work` on the loop's thread, to which the gates belong, and blocks until it has ended.
template <class Result>
Result Pump::ask_loop(awaitable<Result> work) {
  RunContext& context = *impl_->context;
  context.refuse_in_a_fork();
  std::future<Result> result = asio::co_spawn(impl_->loop.executor(), std::move(work), asio::use_future);
  const auto refuse_if_over = [&] {
    context.raise_if_stopping();
    if (impl_->has_ended) {
      throw std::logic_error("this pump is closed, and lets nobody wait");
    }
  };
  while (result.wait_for(GLANCE) != std::future_status::ready) {
    refuse_if_over();
  }
  try {
    return result.get();
  } catch (const std::future_error&) {  // the loop has ended, and destroyed the work
    refuse_if_over();
    throw;
  }
}

/// The slot is also destroyed on the loop's thread.
std::shared_ptr<const TransferGates::Slot> Pump::slot(std::string host) {
  if (headers_hooks_running > 0) {
    throw std::logic_error(
        "on_headers can't wait for a place: the answer that it decides on holds one. Use the network before you submit "
        "the file, or in on_body");
  }
  const auto take = [](std::shared_ptr<Impl> impl,
                       std::string name) -> awaitable<std::shared_ptr<const TransferGates::Slot>> {
    auto* const slot = new TransferGates::Slot(co_await impl->gates.slot(std::move(name)));
    co_return std::shared_ptr<const TransferGates::Slot>(slot, [impl](const TransferGates::Slot* held) {
      if (!impl->context->is_in_a_fork()) {
        asio::post(impl->loop.executor(), [impl, held] { delete held; });
      }
    });
  };
  return ask_loop(take(impl_, std::move(host)));
}

HostLimits Pump::tighten(std::string host, std::optional<std::int64_t> connections,
                         std::optional<double> min_interval) {
  const auto work = [](std::shared_ptr<Impl> impl, auto... arguments) -> awaitable<HostLimits> {
    co_return impl->gates.tighten(arguments...);
  };
  return ask_loop(work(impl_, std::move(host), connections, min_interval));
}

double Pump::back_off(std::string host, double seconds) {
  const auto work = [](std::shared_ptr<Impl> impl, auto... arguments) -> awaitable<double> {
    co_return impl->gates.back_off(arguments...);
  };
  return ask_loop(work(impl_, std::move(host), seconds));
}

}  // namespace qv_sdk::transfer
