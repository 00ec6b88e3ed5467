#include "qv_sdk/transfer/transfer_loop.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/manners.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/transfer/answers.hpp"
#include "qv_sdk/transfer/part_file.hpp"
#include "qv_sdk/transport.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace asio = boost::asio;
namespace fs = std::filesystem;
using text::Json;
using text::JsonObject;
using work::PermanentError;
using work::TransientError;

/// A file up to this size is written in one go once all of it is here. That is little to lose if it never is.
constexpr std::int64_t SMALL_FILE = 64 << 10;

constexpr int OK = 200;
constexpr int PARTIAL_CONTENT = 206;
constexpr int RANGE_NOT_SATISFIABLE = 416;
constexpr std::array<std::string_view, 3> LOGINS = {"authorization", "cookie", "proxy-authorization"};

JsonObject to_json(const http::Headers& headers) {
  return text::object_of(headers, [](const std::string&, const std::string& value) { return Json(value); });
}

/// The failure in the words that a person reads.
[[noreturn]] void fail_as(const http::Failure& failure) {
  const JsonObject detail{{"detail", failure.what()}};
  switch (failure.trouble()) {
    case http::Trouble::ADDRESS:
      throw PermanentError("download.bad_url", detail);
    case http::Trouble::REQUEST:
      throw PermanentError("download.bad_request", detail);
    case http::Trouble::CERTIFICATE:
      throw PermanentError("download.connection", detail);
    case http::Trouble::TIMEOUT:
      throw TransientError("download.timeout");
    case http::Trouble::CONNECTION:
    case http::Trouble::CUT_SHORT:
    case http::Trouble::ANSWER:
      break;
  }
  throw TransientError("download.connection", detail);
}

std::string host_to_ask(const std::string& url) {
  try {
    return host_of(url);
  } catch (const InvalidHostPolicy& refusal) {
    throw PermanentError("download.bad_url", {{"detail", refusal.what()}});
  }
}

}  // namespace

/// One file on its way.
class TransferLoop::Journey {
 public:
  Journey(TransferLoop& loop, const Wanted& file, std::optional<Place> place, Observer observer)
      : loop_(loop),
        file_(file),
        is_own_(place && place->standing),
        observer_(std::move(observer)),
        place_(std::move(place)) {}

  awaitable<Ending> run() {
    std::vector<std::string> addresses{file_.url()};
    addresses.insert(addresses.end(), file_.fallbacks.begin(), file_.fallbacks.end());
    for (std::size_t i = 0; i + 1 < addresses.size(); ++i) {
      try {
        co_return co_await fetch_from(addresses[i], false);
      } catch (const work::TransferError&) {  // the next one may serve it  NOLINT(bugprone-empty-catch)
      }
    }
    co_return co_await fetch_from(addresses.back(), true);
  }

 private:
  /// The bytes are all here.
  struct Received {};

  struct Moved {
    std::string url;
    bool takes_logins;  ///< those that were sent to the last address
  };

  /// What we have doesn't go with what the server has now. It has been removed, so that it can't happen again.
  struct Outdated {};

  using Outcome = std::variant<Received, Moved, Outdated, Ending>;

  awaitable<Ending> fetch_from(std::string address, bool is_last) {
    address_ = std::move(address);
    for (std::int64_t attempt = 1;; ++attempt) {
      std::optional<TransientError> failure;
      try {
        co_return co_await follow();
      } catch (const TransientError& error) {
        failure = error;
      }
      // It may have failed while it landed.
      co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
      observer_.stepped(false);
      co_await wait_after(*failure, attempt, is_last);
    }
  }

