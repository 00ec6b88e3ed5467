#include "qv_sdk/transfer/transfer_loop.hpp"

#include <algorithm>

#include "qv_sdk/manners.hpp"
#include "qv_sdk/support/scoped_count.hpp"
#include "qv_sdk/transfer/request_attempt.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace asio = boost::asio;
using text::JsonObject;
using work::TransientError;

/// An attempt that has brought so much more of a file than any before it wasn't vain, and the next ones count anew.
constexpr std::int64_t PROGRESS = 64 << 10;

constexpr int UNAVAILABLE = 503;

/// For so many seconds of its wait, a file that a host has refused as busy keeps its turn.
constexpr ClockSeconds CALM{10};

}  // namespace

/// The transfer of one file, through all its addresses and attempts to its one end. A file that isn't to come leaves
/// nothing behind. A failure leaves what the next attempt can continue.
class TransferLoop::FileTransfer {
 public:
  FileTransfer(TransferLoop& transfers, const Wanted& file, std::optional<Place>& place, const Observer& observer)
      : transfers_(transfers), state_{.file = file, .place = place, .observer = observer} {}

  awaitable<FetchResult> run() {
    std::string address = state_.file.url();
    for (const std::string& next : state_.file.fallbacks) {
      try {
        co_return co_await fetch_from(std::move(address), false);
      } catch (const TooLarge&) {
        throw;
      } catch (const work::TransferError&) {
        address = next;  // which may serve it
      }
    }
    co_return co_await fetch_from(std::move(address), true);
  }

 private:
  awaitable<FetchResult> fetch_from(std::string address, bool is_last) {
    state_.address = std::move(address);
    for (std::int64_t attempt = 1;; ++attempt) {
      std::optional<TransientError> failure;
      bool is_empty = false;
      try {
        co_return co_await run_requests();
      } catch (const NameTaken& taken) {
        failure = taken;
        is_empty = true;
      } catch (const TransientError& error) {
        failure = error;
        is_empty = place_ && !place_->begun && !place_->existing;
      }
      if (is_empty && !place_->is_on_record) {
        services_.destination.release_number(*place_);  // until the next attempt, another project may fetch the file
        place_.reset();
      }
      if (has_progressed()) {
        attempt = 1;
      }
      // If `finish` has failed, the task can't be cancelled until this is reset.
      co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
      state_.observer.idle_changed(false);
      co_await wait_after(*failure, attempt, is_last);
    }
  }

  /// Returns whether the last attempt has brought more of the file than any before it. Only what has reached the
  /// partial file counts.
  bool has_progressed() {
    const std::int64_t size = place_ ? place_->begun.value_or(0) : 0;
    const std::int64_t before = std::exchange(longest_, std::max(longest_, size));
    return size - before >= PROGRESS;
  }

  /// Makes one request after the other until the file is here. Begins at its own address each time, since a redirect
  /// may be valid for a moment only.
  awaitable<FetchResult> run_requests() {
    state_.request = {.url = state_.address};
    while (true) {
      RequestAttempt::Outcome outcome = co_await RequestAttempt(transfers_, state_).run();
      if (auto* const next = std::get_if<Request>(&outcome)) {
        state_.request = std::move(*next);
      } else if (auto* const refusal = std::get_if<Abort>(&outcome)) {
        co_return co_await end_without_file(std::move(*refusal));
      } else {
        const auto& version = std::get<RequestAttempt::Complete>(outcome).version;
        co_return version ? co_await finish(*version) : co_await end_with_existing();
      }
    }
  }

