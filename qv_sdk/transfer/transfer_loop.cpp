#include "qv_sdk/transfer/transfer_loop.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/manners.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/support/counted.hpp"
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

/// The bytes at the end of a partial file that are requested again, and compared before anything is added.
constexpr std::int64_t COMPARED = 64 << 10;

/// A file up to this size is written in one go, once all of it is here. Little is lost if the transfer breaks off
/// before.
constexpr std::int64_t SMALL_FILE = Room::SMALL_FILE;

/// An attempt that has brought so much more of a file than any before it wasn't vain, and the next ones count anew.
constexpr std::int64_t PROGRESS = 64 << 10;

constexpr int PARTIAL_CONTENT = 206;
constexpr int NOT_MODIFIED = 304;
constexpr int UNAVAILABLE = 503;

/// Returns whether an answer with this status brings the whole file. 203 says that a proxy has had a hand in it, as
/// those of some companies have in every answer.
constexpr bool is_whole(int status) { return status == 200 || status == 203; }

JsonObject to_json(const http::Headers& headers) {
  return text::object_of(headers, [](const std::string&, const std::string& value) { return Json(value); });
}

/// Throws the failure as a TransferError, whose key names the text for a person.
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

/// The transfer of one file.
class TransferLoop::Journey {
 public:
  Journey(TransferLoop& loop, const Wanted& file, std::optional<Place> place, Observer observer)
      : loop_(loop), file_(file), observer_(std::move(observer)), place_(std::move(place)) {}