  /// Begins at the address itself each time, since where it leads to may be good for a moment only.
  awaitable<Ending> follow() {
    url_ = address_;
    takes_logins_ = true;
    for (std::int64_t hops = 0;;) {
      Outcome outcome = co_await ask();
      if (auto* const ending = std::get_if<Ending>(&outcome)) {
        co_return std::move(*ending);
      }
      if (std::holds_alternative<Received>(outcome)) {
        co_return co_await land();
      }
      if (auto* const moved = std::get_if<Moved>(&outcome)) {
        if (++hops > loop_.settings_.max_redirects) {
          throw PermanentError("download.too_many_redirects", {{"hops", hops}});
        }
        takes_logins_ = takes_logins_ && moved->takes_logins;
        url_ = std::move(moved->url);
      }
    }
  }

  awaitable<Outcome> ask() {
    if (const auto last = std::exchange(part_, nullptr)) {
      place_->begun = last->begun();
      if (!place_->begun && !is_own_) {
        place_.reset();  // somebody may have taken the name since
      }
    }
    if (!place_) {
      place_ = loop_.hooks_->on_headers ? co_await means_.destination.left_of(key_)
                                        : co_await means_.destination.place_for(key_, file_.relative_path());
    }
    if (place_ && place_->arrival != Arrival::AWAITED) {
      co_return co_await arrive();
    }
    co_await means_.room.take(SMALL_FILE);
    const std::string host = host_to_ask(url_);
    const TransferGates::Slot slot = co_await means_.gates.slot(host);
    const std::int64_t kept = bytes_to_keep();
    http::Answer answer = co_await open(kept);
    Outcome outcome = co_await take(answer, kept);
    co_await answer.skip_rest();
    means_.gates.answered(host);
    co_return std::move(outcome);
  }

  /// For a file that lies in its place already. One that an earlier run has brought may not have been judged.
  awaitable<Ending> arrive() {
    if (place_->arrival == Arrival::LANDED) {
      received_ = static_cast<std::int64_t>(place_->standing->size);
      if (auto refusal = co_await judge(place_->target)) {
        co_return *std::move(refusal);
      }
    }
    co_return Landed{place_->trace.name, place_->arrival == Arrival::RECOGNISED, place_->claim};
  }

  /// All but the last byte of a partial file, if the server can tell that it is still the beginning of the same file.
  /// With the last one, a file that lacks none would be refused.
  std::int64_t bytes_to_keep() const {
    const bool can_go_on = place_ && place_->begun && place_->trace.url == address_ && place_->trace.validator;
    return can_go_on && place_->begun->size > 0 ? static_cast<std::int64_t>(place_->begun->size) - 1 : 0;
  }

  awaitable<http::Answer> open(std::int64_t kept) {
    try {
      co_return co_await means_.client.open({.url = url_,
                                             .headers = request_headers(kept),
                                             .connect_timeout = RealSeconds(loop_.settings_.connect_timeout),
                                             .read_timeout = RealSeconds(loop_.settings_.read_timeout)});
    } catch (const http::Failure& failure) {
      fail_as(failure);
    }
  }

  std::vector<http::Header> request_headers(std::int64_t kept) const {
    std::vector<http::Header> headers;
    for (const auto& [name, value] : headers_of(file_.item["transport"])) {
      std::string lower_name = text::lower(name);
      const bool is_login = std::ranges::count(LOGINS, lower_name) > 0;
      if (!std::ranges::binary_search(RESERVED_HEADERS, lower_name) && (takes_logins_ || !is_login)) {
        headers.push_back({std::move(lower_name), value.as<std::string>()});
      }
    }
    const auto add_unless_given = [&](const char* name, std::string_view value) {
      if (std::ranges::find(headers, name, &http::Header::name) == headers.end()) {
        headers.push_back({name, std::string(value)});
      }
    };
    add_unless_given("user-agent", USER_AGENT);
    add_unless_given("accept", "*/*");
    if (kept > 0) {
      headers.push_back({"range", fmt::format("bytes={}-", kept)});
      headers.push_back({"if-range", *place_->trace.validator});
    }
    return headers;
  }

