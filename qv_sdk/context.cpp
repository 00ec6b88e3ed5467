/*
 * Sends a command's requests, records, progress and questions to the core, and blocks callers
 * until a reply, a stop or a timeout. A waiting call registers a PendingReply in a shared table
 * before it sends. The thread that reads the pipe finds it there by id in `deliver`, fills it and
 * wakes the waiters. These waits share `mutex_` and one condition variable, so a change to what a
 * predicate reads must be followed by `notify`. `give_up` takes `mutex_` while it holds
 * `state_mutex_`, so a predicate, which runs under `mutex_`, must not take `state_mutex_`.
 */
#include "qv_sdk/context.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <limits>

#include "qv_sdk/records.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::or_empty;

// What the ids of requests and questions begin with. Both share one table, and this keeps a viewer from answering in
// the core's place.
constexpr std::string_view REQUEST_PREFIX = "r-";
constexpr std::string_view QUESTION_PREFIX = "q-";

constexpr RealSeconds FOREVER{std::numeric_limits<double>::infinity()};
constexpr RealSeconds REPLY_TIMEOUT_AFTER_STOP{0.5};  // for a reply after a stop

/// Whether the core must have every item that was emitted before, to reply to the request.
bool is_about_items(std::string_view method) {
  return method == requests::ITEMS_QUERY || method == requests::ITEMS_SKIP || method == requests::ITEMS_RESERVE_NAME ||
         method == requests::ITEMS_CANCEL;
}

}  // namespace

// Both prefixes draw on one counter: if a request gets "r-1", a question right after it gets
// "q-2".
ProbeContext::PendingReply::PendingReply(ProbeContext& context, std::string_view prefix)
    : id(fmt::format("{}{}", prefix, ++context.last_id_)), context_(context) {
  // Comes before the lock: a forked child has just the thread that forked, so a mutex that another
  // thread held at that moment would stay locked there for good.
  context_.refuse_in_a_fork();
  const std::lock_guard lock(context_.mutex_);
  // The key is a view of `id`, so the entry is valid only while this object exists and stays where
  // it is. Hence it can't be copied, and its destructor removes the entry.
  context_.pending_.emplace(id, this);
}

ProbeContext::PendingReply::~PendingReply() {
  // Without the lock, `deliver` could write through the table's pointer while this object goes
  // away.
  const std::lock_guard lock(context_.mutex_);
  context_.pending_.erase(id);
}

void ProbeContext::send_request(const PendingReply& request, std::string_view method, JsonObject params) {
  // The flush has to come before the request is queued, or the request could overtake the records
  // it is about. `buffer_` needs no fork check here, since making the PendingReply has done it.
  if (is_about_items(method)) {
    buffer_->flush_records();
  }
  buffer_->add_durable(messages::rpc(request.id, method, std::move(params)));
}

/// Throws RpcError if the core has refused the request.
Json ProbeContext::result_of(PendingReply& request, std::string_view method) {
  if (request.reply->error) {
    throw RpcError(fmt::format("{}: {}", method, *request.reply->error));
  }
  // Moves the result out, so it can be fetched once. This reads without the lock, which works
  // because `deliver` leaves a reply alone once it is set.
  return std::move(request.reply->result);
}

Json ProbeContext::call(std::string_view method, JsonObject params) {
  PendingReply request(*this, REQUEST_PREFIX);
  send_request(request, method, std::move(params));
  const bool ends_with_stop = method == requests::CATALOG_INSTALL;
  bool is_answered = false;
  // Notes under the lock what ended the wait. If a reply and a stop are both there, the reply
  // wins, and the code below needn't look at `reply` again while `deliver` might be writing it.
  const auto is_over = [&] {
    is_answered = request.reply.has_value();
    return is_answered || (ends_with_stop && stopping());
  };
  if (!wait_until(is_over, rpc_timeout_)) {
    throw RpcError(
        fmt::format("the core did not answer {} within {}s", method, text::write_real(rpc_timeout_.count())));
  }
  if (!is_answered) {
    throw Stopped();
  }
  return result_of(request, method);
}

JsonObject ProbeContext::app_settings(std::string_view plugin_id, JsonArray keys) {
  return or_empty<JsonObject>(
      call(requests::SETTINGS_GET, {{"owner", messages::plugin_address(plugin_id)}, {"keys", std::move(keys)}}));
}

JsonArray ProbeContext::remember_app_settings(JsonObject values) {
  return text::array_of(or_empty<JsonArray>(call(requests::SETTINGS_PUT, {{"values", std::move(values)}})),
                        text::to_text);
}

void ProbeContext::raise_if_stopping() const {
  if (stopping()) {
    throw Stopped();
  }
}