  awaitable<Ending> run() {
    std::string address = file_.url();
    for (const std::string& next : file_.fallbacks) {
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
  /// All bytes of the file are here.
  struct Received {};

  struct Moved {
    std::string url;
    bool takes_logins;  ///< whether those of the last address may be sent there
  };

  /// The server doesn't continue our partial file, so the next request asks for the whole file. This can't happen twice
  /// in a row.
  struct Refused {};

  /// The file needn't be fetched: it is in its place already.
  struct Arrived {};

  using Outcome = std::variant<Received, Moved, Refused, Arrived, Ending>;

  /// An answer with the slot that its request holds.
  struct Answer : http::Answer {
    Answer(http::Answer answer, TransferGates::Slot& its_slot) : http::Answer(std::move(answer)), slot(its_slot) {}

    TransferGates::Slot& slot;
    std::string unwritten{};  ///< the first bytes that belong into the partial file, read to see what they are
  };

  awaitable<Ending> fetch_from(std::string address, bool is_last) {
    address_ = std::move(address);
    for (std::int64_t attempt = 1;; ++attempt) {
      std::optional<TransientError> failure;
      try {
        co_return co_await follow();
      } catch (const TransientError& error) {
        failure = error;
      }
      if (has_progressed()) {
        attempt = 1;
      }
      // If `land` has failed, the task can't be cancelled until this is reset.
      co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
      observer_.stepped(false);
      co_await wait_after(*failure, attempt, is_last);
    }
  }

  /// Returns whether the last attempt has brought more of the file than any before it. Only what has reached the
  /// partial file counts.
  bool has_progressed() {
    const auto begun = part_ ? part_->begun() : place_ ? place_->begun : std::nullopt;
    const std::int64_t size = begun ? static_cast<std::int64_t>(begun->size) : 0;
    const std::int64_t before = std::exchange(longest_, std::max(longest_, size));
    return size - before >= PROGRESS;
  }

  /// Follows redirects to the file. Begins at the file's own address each time, since a redirect may be valid for a
  /// moment only.
  awaitable<Ending> follow() {
    std::int64_t hops = 0;
    const auto begin = [&] {
      url_ = address_;
      takes_logins_ = true;
      hops = 0;
    };
    for (begin();;) {
      Outcome outcome = co_await ask();
      if (auto* const ending = std::get_if<Ending>(&outcome)) {
        co_return std::move(*ending);
      }
      if (std::holds_alternative<Received>(outcome)) {
        co_return co_await land();
      }
      if (std::holds_alternative<Arrived>(outcome)) {
        co_return co_await arrive();
      }
      if (std::holds_alternative<Refused>(outcome)) {
        begin();
      } else if (++hops > loop_.settings_.max_redirects) {
        throw PermanentError("download.too_many_redirects", {{"hops", hops}});
      } else {
        auto& moved = std::get<Moved>(outcome);
        takes_logins_ = takes_logins_ && moved.takes_logins;
        url_ = std::move(moved.url);
      }
    }
  }

  awaitable<Outcome> ask() {
    if (const auto last = std::exchange(part_, nullptr)) {
      place_->begun = last->begun();
      if (!place_->begun && !place_->is_own) {
        place_.reset();  // somebody may have taken the name since
      }
    }
    if (!place_) {
      place_ = loop_.hooks_->on_headers ? co_await means_.destination.left_of(key_)
                                        : co_await means_.destination.place_for(file_, file_.relative_path());
    }
    if (place_ && place_->arrival != Arrival::AWAITED) {
      co_return Arrived{};
    }
    co_await means_.room.reserve(SMALL_FILE);
    const std::string host = host_to_ask(url_);
    TransferGates::Slot slot = co_await means_.gates.slot(host);
    start_ = slot.start;
    const std::int64_t kept = bytes_to_keep();
    Answer answer(co_await open(slot, kept), slot);
    Outcome outcome = co_await receive(answer, kept);
    co_await answer.skip_rest();
    means_.gates.answered(host, start_);
    co_return std::move(outcome);
  }

  /// Ends a file that is in its place already. If an earlier run has fetched it, the plug-in may not have judged it
  /// yet.
  awaitable<Ending> arrive() {
    if (place_->arrival == Arrival::UNDECIDED) {
      co_return Undecided{place_->trace.planned};
    }
    if (place_->arrival == Arrival::RECOGNISED) {
      co_return landed(true, place_->version);
    }
    if (!place_->trace.replaces) {
      received_ = standing_size();
      if (auto refusal = co_await judge(place_->target)) {
        co_return *std::move(refusal);
      }
    }
    co_return landed(false, place_->trace.version());
  }

  std::int64_t standing_size() const { return static_cast<std::int64_t>(place_->standing->size); }

  /// Returns the size of the partial file if it can be continued: if the server can tell whether it still has the same
  /// file, and if there is more than would be compared. Otherwise returns 0. The address may be another one by now,
  /// since many sites sign theirs for an hour.
  std::int64_t bytes_to_keep() const {
    const bool can_go_on = !wants_all_ && place_ && place_->begun && place_->trace.validator;
    const std::int64_t size = can_go_on ? static_cast<std::int64_t>(place_->begun->size) : 0;
    return size > COMPARED ? size : 0;
  }

  awaitable<http::Answer> open(TransferGates::Slot& slot, std::int64_t kept) {
    TransferGates::Silence silence(means_.gates, slot);
    try {
      http::Answer answer =
          co_await means_.client.open({.url = url_,
                                       .headers = request_headers(kept),
                                       .connect_timeout = RealSeconds(loop_.settings_.connect_timeout),
                                       .read_timeout = RealSeconds(loop_.settings_.read_timeout)});
      silence.end();
      co_return answer;
    } catch (const http::Failure& failure) {
      fail_as(failure);
    }
  }

  std::vector<http::Header> request_headers(std::int64_t kept) const {
    std::vector<http::Header> headers;
    for (const auto& [name, value] : headers_of(file_.item["transport"])) {
      std::string lower_name = text::lower(name);
      if (!std::ranges::binary_search(RESERVED_HEADERS, lower_name) && (takes_logins_ || !is_login(lower_name))) {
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
    if (asks_for_end_) {
      const std::int64_t end = standing_size();
      headers.push_back({"range", fmt::format("bytes={}-{}", end - COMPARED, end - 1)});
    } else if (kept > 0) {
      headers.push_back({"range", fmt::format("bytes={}-", kept - COMPARED)});
      headers.push_back({"if-range", *place_->trace.validator});
    } else if (const auto tag = tag_of_ours()) {
      add_unless_given("if-none-match", *tag);
    }
    return headers;
  }

  /// Returns the tag of the version that we have whole, if it is this address's. Dates aren't asked about: some servers
  /// also call a file unchanged if it is older than the date.
  std::optional<std::string> tag_of_ours() const {
    const bool has_version = place_ && place_->standing && !place_->begun && place_->version;
    return has_version && place_->version->is_certain() && place_->version_url == address_ ? place_->version->tag
                                                                                           : std::nullopt;
  }

  /// The part of the file that an answer brings.
  struct Portion {
    std::int64_t first = 0;
    std::optional<std::int64_t> end{};    ///< one past the last byte
    std::optional<std::int64_t> total{};  ///< the size of the whole file
  };

  /// Handles one answer, until its connection can be given back.
  awaitable<Outcome> receive(Answer& answer, std::int64_t kept) {
    const int status = answer.status();
    if (!is_whole(status) && status != PARTIAL_CONTENT) {
      co_await answer.skip_rest();  // the host's next file may start as soon as this one has failed
    }
    if (http::is_redirect(status)) {
      co_return target_of(answer);
    }
    if (status == NOT_MODIFIED && tag_of_ours()) {
      co_return landed(true, place_->version);
    }
    if (asks_for_end_ && is_whole(status)) {
      asks_for_end_ = false;  // the server doesn't serve ranges, so all of it has to come
    }
    if (asks_for_end_ && !is_transient_status(status)) {
      co_return co_await has_been_cut(answer) ? Outcome(refused()) : Outcome(co_await leave_alone());
    }
    const std::optional<Portion> portion = portion_in(answer, kept);
    if (!portion) {
      co_return refused();
    }
    if (loop_.hooks_->on_headers) {
      if (auto decided = co_await decide(answer, *portion)) {
        co_return *std::move(decided);
      }
    }
    co_await refuse_web_page(answer, *portion, place_->trace.name);
    if (place_->standing && !place_->begun && is_unchanged(answer, portion->total)) {
      co_return landed(true, place_->version ? *place_->version : version_in(answer.headers(), portion->total));
    }
    if (place_->is_changed && portion->total) {
      if (*portion->total < standing_size()) {
        co_return co_await leave_alone();
      }
      if (*portion->total > standing_size() && standing_size() > COMPARED && !std::exchange(has_asked_for_end_, true)) {
        asks_for_end_ = true;
        co_return refused();
      }
    }
    if (portion->first > 0 && !co_await can_go_on(answer, *portion)) {
      co_return refused();
    }
    co_return co_await receive(answer, *portion);
  }

  /// Returns whether the file that stands in the destination is only the beginning of the server's, which has been
  /// asked for the part where ours ends. Otherwise the person has changed it.
  awaitable<bool> has_been_cut(Answer& answer) {
    const std::int64_t end = standing_size();
    const auto range = answer.status() == PARTIAL_CONTENT ? content_range(answer.headers()) : std::nullopt;
    const bool is_asked_part = range && range->first == end - COMPARED;
    asks_for_end_ = false;
    place_->is_changed = !is_asked_part || !co_await repeats_our_end(answer, place_->target, end, {});
    co_return !place_->is_changed;
  }

  /// Returns whether the server still has the file that stands in the destination.
  bool is_unchanged(const Answer& answer, std::optional<std::int64_t> total) const {
    const std::optional<Version>& ours = place_->version;
    return ours && ours->is_telling() ? is_about(*ours, answer.headers(), total)
                                      : seems_unchanged(answer.headers(), total, *place_->standing);
  }

  /// Keeps the partial file until the whole file begins to come, since that may never happen.
  Refused refused() {
    wants_all_ = true;
    return {};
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

  /// Returns `std::nullopt` when the server doesn't continue a partial file of `kept` bytes: it has another version by
  /// now, or doesn't serve ranges. Some servers answer such a request with 304, 400, 403 or 404, and send the same file
  /// when all of it is asked for.
  std::optional<Portion> portion_in(const http::Answer& answer, std::int64_t kept) const {
    const int status = answer.status();
    if (is_whole(status)) {
      return Portion{0, answer.length(), answer.length()};
    }
    if (kept == 0 || is_transient_status(status)) {
      refuse(answer);
    }
    const auto range = status == PARTIAL_CONTENT ? content_range(answer.headers()) : std::nullopt;
    const Trace& trace = place_->trace;
    const bool goes_on = range && range->first == kept - COMPARED && range->last >= kept - 1 &&
                         is_continued({*trace.validator, trace.tag, trace.size}, answer.headers(), *range);
    return goes_on ? std::optional(Portion{kept, range->last + 1, range->total ? range->total : trace.size})
                   : std::nullopt;
  }

  [[noreturn]] void refuse(const http::Answer& answer) const {
    const int status = answer.status();
    const JsonObject params{{"status", status}};
    if (is_transient_status(status)) {
      const auto lookup = [&](std::string_view name) {
        const auto value = answer.header(name);
        return value ? std::optional(std::string(*value)) : std::nullopt;
      };
      throw TransientError("download.http_status", params, server_pause(lookup), to_json(answer.headers()));
    }
    if (status >= 400) {
      throw PermanentError("download.http_status", params, to_json(answer.headers()));
    }
    throw PermanentError("download.unexpected_status", params);
  }

  /// Throws if the site sends a web page in place of the file `name`, as many do with status 200 when a login has
  /// ended, and hotels' networks before a click. Must be called before the page could replace what is there of the
  /// file.
  awaitable<void> refuse_web_page(Answer& answer, const Portion& portion, std::string name) {
    const bool may_be_page = portion.first == 0 && is_called_html(answer.headers());
    if (!may_be_page || (!cannot_be_html(name) && (is_named_as_page(name) || !co_await has_begun_otherwise()))) {
      co_return;
    }
    received_ = 0;
    std::string& bytes = answer.unwritten;
    while (!first_visible(bytes) && std::cmp_less(bytes.size(), SMALL_FILE)) {
      const std::string some = co_await next_piece(answer, portion.total);
      if (some.empty()) {
        break;
      }
      bytes += some;
    }
    if (is_page(bytes)) {
      co_await answer.skip_rest();
      throw PermanentError("download.web_page");
    }
  }

  static bool is_page(std::string_view beginning) { return first_visible(beginning).value_or('<') == '<'; }

  /// Returns whether anything that is there of the file doesn't begin as a web page does.
  awaitable<bool> has_begun_otherwise() const {
    std::vector<PathText> there;
    if (place_ && place_->begun) {
      there.push_back(place_->part);
    }
    if (place_ && place_->standing) {
      there.push_back(place_->target);
    }
    co_return !there.empty() && co_await means_.pool.run([there = std::move(there)] {
      return std::ranges::any_of(there, [](const fs::path& path) {
        try {
          const auto file = platform::Folder::of(path).open(path.filename(), platform::File::Use::READ);
          return !is_page(file.read(0, COMPARED));
        } catch (const fs::filesystem_error&) {
          return true;
        }
      });
    });
  }

  /// Returns whether the answer begins with the last bytes of our file, which is partial and ends there. Headers alone
  /// don't tell: some servers send the rest of another version, and a power cut may have left a broken end.
  awaitable<bool> repeats_our_end(Answer& answer, PathText ours, std::int64_t end, std::optional<std::int64_t> total) {
    received_ = end;
    std::string bytes;
    while (std::cmp_less(bytes.size(), COMPARED)) {
      const std::string some = co_await next_piece(answer, total);
      if (some.empty()) {
        co_return false;
      }
      bytes += some;
    }
    answer.unwritten = bytes.substr(COMPARED);
    bytes.resize(COMPARED);
    co_return co_await means_.pool.run([path = fs::path(ours), begin = end - COMPARED, bytes] {
      const auto file = platform::Folder::of(path).open(path.filename(), platform::File::Use::READ);
      return file.read(static_cast<std::uint64_t>(begin), bytes.size() + 1) == bytes;
    });
  }

  /// Returns whether the rest that the answer brings belongs to our partial file. Nothing does if that can't be read,
  /// as where a sector of the disk is bad.
  awaitable<bool> can_go_on(Answer& answer, const Portion& portion) {
    try {
      co_return co_await repeats_our_end(answer, place_->part, portion.first, portion.total);
    } catch (const fs::filesystem_error&) {
      co_return false;
    }
  }

  awaitable<void> start_over() { co_await means_.destination.discard(key_, *place_); }

  /// Asks the plug-in whether it wants the file, and under which name. Returns `std::nullopt` if the body is to be
  /// received.
  awaitable<std::optional<Outcome>> decide(Answer& answer, const Portion& portion) {
    const auto content_type = answer.header("content-type");
    const auto verdict = co_await ask_plugin(
        loop_.at_headers_, &Hooks::on_headers,
        HeadersView{.key = key_,
                    .url = url_,
                    .relative_path = file_.relative_path(),
                    .status = answer.status(),
                    .headers = answer.headers(),
                    .content_length = portion.total,
                    .content_type = content_type ? std::optional(std::string(*content_type)) : std::nullopt,
                    .known = file_.known});
    if (const auto* const refusal = std::get_if<Abort>(&verdict)) {
      co_await refuse_web_page(answer, portion, place_ ? place_->trace.name : file_.relative_path());
      if (place_) {
        co_await start_over();
      }
      co_return Ending(*refusal);
    }
    const std::string planned =
        means_.destination.fitted(std::get<Download>(verdict).relative_path.value_or(file_.relative_path()));
    if (place_ && (place_->is_own || place_->trace.planned == planned || portion.first > 0)) {
      co_return std::nullopt;  // what continues a file may lack the headers that have named it
    }
    if (place_ && place_->begun) {
      co_await refuse_web_page(answer, portion, place_->trace.name);
      co_await start_over();
    }
    place_.reset();
    place_ = co_await means_.destination.place_for(file_, planned);
    if (place_->arrival != Arrival::AWAITED) {
      co_return Arrived{};
    }
    co_return std::nullopt;
  }

  /// Writes the body to the partial file, or keeps it in `rest_` if the whole file is small. Refuses to go on with a
  /// partial file if the disk can't add to it, as some clouds' folders can't.
  awaitable<Outcome> receive(Answer& answer, Portion portion) {
    received_ = portion.first;
    rest_.clear();
    const bool is_small = portion.total && *portion.total <= SMALL_FILE;
    Room::Share room(means_.room);
    bool has_room =
        is_small || (portion.total && (co_await means_.destination.files_like(*place_, *portion.total)).empty());
    if (has_room) {
      co_await promise_rest(room, *portion.total);
    }
    std::string some = std::move(answer.unwritten);
    if (some.empty() && !answer.is_read()) {
      some = co_await next_piece(answer, portion.total);
    }
    if (portion.first == 0) {
      if (place_->begun) {
        co_await start_over();  // only now that this version has begun to come
      }
      note_version(answer, portion.total);
    }
    place_->trace.size = portion.total;
    part_ = means_.destination.open(key_, *place_, portion.first);
    bool has_compared = false;
    for (; !some.empty(); some = answer.is_read() ? std::string() : co_await next_piece(answer, portion.total)) {
      const std::size_t size = some.size();
      received_ += static_cast<std::int64_t>(size);
      if (portion.end && received_ > *portion.end) {
        co_await fail_overlong(portion);
      }
      observer_.progress(received_, portion.total);
      rest_ = rest_.empty() ? std::move(some) : rest_ + some;
      if (!is_small) {
        const Counted writing(loop_.own_waits_);
        try {
          co_await means_.pool.run([part = part_, bytes = std::exchange(rest_, {})] { part->write(bytes); });
        } catch (const fs::filesystem_error& error) {
          const bool is_addition = portion.first > 0 && std::cmp_equal(part_->begun()->size, portion.first);
          const bool is_limit = platform::is_want_of_room(error.code()) || error.code() == std::errc::file_too_large;
          if (!is_addition || is_limit) {
            throw;
          }
          co_return refused();
        }
        if (received_ >= COMPARED && received_ != portion.total && !std::exchange(has_compared, true)) {
          if (auto known = co_await compare_beginning(portion.total)) {
            co_return *std::move(known);
          }
          if (portion.total && !std::exchange(has_room, true)) {
            co_await promise_rest(room, *portion.total);
          }
        }
        if (received_ != portion.total && !co_await room.use(size)) {  // a whole file mustn't fail for want of room
          const auto had = static_cast<std::uint64_t>(received_);
          co_await drop_part();  // nobody knows whether it would ever fit
          throw TooLarge(had + 1, had);
        }
      }
    }
    if (const auto expected = portion.total ? portion.total : portion.end; expected && received_ != *expected) {
      fail_truncated(*expected);
    }
    co_return Received{};
  }

  /// Throws if the disk hasn't the room for the rest of the file. What is there of it stays then. An older file that it
  /// is to replace needs its own room until the new one is whole.
  awaitable<void> promise_rest(Room::Share& room, std::int64_t total) const {
    const std::uint64_t replaced = received_ == 0 && place_->begun ? place_->begun->size : 0;
    co_await room.promise(static_cast<std::uint64_t>(total - received_), replaced);
  }

  void note_version(const Answer& answer, std::optional<std::int64_t> total) {
    place_->trace.url = address_;
    place_->trace.validator = strong_validator(answer.headers());
    place_->trace.tag = weak_tag(answer.headers());
    place_->trace.modified = version_in(answer.headers(), total).modified;
    wants_all_ = false;
  }

  /// Looks whether the rest needn't come, since the first bytes tell already that the file is there, or that the person
  /// has changed it.
  awaitable<std::optional<Outcome>> compare_beginning(std::optional<std::int64_t> total) {
    if (place_->is_changed && total != standing_size() && !co_await means_.destination.agrees(*place_)) {
      co_return co_await leave_alone();
    }
    if (total && co_await is_one_of(co_await means_.destination.files_like(*place_, *total), false)) {
      co_return Arrived{};
    }
    co_return std::nullopt;
  }

  /// Returns whether the file turns out to be one of those that were there before, whose place it then has.
  awaitable<bool> is_one_of(std::vector<std::string> names, bool is_whole) {
    auto found = co_await means_.destination.find_again(key_, *place_, std::move(names), is_whole);
    if (!found) {
      co_return false;
    }
    found->version = place_->trace.version();
    co_await drop_part();
    place_ = std::move(found);
    co_return true;
  }

  /// Removes what there is of the file, by this attempt or an earlier one.
  awaitable<void> drop_part() {
    if (const auto part = std::exchange(part_, nullptr)) {
      place_->begun = part->begun();
    }
    co_await start_over();
  }

  /// Ends a file that the person has changed. The site's own version goes, also what an earlier run has begun of it.
  awaitable<Ending> leave_alone() {
    co_await drop_part();
    co_return LeftAlone{};
  }

  /// An answer that is longer than announced can't be trusted at all, so everything that it has brought is dropped.
  awaitable<void> fail_overlong(Portion portion) {
    co_await means_.pool.run([part = part_, portion] { part->cut_to(portion.first); });
    wants_all_ = true;
    throw TransientError("download.unexpected", {{"detail", "more bytes came than were announced"}});
  }

  awaitable<std::string> next_piece(Answer& answer, std::optional<std::int64_t> total) const {
    TransferGates::Silence silence(means_.gates, answer.slot);
    try {
      std::string piece = co_await answer.read();
      silence.end();
      co_return piece;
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

  /// Flushes the file and gives it its name. The connection has been given back, so it doesn't idle while the disk
  /// works. Can't be cancelled: a whole file gets its name even if a stop comes now.
  awaitable<Ending> land() {
    co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
    const CountingGate::Place turn = co_await loop_.landing_.enter();
    observer_.stepped(true);
    const bool replaces = place_->trace.replaces;  // an older file, which goes only if this one stays
    std::vector<std::string> alike = co_await means_.destination.files_like(*place_, received_);
    if (replaces || !alike.empty()) {
      const Counted finishing(loop_.own_waits_);
      co_await means_.pool.run([part = part_, bytes = std::exchange(rest_, {})] { part->finish(bytes); });
      if (auto known = co_await compare_whole(std::move(alike))) {
        co_return *std::move(known);
      }
    }
    std::optional<Abort> refusal = replaces ? co_await judge(place_->part) : std::nullopt;
    if (!refusal && !co_await put_in_place()) {
      if (place_->is_own) {
        co_return co_await leave_alone();
      }
      throw PermanentError("download.collision_unresolved", {{"path", place_->trace.name}});
    }
    if (!replaces) {
      refusal = co_await judge(place_->target);
    }
    co_return refusal ? Ending(*std::move(refusal)) : landed(false, place_->trace.version());
  }

  /// Returns how the file ends if it isn't to be put in its place: its bytes are there already, or the person has
  /// changed the older file.
  awaitable<std::optional<Ending>> compare_whole(std::vector<std::string> alike) {
    if (!place_->trace.replaces) {
      const bool is_there = co_await is_one_of(std::move(alike), true);
      co_return is_there ? std::optional<Ending>(co_await arrive()) : std::nullopt;
    }
    if (!place_->standing) {
      co_return std::nullopt;  // somebody has removed it since an earlier run began to refresh it
    }
    const std::int64_t standing = standing_size();
    const bool agrees = (standing == received_ || place_->is_changed) && co_await means_.destination.agrees(*place_);
    if (agrees && standing == received_) {
      Version version = place_->trace.version();
      if (place_->version) {
        version.follow(*place_->version);
      }
      co_await drop_part();
      co_return landed(true, std::move(version));
    }
    if (place_->is_changed && standing != received_ && (!agrees || standing > received_)) {
      co_return co_await leave_alone();
    }
    co_return std::nullopt;
  }

  /// Returns the size that the file has by our own doing, or `std::nullopt` if the plug-in may have changed it.
  std::optional<std::int64_t> size_as_left(bool was_there) const {
    if (was_there) {
      return standing_size();
    }
    if (loop_.hooks_->on_body) {
      return std::nullopt;
    }
    return place_->arrival == Arrival::LANDED ? standing_size() : received_;
  }

  Landed landed(bool was_there, std::optional<Version> version) const {
    if (version && address_ != file_.url()) {
      version->tag.reset();  // the next run will ask the file's own address first
    }
    return {.name = place_->trace.name,
            .was_there = was_there,
            .is_persons = was_there && !place_->was_fetched,
            .size = size_as_left(was_there),
            .version = std::move(version),
            .claim = place_->claim};
  }

  /// Returns false if the older file that this one was to replace has changed or gone since we looked at it.
  awaitable<bool> put_in_place() {
    const Counted landing(loop_.own_waits_);
    while (!co_await loop_.landings_.land(part_, std::exchange(rest_, {}), place_->trace.name, place_->target)) {
      if (place_->trace.replaces) {
        co_return false;
      }
      co_await means_.destination.rename(key_, *place_);
    }
    co_return true;
  }

  /// Asks `on_body`. If the plug-in drops the file, removes it and returns the reason.
  awaitable<std::optional<Abort>> judge(const PathText& path) {
    if (!loop_.hooks_->on_body) {
      co_return std::nullopt;
    }
    auto refusal = co_await ask_plugin(
        loop_.elsewhere_, &Hooks::on_body,
        BodyView{.key = key_, .url = file_.url(), .path = path, .size = received_, .known = file_.known});
    if (refusal) {
      co_await means_.pool.run([path] { platform::remove_at(path); });
    }
    co_return refusal;
  }

  /// Waits until the next attempt is due, or throws the last failure if there is to be none.
  awaitable<void> wait_after(const TransientError& failure, std::int64_t attempt, bool is_last) {
    const RetryPolicy& retry = loop_.settings_.retry;
    const std::string host = host_to_ask(url_);
    const auto status = to_integer(failure.params()["status"]);
    const RefusalVerdict verdict = co_await read(failure, status, attempt, is_last, host);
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
      if (status == RATE_LIMITED) {
        means_.gates.slow_down(host, start_);
      }
    }
    if (is_over || std::holds_alternative<GiveUp>(verdict)) {
      JsonObject params{{"attempts", attempt}, {"url", url_}};
      params.update(failure.params());
      throw TransientError(failure.key(), std::move(params));
    }
    co_await pause(host, retry.delay_before(attempt + 1, asked), asked.has_value(), status);
  }

  /// Waits for `delay` seconds. While a host is down or wants calm, each file that has failed holds up one behind it,
  /// so that few are tried in vain. If the host serves others meanwhile, the trouble is this file's own, and it steps
  /// aside.
  awaitable<void> pause(std::string host, double delay, bool is_named, std::optional<std::int64_t> status) {
    const Counted waiting(loop_.own_waits_);
    const ClockSeconds end = means_.clock.monotonic() + ClockSeconds(delay);
    const auto shown = is_named ? means_.gates.resting(host, delay) : nullptr;
    const bool is_about_host = status == RATE_LIMITED || status == UNAVAILABLE;
    if (is_named || (!is_about_host && co_await means_.gates.answers_within(host, delay))) {
      observer_.stepped(true);
    }
    co_await means_.clock.sleep(end - means_.clock.monotonic());
    observer_.stepped(false);
  }

  /// Decides how to go on after a failure. The plug-in is asked only if the server has answered with a status: a broken
  /// connection is simply tried again.
  awaitable<RefusalVerdict> read(const TransientError& failure, std::optional<std::int64_t> status,
                                 std::int64_t attempt, bool is_last, std::string host) {
    if (!status) {
      co_return RetryLater{failure.retry_after()};
    }
    const RefusalFacts facts{static_cast<int>(*status), failure.retry_after(), is_last};
    if (!loop_.hooks_->on_refusal) {
      co_return standard(facts);
    }
    co_return co_await ask_plugin(loop_.elsewhere_, &Hooks::on_refusal,
                                  RefusalView{.url = url_,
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
  awaitable<Verdict> ask_plugin(CountingGate& turns, std::function<Verdict(const View&)> Hooks::* hook, View view) {
    const CountingGate::Place turn = co_await turns.enter();
    co_return co_await means_.pool.run(
        [hooks = loop_.hooks_, hook, view = std::move(view)] { return ((*hooks).*hook)(view); });
  }

  TransferLoop& loop_;
  const Means& means_ = loop_.means_;
  const Wanted& file_;
  const std::string key_ = file_.key();
  const Observer observer_;

  std::optional<Place> place_;
  std::string address_;  ///< the one of the file's own addresses that is being tried
  std::string url_;      ///< where redirects have led from there
  bool takes_logins_ = true;
  bool wants_all_ = false;     ///< the server doesn't continue our partial file
  bool asks_for_end_ = false;  ///< the next answer is for `has_been_cut`
  bool has_asked_for_end_ = false;
  std::int64_t longest_ = 0;  ///< the most bytes that an attempt of this run has left in the partial file

  std::shared_ptr<PartFile> part_;
  std::string rest_;  ///< bytes that have come and aren't written yet
  std::int64_t received_ = 0;
  ClockSeconds start_;  ///< when the last request began
};

awaitable<TransferLoop::Ending> TransferLoop::fetch(const Wanted& file, std::optional<Place> place, Observer observer) {
  Journey journey(*this, file, std::move(place), std::move(observer));
  co_return co_await journey.run();
}

}  // namespace qv_sdk::transfer