  /// Deals with one answer, until its connection can be given back.
  awaitable<Outcome> take(http::Answer& answer, std::int64_t kept) {
    const int status = answer.status();
    if (status != OK && status != PARTIAL_CONTENT) {
      co_await answer.skip_rest();  // the host's next file may start as soon as this one has failed
    }
    if (http::is_redirect(status)) {
      co_return target_of(answer);
    }
    if (status == RANGE_NOT_SATISFIABLE && kept > 0) {
      co_await start_over();
      co_return Outdated{};
    }
    refuse_unless_good(answer, kept);
    const std::int64_t offset = status == PARTIAL_CONTENT ? kept : 0;
    std::optional<std::int64_t> total = answer.length();
    if (status == PARTIAL_CONTENT) {
      total = co_await total_of_the_same(answer, kept);
    }
    if (loop_.hooks_->on_headers) {
      if (auto decided = co_await decide(answer, total, offset)) {
        co_return *std::move(decided);
      }
    }
    if (place_->standing && !place_->begun && is_unchanged(answer.headers(), total, *place_->standing)) {
      co_return Landed{place_->trace.name, true, place_->claim};
    }
    place_->trace.url = address_;
    place_->trace.validator = strong_validator(answer.headers());
    place_->trace.size = total;
    co_await receive(answer, offset, total);
    co_return Received{};
  }

  Moved target_of(const http::Answer& answer) const {
    const auto location = answer.header("location");
    if (!location) {
      throw PermanentError("download.redirect_without_location", {{"status", answer.status()}});
    }
    try {
      const std::string url = http::resolve(url_, *location);
      return {url, http::may_take_logins(url_, url)};
    } catch (const http::Failure& failure) {
      fail_as(failure);
    }
  }

  void refuse_unless_good(const http::Answer& answer, std::int64_t kept) const {
    const int status = answer.status();
    const JsonObject params{{"status", status}};
    if (status >= 400 && is_transient_status(status)) {
      const auto lookup = [&](std::string_view name) {
        const auto value = answer.header(name);
        return value ? std::optional(std::string(*value)) : std::nullopt;
      };
      throw TransientError("download.http_status", params, server_pause(lookup), to_json(answer.headers()));
    }
    if (status >= 400) {
      throw PermanentError("download.http_status", params, to_json(answer.headers()));
    }
    if (status != OK && (status != PARTIAL_CONTENT || kept == 0)) {
      throw PermanentError("download.unexpected_status", params);
    }
  }

  /// The size of the whole file, of which this answer has the rest. Another part than the one that was asked for, or a
  /// part of another file, would spoil what we have.
  awaitable<std::optional<std::int64_t>> total_of_the_same(const http::Answer& answer, std::int64_t kept) {
    std::exception_ptr failure;
    try {
      const ContentRange range = content_range(answer.headers());
      if (range.first == kept && is_still(answer.headers(), *place_->trace.validator)) {
        co_return range.total ? range.total : place_->trace.size;
      }
      throw TransientError("download.content_range_mismatch", {{"expected", kept}, {"offered", range.first}});
    } catch (const TransientError&) {
      failure = std::current_exception();
    }
    co_await start_over();
    std::rethrow_exception(failure);
  }

  awaitable<void> start_over() {
    co_await means_.destination.discard(key_, *place_);
    place_->begun.reset();
  }

