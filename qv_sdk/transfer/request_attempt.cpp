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

/// Returns whether a response with this status brings the whole file. 203 says that a proxy has had a hand in it, as
/// those of some companies have in every response.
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

/// Throws unless all bytes have come that were announced.
void check_size(const NewVersion& version, const ByteRange& range) {
  if (const auto expected = range.total ? range.total : range.end; expected && version.size() != *expected) {
    throw TransientError("download.body_truncated", {{"written", version.size()}, {"expected", *expected}});
  }
}

/// Throws because of a status that brings nothing of the file.
[[noreturn]] void refuse(const FileResponse& response) {
  const int status = response.status();
  const JsonObject params{{"status", status}};
  const JsonObject headers =
      text::object_of(response.headers(), [](const std::string&, const std::string& value) { return Json(value); });
  if (is_transient_status(status)) {
    const auto lookup = [&](std::string_view name) {
      const auto value = response.header(name);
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
    co_return Complete();
  }
  co_await services_.disk_space.reserve(SMALL_FILE);
  Request& request = state_.request;
  request.host = host_to_ask(request.url);
  TransferGates::Slot slot = co_await services_.gates.slot(request.host);
  request.start = slot.start;
  FileResponse response(co_await send_request(slot), services_.gates, slot);
  Outcome outcome = co_await examine_response(response);
  if (!response.is_over()) {
    co_await response.skip_rest();
  }
  services_.gates.answered(request.host, request.start);
  co_return std::move(outcome);
}

awaitable<http::Response> TransferLoop::RequestAttempt::send_request(TransferGates::Slot& slot) const {
  TransferGates::ServerWait wait(services_.gates, slot);
  try {
    http::Response response =
        co_await services_.client.open({.url = state_.request.url,
                                        .headers = request_headers(),
                                        .connect_timeout = RealSeconds(transfers_.settings_.connect_timeout),
                                        .read_timeout = RealSeconds(transfers_.settings_.read_timeout)});
    wait.end();
    co_return response;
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

awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::examine_response(
    FileResponse& response) {
  const int status = response.status();
  if (!is_whole(status) && status != PARTIAL_CONTENT) {
    co_await response.skip_rest();  // the host's next file may start as soon as this one has failed
  }

  // Is it the file?
  if (http::is_redirect(status)) {
    co_return redirected_to(response);
  }
  if (status == NOT_MODIFIED && known_tag()) {
    co_return end_as(Presence::RECOGNISED);
  }
  if (state_.request.compares_end && !is_whole(status) && !is_transient_status(status)) {
    co_return co_await is_cut_short(response) ? repeat() : end_as(Presence::LEFT_ALONE);
  }
  const std::optional<ByteRange> range = range_of(response);
  if (!range) {
    co_return restart();
  }
  response.set_range(range->first, range->total);
  if (transfers_.asks_for_names()) {
    if (auto refusal = co_await ask_for_name(response, *range)) {
      co_return *std::move(refusal);
    }
    if (place_->presence != Presence::TO_FETCH) {
      co_return Complete();
    }
  }
  co_await refuse_web_page(response, place_->trace.name);

  // Is that there already?
  if (auto known = compare_headers(response, range->total)) {
    co_return *std::move(known);
  }
  if (range->first > 0 && !co_await repeats_end_of(place_->part, response)) {
    co_return restart();
  }
  const bool is_small = range->total && *range->total <= SMALL_FILE;
  co_return is_small ? co_await receive_small(response, *range) : co_await receive_large(response, *range);
}

TransferLoop::Request TransferLoop::RequestAttempt::redirected_to(const FileResponse& response) const {
  const auto location = response.header("location");
  if (!location) {
    throw PermanentError("download.redirect_without_location", {{"status", response.status()}});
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
TransferLoop::Request TransferLoop::RequestAttempt::restart() {
  place_->trace.validator.reset();
  return repeat();
}

TransferLoop::RequestAttempt::Outcome TransferLoop::RequestAttempt::end_as(Presence presence) {
  place_->presence = presence;
  return Complete();
}

/// Returns the part of the file that the response brings. Returns `std::nullopt` if the server doesn't continue our
/// partial file: it has another version by now, or doesn't serve ranges. Some servers answer such a request with 304,
/// 400, 403 or 404, and send the same file when all of it is asked for.
std::optional<ByteRange> TransferLoop::RequestAttempt::range_of(const FileResponse& response) const {
  const int status = response.status();
  if (is_whole(status)) {
    return ByteRange{0, response.length(), response.length()};
  }
  const std::int64_t kept = bytes_to_keep();
  if (kept == 0 || is_transient_status(status)) {
    refuse(response);
  }
  auto range = status == PARTIAL_CONTENT ? byte_range_in(response.headers()) : std::nullopt;
  if (!range || range->first != kept - COMPARED || *range->end < kept ||
      !is_continued(place_->trace, response.headers(), *range)) {
    return std::nullopt;
  }
  range->total = range->total ? range->total : place_->trace.size;
  return range;
}

/// Asks the plug-in whether it wants the file, and under which name, and finds the place for that. Returns why it
/// doesn't want the file.
awaitable<std::optional<Abort>> TransferLoop::RequestAttempt::ask_for_name(FileResponse& response,
                                                                           const ByteRange& range) {
  const Wanted& file = state_.file;
  const auto content_type = response.header("content-type");
  const auto verdict = co_await transfers_.ask_plugin(
      transfers_.headers_hook_limit_, &Hooks::on_headers,
      HeadersView{.key = state_.key,
                  .url = state_.request.url,
                  .relative_path = file.relative_path(),
                  .status = response.status(),
                  .headers = response.headers(),
                  .content_length = range.total,
                  .content_type = content_type ? std::optional(std::string(*content_type)) : std::nullopt,
                  .known = file.known});
  const auto* const download = std::get_if<Download>(&verdict);
  const std::string planned = services_.destination.fitted(
      download != nullptr && download->relative_path ? *download->relative_path : file.relative_path());
  co_await refuse_web_page(response, planned);
  if (download == nullptr) {
    co_return std::get<Abort>(verdict);
  }
  if (place_ && (place_->is_on_record || place_->trace.planned == planned || range.first > 0)) {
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
awaitable<void> TransferLoop::RequestAttempt::refuse_web_page(FileResponse& response, std::string name) const {
  if (response.position() > 0 || !is_called_html(response.headers())) {
    co_return;
  }
  const bool is_other = cannot_be_html(name) || (place_ && cannot_be_html(place_->trace.name)) ||
                        (!is_named_as_page(name) && co_await has_begun_as_other());
  if (is_other && co_await response.is_page()) {
    co_await response.skip_rest();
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

/// Looks whether the response's headers tell that the file needn't come: the existing one is the same, or the person
/// has changed it. If the server's is longer, ours may also have been cut short, and the server is asked for the part
/// where ours ends.
std::optional<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::compare_headers(
    const FileResponse& response, std::optional<std::int64_t> total) {
  if (!place_->existing) {
    return std::nullopt;
  }
  ExistingFile& ours = *place_->existing;
  if (!ours.is_changed) {
    const bool is_same = ours.version && ours.version->is_telling()
                             ? is_about(*ours.version, response.headers(), total)
                             : seems_unchanged(response.headers(), total, ours.file);
    if (place_->begun || !is_same) {
      return std::nullopt;
    }
    ours.version = ours.version ? ours.version : version_in(response.headers(), total);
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

/// Returns whether the existing file is only the beginning of the server's, which has been asked for the part where
/// ours ends. Otherwise the person has changed it.
awaitable<bool> TransferLoop::RequestAttempt::is_cut_short(FileResponse& response) {
  ExistingFile& ours = *place_->existing;
  const auto range = response.status() == PARTIAL_CONTENT ? byte_range_in(response.headers()) : std::nullopt;
  if (!range || range->first != ours.size() - COMPARED) {
    co_return false;
  }
  response.set_range(range->first, std::nullopt);
  if (co_await repeats_end_of(place_->target, response)) {
    ours.is_changed = false;
    ours.version = Version::unknown();
  }
  co_return !ours.is_changed;
}

/// Returns whether the response, which brings the part where our file ends, begins with the same bytes. They don't if
/// ours can't be read, as where a sector of the disk is bad.
awaitable<bool> TransferLoop::RequestAttempt::repeats_end_of(PathText ours, FileResponse& response) const {
  const auto begin = static_cast<std::uint64_t>(response.position());
  std::string bytes = co_await response.next(COMPARED);
  co_return std::cmp_equal(bytes.size(), COMPARED) &&
      co_await services_.pool.run([ours = std::move(ours), begin, bytes = std::move(bytes)] {
        return bytes_of(ours, begin, bytes.size() + 1) == bytes;
      });
}

/// Waits for the first bytes of the body, and then goes on after what the partial file has, or begins anew: what is
/// there of an older version is removed only once a newer one comes.
awaitable<std::unique_ptr<NewVersion>> TransferLoop::RequestAttempt::begin_version(FileResponse& response,
                                                                                   std::optional<std::int64_t> total) {
  co_await response.wait_for_bytes();
  Trace& trace = place_->trace;
  const std::int64_t kept = response.position();
  if (kept == 0) {
    if (place_->begun) {
      co_await services_.destination.discard(state_.key, *place_);
    }
    trace.url = state_.address;
    trace.validator = strong_validator(response.headers());
    trace.tag = weak_tag(response.headers());
    trace.modified = version_in(response.headers(), total).modified;
  }
  trace.size = total;
  co_return std::make_unique<NewVersion>(
      NewVersion::Services{services_.destination, transfers_.finisher_, services_.pool, transfers_.own_waits_},
      state_.key, *place_, kept);
}

/// Receives a file whose bytes stay in memory until all are here.
awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::receive_small(FileResponse& response,
                                                                                             const ByteRange& range) {
  DiskSpace::Share space(services_.disk_space);
  co_await reserve_rest(space, response.position(), *range.total);
  auto version = co_await begin_version(response, range.total);
  while (co_await receive_piece(response, range, *version) > 0) {
    if (version->size() != *range.total) {  // otherwise it is in its place before anybody could see it come
      state_.observer.progress(version->size(), range.total);
    }
  }
  check_size(*version, range);
  co_return Complete{std::move(version)};
}

/// Receives a file whose bytes are written as they come. Ends early if its beginning shows that the file is there
/// already.
awaitable<TransferLoop::RequestAttempt::Outcome> TransferLoop::RequestAttempt::receive_large(FileResponse& response,
                                                                                             const ByteRange& range) {
  DiskSpace::Share space(services_.disk_space);
  bool has_space = range.total && !services_.destination.may_exist(*place_);
  if (has_space) {
    co_await reserve_rest(space, response.position(), *range.total);
  }
  auto version = co_await begin_version(response, range.total);
  bool is_compared = false;
  while (const std::size_t size = co_await receive_piece(response, range, *version)) {
    state_.observer.progress(version->size(), range.total);
    if (!co_await version->write()) {
      co_return restart();
    }
    if (version->size() == range.total) {
      continue;  // a whole file mustn't fail for want of space
    }
    if (std::cmp_greater_equal(version->size(), BEGINNING) && !std::exchange(is_compared, true)) {
      co_await version->compare(false);
      if (place_->presence != Presence::TO_FETCH) {
        co_return Complete();
      }
      if (range.total && !std::exchange(has_space, true)) {
        co_await reserve_rest(space, version->size(), *range.total);
      }
    }
    if (!co_await space.use(size)) {
      const auto had = static_cast<std::uint64_t>(version->size());
      co_await services_.destination.discard(state_.key, *place_);  // nobody knows whether it would ever fit
      throw TooLarge(had + 1, had);
    }
  }
  check_size(*version, range);
  co_return Complete{std::move(version)};
}

/// Adds the next bytes of the body to the version. Returns how many those are: 0 at the end.
awaitable<std::size_t> TransferLoop::RequestAttempt::receive_piece(FileResponse& response, const ByteRange& range,
                                                                   NewVersion& version) {
  std::string bytes = co_await response.next();
  if (range.end && response.position() > *range.end) {
    co_await version.drop_received();  // none of it can be trusted
    place_->trace.validator.reset();
    throw TransientError("download.unexpected", {{"detail", "more bytes came than were announced"}});
  }
  const std::size_t size = bytes.size();
  version.add(std::move(bytes));
  co_return size;
}

/// Throws if the disk hasn't the space for what is still to come of the file. What is there of it stays then. A partial
/// file that is to go needs its own space until then.
awaitable<void> TransferLoop::RequestAttempt::reserve_rest(DiskSpace::Share& space, std::int64_t received,
                                                           std::int64_t total) const {
  const std::int64_t replaced = received == 0 ? place_->begun.value_or(0) : 0;
  return space.reserve(static_cast<std::uint64_t>(total - received), static_cast<std::uint64_t>(replaced));
}

}  // namespace qv_sdk::transfer