  /// Flushes the file and gives it its name. The connection has been given back, so it doesn't idle while the disk
  /// works. Can't be cancelled: a whole file gets its name even if a stop comes now.
  awaitable<FetchResult> finish(NewVersion& version) {
    co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
    const CountingGate::Permit permit = co_await transfers_.finishing_limit_.acquire();
    state_.observer.idle_changed(true);
    co_await version.compare(true);
    if (place_->presence != Presence::TO_FETCH) {
      co_return co_await end_with_existing();
    }
    if (place_->trace.replaces) {  // an older file, which goes only if this one stays
      if (const auto refusal = co_await ask_on_body(place_->part, version.size())) {
        co_return co_await end_without_file(*refusal);
      }
    }
    const bool is_new = co_await version.put_in_place();
    co_return is_new ? co_await end_landed(version.size()) : co_await end_with_existing();
  }

  /// Ends a file that needn't come, by what is in its place.
  awaitable<FetchResult> end_with_existing() {
    switch (place_->presence) {
      case Presence::UNDECIDED:
        co_return Undecided{place_->trace.planned};
      case Presence::LANDED:
        co_return co_await end_landed(place_->existing->size());
      case Presence::LEFT_ALONE:
        co_return co_await end_without_file(LeftAlone());
      case Presence::RECOGNISED:
      case Presence::TO_FETCH:
        break;
    }
    const ExistingFile& ours = *place_->existing;
    FileInPlace recognised = landed(ours.size(), ours.version);
    recognised.was_there = true;
    recognised.is_persons = !ours.was_fetched;
    co_return co_await end_without_file(std::move(recognised));
  }

  /// Ends a file of which nothing new is kept. What has come of it goes, and then its trace.
  awaitable<FetchResult> end_without_file(FetchResult result) {
    if (place_ && place_->begun) {
      co_await services_.destination.discard(state_.key, *place_);
    }
    co_return result;
  }

  /// Ends a file that has its name, perhaps by an earlier run that didn't come to judge it. One that has replaced an
  /// older file was judged before. Its trace stays until the core has it on record.
  awaitable<FetchResult> end_landed(std::int64_t size) {
    if (!place_->trace.replaces) {
      if (auto refusal = co_await ask_on_body(place_->target, size)) {
        co_await services_.destination.remove_landed(state_.key, *place_);
        co_return *std::move(refusal);
      }
    }
    const auto known_size =
        transfers_.hooks_->on_body ? std::nullopt : std::optional(size);  // the plug-in may change it
    co_return landed(known_size, place_->trace.version());
  }

  FileInPlace landed(std::optional<std::int64_t> size, std::optional<Version> version) const {
    if (version && state_.address != state_.file.url()) {
      version->tag.reset();  // the next run will ask the file's own address first
    }
    return {.name = place_->trace.name, .size = size, .version = std::move(version)};
  }

  /// Asks `on_body`. Returns the reason if the plug-in drops the file.
  awaitable<std::optional<Abort>> ask_on_body(PathText path, std::int64_t size) {
    if (!transfers_.hooks_->on_body) {
      co_return std::nullopt;
    }
    co_return co_await transfers_.ask_plugin(transfers_.other_hooks_limit_, &Hooks::on_body,
                                             BodyView{.key = state_.key,
                                                      .url = state_.file.url(),
                                                      .path = std::move(path),
                                                      .size = size,
                                                      .known = state_.file.known});
  }