void ProbeContext::request_stop() {
  // The flag must change before the wake-up: a waiter that woke first would still see the old
  // value and go back to sleep.
  is_stopping_ = true;
  notify();
}

void ProbeContext::resolve(std::string_view request_id, Json result, std::optional<std::string> error) {
  if (request_id.starts_with(REQUEST_PREFIX)) {
    deliver(request_id, {std::move(result), std::move(error)});
  }
}

void ProbeContext::deliver(std::string_view id, Reply reply) {
  const std::lock_guard lock(mutex_);
  // An id without an entry belongs to a call that has ended, and a second reply to the same id is
  // ignored. Waiters with different predicates share the condition variable, so waking just one
  // might wake the wrong one.
  if (const auto entry = pending_.find(id); entry != pending_.end() && !entry->second->reply) {
    entry->second->reply = std::move(reply);
    changed_.notify_all();
  }
}

bool ProbeContext::wait_until(const std::function<bool()>& is_met, RealSeconds timeout) {
  // The predicate runs with this mutex held, so it must not call `notify` or `deliver`, which
  // would lock it again. It is checked before the first sleep, so a condition that is already met
  // returns at once.
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, to_duration(timeout), is_met);
}

void ProbeContext::notify() {
  const std::lock_guard lock(mutex_);  // otherwise a thread that has just evaluated its predicate would miss this
  changed_.notify_all();
}

Json RunContext::call_without_timeout(std::string_view method, JsonObject params) {
  PendingReply request(*this, REQUEST_PREFIX);
  send_request(request, method, std::move(params));
  const auto is_answered = [&] { return request.reply.has_value(); };
  const auto is_over = [&] { return is_answered() || stopping(); };
  if (!wait_until(is_over, KEEP_ALIVE_INTERVAL)) {
    // The core deals with this once all that was said before is on record, and until then, no silence counts. So a
    // locked database never ends the run, but a reply that is lost does.
    tick();
    wait_until(is_over, FOREVER);
  }
  // Returns at once if the reply is there. Otherwise a stop has ended the wait, and a reply may
  // still be on its way: one that comes 0.3 s later is returned, one after 0.6 s is too late.
  if (!wait_until(is_answered, REPLY_TIMEOUT_AFTER_STOP)) {
    throw Stopped();
  }
  return result_of(request, method);
}

void RunContext::emit(JsonObject record) {
  try {
    buffer().add_state(std::move(record));
  } catch (const std::invalid_argument& error) {
    throw RecordError(fmt::format("the record can't be sent: {}", error.what()));
  }
}

void RunContext::checkpoint(bool resumable) {
  emit(Checkpoint{resumable}.to_record());
  buffer().flush_records();
}

void RunContext::log(std::string_view key, JsonObject params, std::optional<std::string_view> category) {
  buffer().add_durable(messages::log(key, std::move(params), category));
}

// The check, the note and the stop happen under one lock, so of two threads that give up at once,
// the second sees the stop and leaves the first failure in place. `conclude` sends it later.
void RunContext::give_up(std::string_view error_key, JsonObject params) {
  const std::lock_guard lock(state_mutex_);
  if (!stopping()) {
    failure_ = Outcome{.result = text::text_of(Result::FAILED), .error_key = error_key, .params = std::move(params)}
                   .to_record();
    request_stop();
  }
}

void RunContext::conclude() {
  std::optional<JsonObject> failure;
  {
    const std::lock_guard lock(state_mutex_);
    // Taken out under the lock but sent after it is released, since `emit` may block while the
    // core is behind, and `frame` needs the same mutex. A second call finds nothing to send.
    failure.swap(failure_);
  }
  if (failure) {
    emit(*std::move(failure));
  }
}

std::shared_ptr<const void> RunContext::claim_pump() {
  const std::lock_guard lock(state_mutex_);
  // The claim has no release call: it expires when the pump drops the last pointer to it. While
  // one is held, a stop is reported before the misuse.
  if (!pump_claim_.expired()) {
    raise_if_stopping();
    throw std::logic_error(
        "this run has a pump already: submit these files to it, too. Its hooks can tell them apart by `known`");
  }
  auto claim = std::make_shared<const int>();
  pump_claim_ = claim;
  return claim;
}

void RunContext::transfer(std::string_view key, std::int64_t downloaded, std::optional<std::int64_t> total) {
  // Checked here, where the caller can be told, because the key goes into each frame until
  // `transfer_done`, and frames are also built on behalf of other calls.
  if (!text::is_utf8(key)) {
    throw std::invalid_argument(
        fmt::format("the key {} can't be sent: UTF-8 lacks a character of it", text::quote(key)));
  }
  const std::lock_guard lock(state_mutex_);
  transfers_.set(key, {downloaded, total});
}

