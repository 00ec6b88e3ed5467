#include "qv_sdk/transfer/request_attempt.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "qv_sdk/manners.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/transfer/contents.hpp"
#include "qv_sdk/transfer/retry.hpp"
#include "qv_sdk/transport.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using text::Json;
using text::JsonObject;
using work::PermanentError;
using work::TransientError;

/// The bytes at the end of a partial file that are requested again, and compared before anything is added. Headers
/// alone don't tell: some servers send the rest of another version, and a power cut may have left a broken end.
constexpr std::int64_t COMPARED = 64 << 10;

/// A file up to this size is written in one go, once all of it is here. Little is lost if the transfer breaks off
/// before.
constexpr std::int64_t SMALL_FILE = DiskSpace::SMALL_FILE;

constexpr int PARTIAL_CONTENT = 206;
constexpr int NOT_MODIFIED = 304;

/// Returns whether an answer with this status brings the whole file. 203 says that a proxy has had a hand in it, as
/// those of some companies have in every answer.
constexpr bool is_whole(int status) { return status == 200 || status == 203; }

std::string host_to_ask(const std::string& url) {
  try {
    return host_of(url);
  } catch (const InvalidHostPolicy& refusal) {
    throw PermanentError("download.bad_url", {{"detail", refusal.what()}});
  }
}

/// Returns whether a file doesn't begin as a web page does. One that can't be read may be such a file.
bool is_no_page(const fs::path& path) {
  const auto bytes = bytes_of(path, 0, BEGINNING);
  return !bytes || !begins_as_page(*bytes);
}

/// Throws because of a status that brings nothing of the file.
[[noreturn]] void refuse(const FileResponse& answer) {
  const int status = answer.status();
  const JsonObject params{{"status", status}};
  const JsonObject headers =
      text::object_of(answer.headers(), [](const std::string&, const std::string& value) { return Json(value); });
  if (is_transient_status(status)) {
    const auto lookup = [&](std::string_view name) {
      const auto value = answer.header(name);
      return value ? std::optional(std::string(*value)) : std::nullopt;
    };
    throw TransientError("download.http_status", params, server_pause(lookup), headers);
  }
  if (status >= 400) {
    throw PermanentError("download.http_status", params, headers);
  }
  throw PermanentError("download.unexpected_status", params);
}

}  // namespace

awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::run() {
  if (!place_) {
    place_ = transfers_.asks_for_names()
                 ? co_await services_.destination.place_to_resume(state_.key)
                 : co_await services_.destination.place_for(state_.file, state_.file.relative_path());
  }
  if (place_ && place_->presence != Presence::TO_FETCH) {
    co_return Here();
  }
  co_await services_.room.reserve(SMALL_FILE);
  Request& request = state_.request;
  request.host = host_to_ask(request.url);
  TransferGates::Slot slot = co_await services_.gates.slot(request.host);
  request.start = slot.start;
  FileResponse answer(co_await send_request(slot), services_.gates, slot);
  Outcome outcome = co_await examine_response(answer);
  if (!answer.is_over()) {
    co_await answer.skip_rest();
  }
  services_.gates.answered(request.host, request.start);
  co_return std::move(outcome);
}

awaitable<http::Response> TransferLoop::RequestAttempt::send_request(TransferGates::Slot& slot) const {
  TransferGates::ServerWait silence(services_.gates, slot);
  try {
    http::Response answer =
        co_await services_.client.open({.url = state_.request.url,
                                        .headers = request_headers(),
                                        .connect_timeout = RealSeconds(transfers_.settings_.connect_timeout),
                                        .read_timeout = RealSeconds(transfers_.settings_.read_timeout)});
    silence.end();
    co_return answer;
  } catch (const http::RequestError& failure) {
    throw_transfer_error(failure);
  }
}