  /// Asks the plug-in whether it wants the file, and under which name. Nothing when it is to be received.
  awaitable<std::optional<Outcome>> decide(const http::Answer& answer, std::optional<std::int64_t> total,
                                           std::int64_t offset) {
    const auto content_type = answer.header("content-type");
    const auto verdict = co_await ask_plugin(
        &Hooks::on_headers,
        HeadersView{.key = key_,
                    .url = url_,
                    .relative_path = file_.relative_path(),
                    .status = answer.status(),
                    .headers = answer.headers(),
                    .content_length = total,
                    .content_type = content_type ? std::optional(std::string(*content_type)) : std::nullopt,
                    .known = file_.known});
    if (const auto* const refusal = std::get_if<Abort>(&verdict)) {
      if (place_) {
        co_await start_over();
      }
      co_return Ending(*refusal);
    }
    const std::string planned = std::get<Download>(verdict).relative_path.value_or(file_.relative_path());
    if (place_ && (is_own_ || place_->trace.planned == planned)) {
      co_return std::nullopt;
    }
    if (place_ && place_->begun) {
      co_await start_over();
    }
    place_.reset();
    if (offset > 0) {
      co_return Outdated{};
    }
    place_ = co_await means_.destination.place_for(key_, planned);
    if (place_->arrival != Arrival::AWAITED) {
      co_return co_await arrive();
    }
    co_return std::nullopt;
  }

  awaitable<void> receive(http::Answer& answer, std::int64_t offset, std::optional<std::int64_t> total) {
    part_ = means_.destination.open(key_, *place_, offset);
    received_ = offset;
    rest_.clear();
    const bool is_small = total && *total <= SMALL_FILE;
    for (std::string some; !(some = co_await next_piece(answer, total)).empty();) {
      const std::size_t size = some.size();
      received_ += static_cast<std::int64_t>(size);
      observer_.progress(received_, total);
      rest_ = rest_.empty() ? std::move(some) : rest_ + some;
      if (!is_small) {
        co_await means_.pool.run([part = part_, bytes = std::exchange(rest_, {})] { part->write(bytes); });
        if (received_ != total) {  // or a file that is whole would have to be fetched again
          co_await means_.room.take(size);
        }
      }
    }
    if (total && received_ != *total) {
      fail_truncated(*total);
    }
  }

  awaitable<std::string> next_piece(http::Answer& answer, std::optional<std::int64_t> total) const {
    try {
      co_return co_await answer.read();
    } catch (const http::Failure& failure) {
      if (total && failure.trouble() == http::Trouble::CUT_SHORT) {
        fail_truncated(*total);
      }
      fail_as(failure);
    }
  }

  [[noreturn]] void fail_truncated(std::int64_t total) const {
    throw TransientError("download.body_truncated", {{"written", received_}, {"expected", total}});
  }

  /// The connection has been given back, so nobody waits for our disk. From here on this can't be cancelled: what is
  /// whole gets its name even if a stop comes now.
  awaitable<Ending> land() {
    co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
    const CountingGate::Place turn = co_await loop_.landing_.enter();
    observer_.stepped(true);
    const bool replaces = place_->trace.replaces;  // an older file, which goes only for one that stays
    if (replaces) {
      co_await means_.pool.run([part = part_, bytes = std::exchange(rest_, {})] { part->finish(bytes); });
    }
    std::optional<Abort> refusal = replaces ? co_await judge(place_->part) : std::nullopt;
    while (!refusal && !co_await put_in_place()) {
      co_await means_.destination.rename(key_, *place_);
    }
    if (!replaces) {
      refusal = co_await judge(place_->target);
    }
    co_return refusal ? Ending(*std::move(refusal)) : Landed{place_->trace.name, false, place_->claim};
  }

  awaitable<bool> put_in_place() {
    if (!part_->begun()) {
      co_return co_await loop_.landings_.land(part_, std::exchange(rest_, {}), place_->trace.name, place_->target);
    }
    co_return co_await means_.pool.run(
        [part = part_, bytes = std::exchange(rest_, {}), name = place_->trace.name, target = place_->target] {
          part->finish(bytes);
          return part->put_in_place(name, target);
        });
  }

  /// The plug-in's last look. A file that it drops is gone when this returns.
  awaitable<std::optional<Abort>> judge(fs::path path) {
    if (!loop_.hooks_->on_body) {
      co_return std::nullopt;
    }
    auto refusal = co_await ask_plugin(
        &Hooks::on_body,
        BodyView{.key = key_, .url = file_.url(), .path = path, .size = received_, .known = file_.known});
    if (refusal) {
      co_await means_.pool.run([path = std::move(path)] {
        std::error_code lesser;
        fs::remove(path, lesser);
      });
    }
    co_return refusal;
  }