void RunContext::transfer_done(std::string_view key) {
  const std::lock_guard lock(state_mutex_);
  transfers_.erase(key);
}

JsonArray RunContext::transfers() const {
  const std::lock_guard lock(state_mutex_);
  return text::array_of(transfers_, [](const auto& entry) {
    JsonObject json{{"key", entry.first}, {"downloaded", entry.second.downloaded}};
    json.set_present({{"total", entry.second.total}});
    return json;
  });
}

JsonArray RunContext::waiting() const {
  // Holding a copy of the pointer keeps the function alive during the call, even if
  // `watch_waiting` replaces it meanwhile.
  const auto source = current(waiting_source_);
  return source ? (*source)() : JsonArray();
}

Message RunContext::frame() const {
  // Once `still_finding` has been called, its value decides, even if it is false while the pump
  // still takes files. The parts are read one after another, not as of a single instant.
  return messages::progress(board_.snapshot(), transfers(), text::array_of(waiting(), with_finite_numbers),
                            plugin_is_finding_.load().value_or(pump_takes_files_));
}

void RunContext::keep_alive() {
  const RealSeconds now = real_monotonic();
  RealSeconds last = last_keep_alive_;
  // If several threads find the interval over, the exchange succeeds for one of them, and just
  // that one sends.
  if (now - last >= KEEP_ALIVE_INTERVAL && last_keep_alive_.compare_exchange_strong(last, now)) {
    tick();
  }
}

bool RunContext::wait_for_person(const std::function<bool()>& is_met, ClockSeconds timeout) {
  const RealSeconds end = real_monotonic() + in_real_time(timeout);
  for (;;) {
    const RealSeconds left = end - real_monotonic();
    if (wait_until(is_met, std::min(left, KEEP_ALIVE_INTERVAL))) {
      return true;
    }
    // `left` was measured before the wait, so a value within one interval means that the wait has
    // used up the rest. Seven real seconds become waits of about 3, 3 and 1, with a `keep_alive`
    // after the first two.
    if (left <= KEEP_ALIVE_INTERVAL) {
      return false;
    }
    keep_alive();
  }
}

Json RunContext::ask_person(const JsonObject& question, ClockSeconds patience, ClockSeconds ceiling) {
  const PendingReply pending(*this, QUESTION_PREFIX);
  const auto withdraw = [&] { relay({{"event", "asked"}, {"ask_id", pending.id}}); };
  try {
    Json answer = answer_to(pending, question, patience, ceiling);
    withdraw();
    return answer;
  } catch (...) {
    withdraw();
    throw;
  }
}

Json RunContext::answer_to(const PendingReply& pending, const JsonObject& question, ClockSeconds patience,
                           ClockSeconds ceiling) {
  const bool has_ended_early = wait_for_person([this] { return viewers_ > 0 || stopping(); }, patience);
  // A stop ends the wait early too, so it must be ruled out before the result is taken to mean
  // that somebody is watching.
  raise_if_stopping();
  if (!has_ended_early) {
    throw NoAnswer("nobody", fmt::format("nothing is watching run {}; nobody to ask", run_id_));
  }
  JsonObject envelope{{"event", "ask"}, {"ask_id", pending.id}};
  envelope.update(question);
  // Repeats carry the same `ask_id`, so an answer to any of them counts. A ceiling of 7 s gives
  // rounds of 3, 3 and 1; one of zero shows nothing and ends in NoAnswer.
  for (ClockSeconds left = ceiling; left > ClockSeconds(0); left = left - ASK_REPEAT) {
    relay(envelope);
    bool is_answered = false;
    const auto is_over = [&] {
      is_answered = pending.reply.has_value();
      return is_answered || stopping();
    };
    wait_for_person(is_over, std::min(ASK_REPEAT, left));
    if (is_answered) {
      return pending.reply->result;
    }
    raise_if_stopping();
  }
  throw NoAnswer("timeout", fmt::format("nobody answered within {:g}s", ceiling.count()));
}

void RunContext::relayed(const Json& payload) {
  if (payload["do"] == "answer") {
    // The whole payload becomes the reply. An answer with another kind of id is dropped here and
    // doesn't reach the relay handler.
    if (const std::string id = to_text(payload["ask_id"]); id.starts_with(QUESTION_PREFIX)) {
      deliver(id, {payload});
    }
  } else if (const auto handler = current(on_relay_)) {
    (*handler)(payload);
  }
}

void RunContext::viewers_changed(std::int64_t count) {
  // Wakes `answer_to`, which may be waiting for a first viewer.
  viewers_ = std::max<std::int64_t>(count, 0);
  notify();
}

}  // namespace qv_sdk