  /// Waits until the next attempt is due, or throws the last failure if there is to be none.
  awaitable<void> wait_after(const TransientError& failure, std::int64_t attempt, bool is_last) {
    const RetryPolicy& retry = transfers_.settings_.retry;
    const std::string& host = state_.request.host;
    const auto status = to_integer(failure.params()["status"]);
    const auto [verdict, is_plugins_own] = co_await ask_about(failure, status, attempt, is_last, host);
    std::optional<double> asked = failure.retry_after();
    if (const auto* const hold = std::get_if<HoldHost>(&verdict)) {
      asked = hold->seconds;
    } else if (const auto* const later = std::get_if<RetryLater>(&verdict)) {
      asked = later->seconds;
    }
    const bool is_over = retry.exhausted(attempt) || !retry.worth_waiting(asked);
    const bool is_about_host = std::holds_alternative<HoldHost>(verdict);
    if (is_about_host && is_over) {
      services_.gates.tighten(host, 1, {});
    } else if (is_about_host) {
      services_.gates.back_off(host, *asked);
      if (status == RATE_LIMITED) {
        services_.gates.slow_down(host, state_.request.start);
      }
    }
    if (is_over || std::holds_alternative<GiveUp>(verdict)) {
      JsonObject params{{"attempts", attempt}, {"url", state_.request.url}};
      params.update(failure.params());
      throw TransientError(failure.key(), std::move(params));
    }
    const double delay = retry.delay_before(attempt + 1, asked);
    const auto shown = asked ? services_.gates.resting(host, delay) : nullptr;
    const ScopedCount waiting(transfers_.own_waits_);
    const ClockSeconds due = services_.clock.monotonic() + ClockSeconds(delay);
    const bool wants_calm = asked || status == RATE_LIMITED || status == UNAVAILABLE;
    if ((asked && is_plugins_own) ||  // the plug-in knows whose trouble it is
        co_await keep_turn(host, delay, wants_calm ? CALM : ClockSeconds(0))) {
      state_.observer.idle_changed(true);
    }
    co_await services_.clock.sleep(due - services_.clock.monotonic());
    state_.observer.idle_changed(false);
  }

  /// Waits until the file, whose next attempt is due in `delay` seconds, steps aside for another one of its host.
  /// Returns false if it doesn't before that.
  ///
  /// While a host is down or wants calm, each file that has failed holds up one behind it, so that few are tried in
  /// vain. If the host serves others meanwhile, the trouble is this file's own, and it steps aside, but not before
  /// `patience` is over. While the host serves none, one file steps aside now and then: only those that hold up the
  /// others may be in trouble.
  awaitable<bool> keep_turn(std::string host, double delay, ClockSeconds patience) {
    const ClockSeconds calm_until = services_.clock.monotonic() + patience;
    if (ClockSeconds(delay) <= patience || !co_await services_.gates.may_try_another(host, delay)) {
      co_return false;
    }
    co_await services_.clock.sleep(calm_until - services_.clock.monotonic());
    co_return true;
  }

  struct Decision {
    RefusalVerdict verdict;
    bool is_plugins_own = false;  ///< other than what plain HTTP suggests
  };

  /// Decides how to go on after a failure. The plug-in is asked only if the server has answered with a status: a broken
  /// connection is simply tried again.
  awaitable<Decision> ask_about(const TransientError& failure, std::optional<std::int64_t> status, std::int64_t attempt,
                                bool is_last, std::string host) {
    if (!status) {
      co_return Decision{RetryLater{failure.retry_after()}};
    }
    const RefusalFacts facts{static_cast<int>(*status), failure.retry_after(), is_last};
    const RefusalVerdict usual = standard(facts);
    if (!transfers_.hooks_->on_refusal) {
      co_return Decision{usual};
    }
    const RefusalVerdict verdict =
        co_await transfers_.ask_plugin(transfers_.other_hooks_limit_, &Hooks::on_refusal,
                                       RefusalView{.url = state_.request.url,
                                                   .status = facts.status,
                                                   .headers = failure.headers(),
                                                   .retry_after = facts.retry_after,
                                                   .attempt = attempt,
                                                   .last = is_last,
                                                   .answering = services_.gates.answering(host),
                                                   .key = state_.key,
                                                   .known = state_.file.known});
    co_return Decision{verdict, verdict != usual};
  }

  TransferLoop& transfers_;
  const Services& services_ = transfers_.services_;
  TransferState state_;
  std::optional<Place>& place_ = state_.place;
  std::int64_t longest_ = 0;  ///< the most bytes that an attempt of this run has left in the partial file
};

awaitable<TransferLoop::FetchResult> TransferLoop::fetch(const Wanted& file, std::optional<Place>& place,
                                                         const Observer& observer) {
  FileTransfer transfer(*this, file, place, observer);
  co_return co_await transfer.run();
}

}  // namespace qv_sdk::transfer