  /// Waits before the next attempt, or fails as the last one did.
  awaitable<void> wait_after(const TransientError& failure, std::int64_t attempt, bool is_last) {
    const RetryPolicy& retry = loop_.settings_.retry;
    const std::string host = host_to_ask(url_);
    const RefusalVerdict verdict = co_await read(failure, attempt, is_last, host);
    std::optional<double> asked = failure.retry_after();
    if (const auto* const hold = std::get_if<HoldHost>(&verdict)) {
      asked = hold->seconds;
    } else if (const auto* const later = std::get_if<RetryLater>(&verdict)) {
      asked = later->seconds;
    }
    const bool is_over = retry.exhausted(attempt) || !retry.worth_waiting(asked);
    const bool is_about_host = std::holds_alternative<HoldHost>(verdict);
    if (is_about_host && is_over) {
      means_.gates.tighten(host, 1, {});
    } else if (is_about_host) {
      means_.gates.back_off(host, *asked);
    }
    if (is_over || std::holds_alternative<GiveUp>(verdict)) {
      JsonObject params{{"attempts", attempt}, {"url", url_}};
      params.update(failure.params());
      throw TransientError(failure.key(), std::move(params));
    }
    const double delay = retry.delay_before(attempt + 1, asked);
    if (!asked) {
      co_await means_.clock.sleep(ClockSeconds(delay));
      co_return;
    }
    const auto shown = means_.gates.resting(host, delay);
    observer_.stepped(true);
    co_await means_.clock.sleep(ClockSeconds(delay));
    observer_.stepped(false);
  }

  /// Only a refusal with a status is the site's own. Nobody has an opinion on a broken line.
  awaitable<RefusalVerdict> read(const TransientError& failure, std::int64_t attempt, bool is_last, std::string host) {
    const auto status = to_integer(failure.params()["status"]);
    if (!status) {
      co_return RetryLater{failure.retry_after()};
    }
    const RefusalFacts facts{static_cast<int>(*status), failure.retry_after(), is_last};
    if (!loop_.hooks_->on_refusal) {
      co_return standard(facts);
    }
    co_return co_await ask_plugin(&Hooks::on_refusal, RefusalView{.url = url_,
                                                                  .status = facts.status,
                                                                  .headers = failure.headers(),
                                                                  .retry_after = facts.retry_after,
                                                                  .attempt = attempt,
                                                                  .last = is_last,
                                                                  .answering = means_.gates.answering(host),
                                                                  .key = key_,
                                                                  .known = file_.known});
  }

  template <class Verdict, class View>
  awaitable<Verdict> ask_plugin(std::function<Verdict(const View&)> Hooks::* hook, View view) {
    const CountingGate::Place turn = co_await loop_.plugin_.enter();
    co_return co_await means_.pool.run(
        [hooks = loop_.hooks_, hook, view = std::move(view)] { return ((*hooks).*hook)(view); });
  }

  TransferLoop& loop_;
  const Means& means_ = loop_.means_;
  const Wanted& file_;
  const std::string key_ = file_.key();
  const bool is_own_;  ///< the project has the file already, under a name that the person may have given it
  const Observer observer_;

  std::optional<Place> place_;
  std::string address_;  ///< of the file's own, the one that is being tried
  std::string url_;      ///< where that has led
  bool takes_logins_ = true;

  std::shared_ptr<PartFile> part_;
  std::string rest_;  ///< bytes that have come and aren't written
  std::int64_t received_ = 0;
};

awaitable<TransferLoop::Ending> TransferLoop::fetch(const Wanted& file, std::optional<Place> place, Observer observer) {
  Journey journey(*this, file, std::move(place), std::move(observer));
  co_return co_await journey.run();
}

}  // namespace qv_sdk::transfer