std::vector<http::Header> TransferLoop::RequestAttempt::request_headers() const {
  std::vector<http::Header> headers;
  for (const auto& [name, value] : headers_of(state_.file.item["transport"])) {
    std::string lower_name = text::lower(name);
    if (!std::ranges::binary_search(RESERVED_HEADERS, lower_name) &&
        (state_.request.takes_logins || !is_login(lower_name))) {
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
  if (state_.request.compares_end) {
    const std::int64_t end = place_->existing->size();
    headers.push_back({"range", fmt::format("bytes={}-{}", end - COMPARED, end - 1)});
  } else if (const std::int64_t kept = bytes_to_keep(); kept > 0) {
    headers.push_back({"range", fmt::format("bytes={}-", kept - COMPARED)});
    headers.push_back({"if-range", *place_->trace.validator});
  } else if (const auto tag = known_tag()) {
    add_unless_given("if-none-match", *tag);
  }
  return headers;
}

/// Returns the size of the partial file if it can be continued: if the server can tell whether it still has the same
/// file, and if there is more than would be compared. Otherwise returns 0. The address may be another one by now, since
/// many sites sign theirs for an hour.
std::int64_t TransferLoop::RequestAttempt::bytes_to_keep() const {
  const bool can_go_on = !state_.request.compares_end && place_ && place_->begun && place_->trace.validator;
  return can_go_on && *place_->begun > COMPARED ? *place_->begun : 0;
}

/// Returns the tag of the version that we have whole, if it is this address's. Dates aren't asked about: some servers
/// also call a file unchanged if it is older than the date.
std::optional<std::string> TransferLoop::RequestAttempt::known_tag() const {
  if (!place_ || !place_->existing || place_->begun) {
    return std::nullopt;
  }
  const ExistingFile& ours = *place_->existing;
  const bool is_known = ours.version && ours.version->is_certain() && ours.url == state_.address;
  return is_known ? ours.version->tag : std::nullopt;
}

awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::examine_response(FileResponse& answer) {
  const int status = answer.status();
  if (!is_whole(status) && status != PARTIAL_CONTENT) {
    co_await answer.skip_rest();  // the host's next file may start as soon as this one has failed
  }

  // Is it the file?
  if (http::is_redirect(status)) {
    co_return redirected_to(answer);
  }
  if (status == NOT_MODIFIED && known_tag()) {
    co_return end_as(Presence::RECOGNISED);
  }
  if (state_.request.compares_end && !is_whole(status) && !is_transient_status(status)) {
    co_return co_await is_cut_short(answer) ? repeat() : end_as(Presence::LEFT_ALONE);
  }
  const std::optional<ByteRange> portion = range_of(answer);
  if (!portion) {
    co_return restart();
  }
  answer.set_range(portion->first, portion->total);
  if (transfers_.asks_for_names()) {
    if (auto refusal = co_await ask_for_name(answer, *portion)) {
      co_return *std::move(refusal);
    }
    if (place_->presence != Presence::TO_FETCH) {
      co_return Here();
    }
  }
  co_await refuse_web_page(answer, place_->trace.name);

  // Is that there already?
  if (auto known = compare_headers(answer, portion->total)) {
    co_return *std::move(known);
  }
  if (portion->first > 0 && !co_await repeats_end_of(place_->part, answer)) {
    co_return restart();
  }
  co_return co_await receive(answer, *portion);
}

TransferLoop::Request TransferLoop::RequestAttempt::redirected_to(const FileResponse& answer) const {
  const auto location = answer.header("location");
  if (!location) {
    throw PermanentError("download.redirect_without_location", {{"status", answer.status()}});
  }
  Request next = state_.request;
  if (++next.redirects > transfers_.settings_.max_redirects) {
    throw PermanentError("download.too_many_redirects", {{"hops", next.redirects}});
  }
  try {
    next.url = http::resolve(state_.request.url, *location);
    next.takes_logins = next.takes_logins && http::may_take_logins(state_.request.url, next.url);
    return next;
  } catch (const http::RequestError& failure) {
    throw_transfer_error(failure);
  }
}

/// Keeps the partial file, which the server doesn't continue, until the whole file begins to come: that may never
/// happen.
TransferLoop::Request TransferLoop::RequestAttempt::restart() const {
  place_->trace.validator.reset();
  return repeat();
}

TransferLoop::RequestAttempt::Outcome TransferLoop::RequestAttempt::end_as(Presence arrival) const {
  place_->presence = arrival;
  return Here();
}

/// Returns the part of the file that the answer brings. Returns `std::nullopt` if the server doesn't continue our
/// partial file: it has another version by now, or doesn't serve ranges. Some servers answer such a request with 304,
/// 400, 403 or 404, and send the same file when all of it is asked for.
std::optional<ByteRange> TransferLoop::RequestAttempt::range_of(const FileResponse& answer) const {
  const int status = answer.status();
  if (is_whole(status)) {
    return ByteRange{0, answer.length(), answer.length()};
  }
  const std::int64_t kept = bytes_to_keep();
  if (kept == 0 || is_transient_status(status)) {
    refuse(answer);
  }
  auto portion = status == PARTIAL_CONTENT ? byte_range_in(answer.headers()) : std::nullopt;
  if (!portion || portion->first != kept - COMPARED || *portion->end < kept ||
      !is_continued(place_->trace, answer.headers(), *portion)) {
    return std::nullopt;
  }
  portion->total = portion->total ? portion->total : place_->trace.size;
  return portion;
}

/// Asks the plug-in whether it wants the file, and under which name, and finds the place for that. Returns why it
/// doesn't want the file.
awaitable<std::optional<Abort>> TransferLoop::RequestAttempt::ask_for_name(FileResponse& answer,
                                                                           const ByteRange& portion) const {
  const Wanted& file = state_.file;
  const auto content_type = answer.header("content-type");
  const auto verdict = co_await transfers_.ask_plugin(
      transfers_.headers_hook_limit_, &Hooks::on_headers,
      HeadersView{.key = state_.key,
                  .url = state_.request.url,
                  .relative_path = file.relative_path(),
                  .status = answer.status(),
                  .headers = answer.headers(),
                  .content_length = portion.total,
                  .content_type = content_type ? std::optional(std::string(*content_type)) : std::nullopt,
                  .known = file.known});
  const auto* const download = std::get_if<Download>(&verdict);
  const std::string planned = services_.destination.fitted(
      download != nullptr && download->relative_path ? *download->relative_path : file.relative_path());
  co_await refuse_web_page(answer, planned);
  if (download == nullptr) {
    co_return std::get<Abort>(verdict);
  }
  if (place_ && (place_->is_on_record || place_->trace.planned == planned || portion.first > 0)) {
    co_return std::nullopt;  // what continues a file may lack the headers that have named it
  }
  if (place_ && place_->begun) {
    co_await services_.destination.discard(state_.key, *place_);
  }
  place_.reset();
  place_ = co_await services_.destination.place_for(file, planned);
  co_return std::nullopt;
}

/// Throws if the site sends a web page in place of the file `name`, as many do with status 200 when a login has ended,
/// and hotels' networks before a click. Must be called before the page could replace what is there of the file.
awaitable<void> TransferLoop::RequestAttempt::refuse_web_page(FileResponse& answer, std::string name) const {
  if (answer.position() > 0 || !is_called_html(answer.headers())) {
    co_return;
  }
  const bool is_other = cannot_be_html(name) || (place_ && cannot_be_html(place_->trace.name)) ||
                        (!is_named_as_page(name) && co_await has_begun_as_other());
  if (is_other && co_await answer.is_page()) {
    co_await answer.skip_rest();
    throw PermanentError("download.web_page");
  }
}

/// Returns whether anything that is there of the file doesn't begin as a web page does.
awaitable<bool> TransferLoop::RequestAttempt::has_begun_as_other() const {
  std::vector<PathText> there;
  if (place_ && place_->begun) {
    there.push_back(place_->part);
  }
  if (place_ && place_->existing) {
    there.push_back(place_->target);
  }
  co_return !there.empty() &&
      co_await services_.pool.run([there = std::move(there)] { return std::ranges::any_of(there, is_no_page); });
}

/// Looks whether the answer's headers tell that the file needn't come: the one that stands there is the same, or the
/// person has changed it. If the server's is longer, ours may also have been cut short, and the server is asked for the
/// part where ours ends.
std::optional<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::compare_headers(
    const FileResponse& answer, std::optional<std::int64_t> total) const {
  if (!place_->existing) {
    return std::nullopt;
  }
  ExistingFile& ours = *place_->existing;
  if (!ours.is_changed) {
    const bool is_same = ours.version && ours.version->is_telling()
                             ? is_about(*ours.version, answer.headers(), total)
                             : seems_unchanged(answer.headers(), total, ours.file);
    if (place_->begun || !is_same) {
      return std::nullopt;
    }
    ours.version = ours.version ? ours.version : version_in(answer.headers(), total);
    return end_as(Presence::RECOGNISED);
  }
  if (!total || *total == ours.size()) {
    return std::nullopt;
  }
  if (*total < ours.size()) {
    return end_as(Presence::LEFT_ALONE);
  }
  const bool can_ask = ours.size() > COMPARED && !state_.request.compares_end;
  return can_ask ? std::optional(repeat(true)) : std::nullopt;
}

/// Returns whether the file that stands in the place is only the beginning of the server's, which has been asked for
/// the part where ours ends. Otherwise the person has changed it.
awaitable<bool> TransferLoop::RequestAttempt::is_cut_short(FileResponse& answer) const {
  ExistingFile& ours = *place_->existing;
  const auto portion = answer.status() == PARTIAL_CONTENT ? byte_range_in(answer.headers()) : std::nullopt;
  if (!portion || portion->first != ours.size() - COMPARED) {
    co_return false;
  }
  answer.set_range(portion->first, std::nullopt);
  if (co_await repeats_end_of(place_->target, answer)) {
    ours.is_changed = false;
    ours.version = Version::unknown();
  }
  co_return !ours.is_changed;
}

/// Returns whether the answer, which brings the part where our file ends, begins with the same bytes. They don't if
/// ours can't be read, as where a sector of the disk is bad.
awaitable<bool> TransferLoop::RequestAttempt::repeats_end_of(PathText ours, FileResponse& answer) const {
  const auto begin = static_cast<std::uint64_t>(answer.position());
  std::string bytes = co_await answer.next(COMPARED);
  co_return std::cmp_equal(bytes.size(), COMPARED) &&
      co_await services_.pool.run([ours = std::move(ours), begin, bytes = std::move(bytes)] {
        return bytes_of(ours, begin, bytes.size() + 1) == bytes;
      });
}

/// Goes on after the first `kept` bytes of the partial file, or begins anew. Must be called once bytes of the new
/// version have come: what is there of an older one is removed only then.
awaitable<std::unique_ptr<NewVersion>> TransferLoop::RequestAttempt::begin(const FileResponse& answer,
                                                                           std::int64_t kept,
                                                                           std::optional<std::int64_t> total) const {
  Trace& trace = place_->trace;
  if (kept == 0) {
    if (place_->begun) {
      co_await services_.destination.discard(state_.key, *place_);
    }
    trace.url = state_.address;
    trace.validator = strong_validator(answer.headers());
    trace.tag = weak_tag(answer.headers());
    trace.modified = version_in(answer.headers(), total).modified;
  }
  trace.size = total;
  co_return std::make_unique<NewVersion>(
      NewVersion::Services{services_.destination, transfers_.finisher_, services_.pool, transfers_.own_waits_},
      state_.key, *place_, kept);
}

awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::receive(FileResponse& answer,
                                                                                       const ByteRange& portion) const {
  const std::int64_t kept = answer.position();
  const std::optional<std::int64_t> total = portion.total;
  const bool is_small = total && *total <= SMALL_FILE;
  DiskSpace::Reservation room(services_.room);
  bool has_room = total && (is_small || !services_.destination.may_exist(*place_));
  if (has_room) {
    co_await promise_rest(room, kept, *total);
  }
  std::string some = co_await answer.next();
  auto version = co_await begin(answer, kept, total);
  for (bool is_compared = false; !some.empty(); some = answer.is_over() ? std::string() : co_await answer.next()) {
    if (portion.end && answer.position() > *portion.end) {
      co_await version->drop_received();  // none of it can be trusted
      place_->trace.validator.reset();
      throw TransientError("download.unexpected", {{"detail", "more bytes came than were announced"}});
    }
    const std::size_t size = some.size();
    version->add(std::move(some));
    const bool is_here = version->size() == total;
    if (!is_small || !is_here) {  // otherwise it is in its place before anybody could see it come
      state_.observer.progress(version->size(), total);
    }
    if (is_small) {
      continue;
    }
    if (!co_await version->write()) {
      co_return restart();
    }
    if (is_here) {
      continue;  // a whole file mustn't fail for want of room
    }
    if (std::cmp_greater_equal(version->size(), BEGINNING) && !std::exchange(is_compared, true) &&
        version->is_comparable()) {
      co_await version->compare(false);
      if (place_->presence != Presence::TO_FETCH) {
        co_return Here();
      }
      if (total && !std::exchange(has_room, true)) {
        co_await promise_rest(room, version->size(), *total);
      }
    }
    if (!co_await room.use(size)) {
      const auto had = static_cast<std::uint64_t>(version->size());
      co_await services_.destination.discard(state_.key, *place_);  // nobody knows whether it would ever fit
      throw TooLarge(had + 1, had);
    }
  }
  if (const auto expected = total ? total : portion.end; expected && version->size() != *expected) {
    throw TransientError("download.body_truncated", {{"written", version->size()}, {"expected", *expected}});
  }
  co_return std::move(version);
}

/// Throws if the disk hasn't the room for what is still to come of the file. What is there of it stays then. A partial
/// file that is to go needs its own room until then.
awaitable<void> TransferLoop::RequestAttempt::promise_rest(DiskSpace::Reservation& room, std::int64_t received,
                                                           std::int64_t total) const {
  const std::int64_t replaced = received == 0 ? place_->begun.value_or(0) : 0;
  return room.reserve(static_cast<std::uint64_t>(total - received), static_cast<std::uint64_t>(replaced));
}

}  // namespace qv_sdk::transfer
