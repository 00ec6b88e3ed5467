/*
 * Plays a web site with galleries, news and files, whose traits and contents are drawn from a
 * Random. File contents aren't stored but computed from file number and version, so bytes can be
 * traced back to the version they came from. respond() numbers a request, runs the actions due
 * before it, sends a page or a file, and runs the actions due after it. Pages give out the login
 * cookie and the addresses that send_file() later checks. mutex_ guards the state that changes;
 * where actions_mutex_ is needed too, it is locked first.
 */
#include "tests/simulation/site.hpp"

#include <fmt/chrono.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <utility>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace simulation {
namespace {

namespace text = qv_sdk::text;

constexpr std::size_t PAGE = 5;  ///< files
// Compared with the bytes still to be sent, not with the file's size. size_of() gives at most
// 3,015 bytes or at least 100,000, so a large file sent whole is above this, but a short rest of
// it isn't.
constexpr std::size_t LARGE = 90'000;
constexpr std::time_t DAY = 86'400;
constexpr std::time_t WEEK = 7 * DAY;

/// Returns the same number for the same arguments: what a thread of the site decides mustn't depend on the others.
std::size_t hash_of(std::initializer_list<std::size_t> parts) {
  std::uint64_t mix = 1;
  for (const std::size_t part : parts) {
    mix = (mix ^ part) * 0x9E3779B97F4A7C15;
    // Brings high bits down to the low ones, which count most where callers take the remainder of
    // a small number.
    mix ^= mix >> 29;
  }
  return mix;
}

/// Half of the versions are as long as the one before. Some files take many pieces.
std::size_t size_of(Version version) {
  // The recursion stops at version 0 or at the first version with an odd mix. There a mix of 71
  // gives 100,010 bytes (71 % 5 is 1, 71 / 7 is 10), and 73 gives 26.
  const std::size_t mix = hash_of({version.file, static_cast<std::size_t>(version.number)});
  if (version.number > 0 && mix % 2 == 0) {
    return size_of({version.file, version.number - 1});
  }
  return mix % 5 == 1 ? 100'000 + mix / 7 % 200'000 : 16 + mix / 7 % 3000;
}

// Versions of one file are a week apart, so their dates differ. File 2 in version 1 is 2 + 7 = 9
// days after BEGINNING. Different files may share a date, as file 7 in version 0 and file 0 in
// version 1 do.
std::string date_of(Version version) {
  constexpr std::time_t BEGINNING = 1'600'000'000;
  const std::time_t date = BEGINNING + static_cast<std::time_t>(version.file) * DAY + version.number * WEEK;
  return fmt::format("{:%a, %d %b %Y %H:%M:%S} GMT", fmt::gmtime(date));
}

std::string tag_of(Version version) { return fmt::format("\"{}-{}\"", version.file, version.number); }

void send_login(LoopbackSite::Visit& visit) {
  visit.respond("200 OK", "Content-Type: text/html\r\n", "<html>Who are you?</html>");
}

// Reads digits up to the first other character: 12 from "/file/12?until=3". Without the name it
// returns 0, which is no page, since pages count from 1. If no number follows the name, std::stoul
// throws.
std::size_t number_after(std::string_view text, std::string_view name) {
  const std::size_t place = text.find(name);
  return place == std::string_view::npos ? 0 : std::stoul(std::string(text.substr(place + name.size())));
}

}  // namespace

// Each line is 16 bytes long and names file and version, so a file pieced together from two
// versions shows it. Both numbers must stay below 1000: wider ones would shift the columns that
// version_in() reads.
std::string bytes_of(Version version) {
  std::string bytes;
  const std::size_t size = size_of(version);
  for (std::size_t line = 0; bytes.size() < size; ++line) {
    bytes += fmt::format("{:03}.{:03} {:07}\n", version.file, version.number, line);
  }
  bytes.resize(size);
  return bytes;
}

// Looks at the first seven characters only: "012.003" is file 12 in version 3. The rest may still
// come from another version; comparing with bytes_of() tells.
std::optional<Version> version_in(std::string_view bytes) {
  if (bytes.size() < 7 || !text::is_digits(bytes.substr(0, 3)) || !text::is_digits(bytes.substr(4, 3))) {
    return std::nullopt;
  }
  return Version{std::stoul(std::string(bytes.substr(0, 3))), std::stoi(std::string(bytes.substr(4, 3)))};
}

// All traits are drawn from the same Random, so one more draw, or another order, changes what a
// seed stands for.
Site::Site(Random& random)
    : seed_(random.below(1'000'000)),
      tags_(std::array{Tags::NONE, Tags::WEAK, Tags::STRONG}[random.below(3)]),
      logged_out_(std::array{LoggedOut::REDIRECT, LoggedOut::PAGE, LoggedOut::FORBIDDEN}[random.below(3)]),
      has_dates_(!random.one_in(3)),
      has_ranges_(!random.one_in(3)),
      offers_names_(!random.one_in(3)),
      is_slow_(random.one_in(2)),
      signs_addresses_(random.one_in(3)),
      site_([this](LoopbackSite::Visit& visit) { respond(visit); }) {
  if (!random.one_in(3)) {
    // Set before the first next_day(), which names files after them. Two differ only in case, and
    // so are one name to some file systems.
    titles_ = {"Sunset", "sunset", "Dawn", "Untitled"};
  }
  // Each day adds at least one title, so files_ isn't empty from here on; list() relies on that
  // when it subtracts 1.
  for (int day = 0; day < 4; ++day) {
    next_day(random);
  }
}

std::string Site::album(std::size_t number) const { return site_.address(fmt::format("/gallery/{}", number)); }

std::string Site::news(std::size_t album) const { return site_.address(fmt::format("/albums/{}", album)); }

std::string Site::list() const {
  const std::lock_guard lock(mutex_);
  return site_.address(fmt::format("/get.php?id=[0-{}]", files_.size() - 1));
}

std::vector<Site::File> Site::files() const {
  const std::lock_guard lock(mutex_);
  return files_;
}

// Tells if anything the site sends gives the change away. If was_found is set, tags and dates
// don't count, and only another size does.
bool Site::shows_change(Version version, int earlier, bool was_found) const {
  return (!was_found && (tags_ != Tags::NONE || has_dates_)) || size_of(version) != size_of({version.file, earlier});
}

std::string Site::description() const {
  // The words in both arrays stand in the order of the enumerators, whose values are the indices.
  return fmt::format("the {}site has {} tags, {} and {}, {}, {}, {}, and {} who isn't logged in",
                     is_slow_ ? "slow " : "", std::array{"no", "weak", "strong"}[static_cast<std::size_t>(tags_)],
                     has_dates_ ? "dates" : "no dates", has_ranges_ ? "ranges" : "no ranges",
                     offers_names_ ? "offers names" : "offers no names",
                     titles_.empty() ? "titles are unique" : "titles repeat",
                     signs_addresses_ ? "signs addresses" : "has lasting addresses",
                     std::array{"redirects", "sends a page to", "refuses"}[static_cast<std::size_t>(logged_out_)]);
}

// Holds the lock throughout, so a request sees the site before or after the new day, but not in
// between. Files that vanish keep their place in files_, because the place is their number.
std::string Site::next_day(Random& random) {
  const std::lock_guard lock(mutex_);
  std::string news = "a new day:";
  for (std::size_t i = 0; i < files_.size(); ++i) {
    File& file = files_[i];
    if (random.one_in(6)) {
      ++file.version;
      news += fmt::format(" {} is changed,", i);
    }
    if (random.one_in(12)) {
      file.is_there = !file.is_there;
      file.was_away = true;
      news += fmt::format(" {} {},", i, file.is_there ? "is back" : "has vanished");
    }
  }
  for (std::size_t more = 1 + random.below(4); more > 0; --more) {
    const std::string title = titles_.empty() || random.one_in(3) ? fmt::format("Picture-{}", key_of(files_.size()))
                                                                  : std::string(random.of(titles_));
    // Written before the insertion, while the size is still the number of the first new file: with
    // 8 files, these are 8 and 9.
    news += fmt::format(" {} and {} are “{}”,", files_.size(), files_.size() + 1, title);
    files_.insert(files_.end(), GALLERIES, {.name = title + ".pdf"});
  }
  // Drops the last comma. There is always one, as the loop above runs at least once.
  news.pop_back();
  return news;
}

void Site::end_logins() {
  const std::lock_guard lock(mutex_);
  // Cookies with the earlier number no longer match; the next page gives out the new one.
  ++login_;
}

void Site::let_addresses_expire() {
  const std::lock_guard lock(mutex_);
  ++addresses_;
}

void Site::set_error_rate(std::size_t percent) {
  const std::lock_guard lock(mutex_);
  error_rate_ = percent;
}

void Site::refuse_pages(bool are_refused) {
  const std::lock_guard lock(mutex_);
  are_pages_refused_ = are_refused;
}

void Site::schedule(std::vector<ScheduledAction> actions) {
  // Waits for an action that is running in another thread, so none of the old ones is still at
  // work when the new ones take their place.
  const std::lock_guard last(actions_mutex_);
  const std::lock_guard lock(mutex_);
  for (ScheduledAction& scheduled : actions) {
    // Requests are counted from now on: after 40 requests, an action for request 3 is due at the
    // 43rd.
    scheduled.request += requests_;
  }
  scheduled_ = std::move(actions);
}

std::vector<std::size_t> Site::requested_files() const {
  const std::lock_guard lock(mutex_);
  return requested_files_;
}

void Site::respond(LoopbackSite::Visit& visit) {
  const std::string& target = visit.request().target;
  const bool are_news = target.starts_with("/albums/");
  std::optional<std::size_t> file;
  if (target.starts_with("/file/")) {
    file = number_after(target, "/file/");
  } else if (target.starts_with("/get.php") || target.starts_with("/news/")) {
    file = number_after(target, "id=");
  } else if (!are_news && !target.starts_with("/gallery/")) {
    // Returns before next_request(), so a visit to the login page doesn't shift the requests that
    // actions wait for.
    return send_login(visit);
  }
  const FileRequest request = next_request(file);
  // What such an action changes, say files or logins, already shows in this response. Only refusal
  // and cut are settled before, in next_request().
  run_actions(request, Moment::BEFORE);
  if (file) {
    send_file(visit, *file, request);
  } else {
    send_page(visit, are_news, request);
  }
  run_actions(request, Moment::AFTER);
}

/// The newest files come first, as on most sites.
void Site::send_page(LoopbackSite::Visit& visit, bool are_news, const FileRequest& request) {
  if (request.is_refused) {
    return visit.respond("503 Service Unavailable");
  }
  const std::string& target = visit.request().target;
  const std::size_t album = number_after(target, are_news ? "/albums/" : "/gallery/");
  const std::size_t page = number_after(target, "page=");
  std::string headers;
  text::JsonArray links;
  {
    const std::lock_guard lock(mutex_);
    headers = fmt::format("Set-Cookie: login={}\r\n", login_);
    // With the request's number in it, the address of a file differs from page to page, so it
    // can't serve to recognise the file.
    const std::size_t signature = signs_addresses_ ? request.number : 0;
    std::size_t place = 0;
    for (std::size_t file = files_.size(); file-- > 0;) {
      // The order of the conditions matters: place counts only files that are there and in the
      // album. Places 0 to 4 are on page 1, 5 to 9 on page 2; a page past the end is an empty
      // list.
      if (files_[file].is_there && has(album, file) && place++ / PAGE + 1 == page) {
        const std::string& name = files_[file].name;
        if (are_news) {
          links.emplace_back(text::JsonArray{fmt::format("day {:03}", file),
                                             site_.address(fmt::format("/news/id={}/{}", file, name))});
        } else {
          const std::string address = fmt::format("/file/{}?until={}&signature={}", file, addresses_, signature);
          links.emplace_back(text::JsonArray{std::to_string(key_of(file)), name, site_.address(address)});
        }
      }
    }
  }
  // Outside the block above, since this locks mutex_ itself, and other requests shouldn't wait for
  // the sleep.
  delay_response();
  visit.respond("200 OK", headers, text::write_json(links, text::COMPACT));
}

void Site::send_file(LoopbackSite::Visit& visit, std::size_t number, const FileRequest& request) {
  const bool is_open = !visit.request().target.starts_with("/file/");
  if (!is_open && !is_logged_in(visit.request())) {
    return send_logged_out(visit);
  }
  // A copy, so an action that starts a new day halfway doesn't mix two versions in one response.
  const auto files = this->files();
  if (number >= files.size() || !files[number].is_there) {
    return visit.respond("404 Not Found");
  }
  if (!is_open && has_expired(visit.request().target)) {
    return visit.respond("410 Gone");
  }
  if (request.is_refused) {
    return visit.respond("503 Service Unavailable");
  }

  const Version version{number, files[number].version};
  std::string headers = headers_of(version);
  if (is_open && offers_names_) {
    headers += fmt::format("Content-Disposition: attachment; filename=\"{}\"\r\n", files[number].name);
  }
  // ends_with() also accepts the tag with W/ before it. The opening quote in the tag keeps "13-2"
  // from matching "3-2".
  if (tags_ != Tags::NONE && visit.request().header("if-none-match").ends_with(tag_of(version))) {
    return visit.respond("304 Not Modified", headers);
  }
  const std::string bytes = bytes_of(version);
  std::string_view rest = bytes;
  std::string status = "200 OK";
  if (const auto part = part_of(visit.request(), version)) {
    const auto [begin, end] = *part;
    if (begin >= bytes.size()) {
      return visit.respond("416 Range Not Satisfiable", fmt::format("Content-Range: bytes */{}\r\n", bytes.size()));
    }
    // The end may lie past the file, as substr() stops there: for bytes 100-199 of 150, 50 are
    // sent, as 100-149/150.
    rest = rest.substr(begin, end - begin);
    status = "206 Partial Content";
    headers += fmt::format("Content-Range: bytes {}-{}/{}\r\n", begin, begin + rest.size() - 1, bytes.size());
  }
  // The full length is announced first, so a client can tell from the missing bytes that a
  // response was cut.
  visit.send(fmt::format("HTTP/1.1 {}\r\n{}Content-Length: {}\r\n\r\n", status, headers, rest.size()));
  visit.send(rest.substr(0, rest.size() / 2));
  run_actions(request, Moment::HALFWAY);
  if (rest.size() > LARGE) {
    run_actions(request, Moment::IN_LARGE_FILE);
  }
  delay_response();
  if (request.is_cut) {
    return visit.hang_up();
  }
  visit.send(rest.substr(rest.size() / 2));
}

/// Gives other projects time to come upon the same file.
void Site::delay_response() const {
  if (is_slow_) {
    std::this_thread::sleep_for(std::chrono::milliseconds(hash_of({seed_, requested_files().size(), 2}) % 40));
  }
}

Site::FileRequest Site::next_request(std::optional<std::size_t> file) {
  const std::lock_guard lock(mutex_);
  ++requests_;
  if (!file) {
    return {.number = requests_, .is_refused = are_pages_refused_};
  }
  requested_files_.push_back(*file);
  // With a rate of 10, remainders 0 to 9 are bad. The hash takes the count of file requests, not
  // of all requests, so additional pages don't change which ones fail. About half of the bad ones
  // are refused, the others cut.
  const bool is_bad = hash_of({seed_, requested_files_.size()}) % 100 < error_rate_;
  const bool is_refused = is_bad && hash_of({seed_, requested_files_.size(), 1}) % 2 == 0;
  return {.number = requests_, .is_refused = is_refused, .is_cut = is_bad && !is_refused};
}

bool Site::is_logged_in(const LoopbackSite::Request& request) const {
  const std::lock_guard lock(mutex_);
  // The whole header must match, so a second cookie would count as logged out.
  return request.header("cookie") == fmt::format("login={}", login_);
}

bool Site::has_expired(std::string_view target) const {
  const std::lock_guard lock(mutex_);
  return number_after(target, "until=") != addresses_;
}

void Site::send_logged_out(LoopbackSite::Visit& visit) const {
  switch (logged_out_) {
    case LoggedOut::REDIRECT:
      return visit.respond("302 Found", "Location: /login\r\n");
    case LoggedOut::PAGE:
      // The status is 200 here, so only the type and the content tell that this isn't the file.
      return send_login(visit);
    case LoggedOut::FORBIDDEN:
      return visit.respond("403 Forbidden");
  }
}

/// Returns where the requested part of a file begins and ends, or `std::nullopt` if all of it is to be sent.
std::optional<std::pair<std::size_t, std::size_t>> Site::part_of(const LoopbackSite::Request& request,
                                                                 Version version) const {
  const std::string range = request.header("range");
  const std::string condition = request.header("if-range");
  // Without a condition the range is granted. A weak tag never fulfils one, so the whole file is
  // sent then, as after a change.
  const bool is_same = condition.empty() || (tags_ == Tags::STRONG && condition == tag_of(version)) ||
                       (has_dates_ && condition == date_of(version));
  if (!has_ranges_ || !is_same || !range.starts_with("bytes=")) {
    return std::nullopt;
  }
  // The end is exclusive: "bytes=0-99" gives 0 and 100, "bytes=500-" gives 500 and npos.
  const std::size_t end = range.ends_with('-') ? std::string::npos : number_after(range, "-") + 1;
  return std::pair(number_after(range, "="), end);
}

/// Other requests are responded to meanwhile: a run that waits for these may hold up the action.
void Site::run_actions(const FileRequest& request, Moment moment) {
  const auto is_due = [&](const ScheduledAction& scheduled) {
    return scheduled.moment == moment && (scheduled.request == request.number || moment == Moment::IN_LARGE_FILE);
  };
  {
    const std::lock_guard lock(mutex_);
    // A first look without actions_mutex_, so requests with nothing due don't wait for a running
    // action.
    if (std::ranges::none_of(scheduled_, is_due)) {
      return;
    }
  }
  const std::lock_guard busy(actions_mutex_);
  std::function<void()> action;
  {
    const std::lock_guard lock(mutex_);
    // Looks again, as schedule() may have replaced the list while this thread waited. Only the
    // first match is taken, so a second action for the same request and moment wouldn't run.
    if (const auto scheduled = std::ranges::find_if(scheduled_, is_due); scheduled != scheduled_.end()) {
      // An action for large files stays and runs at each of them; the others are taken out and run
      // once.
      action = moment == Moment::IN_LARGE_FILE ? scheduled->action : std::exchange(scheduled->action, nullptr);
    }
  }
  if (action) {
    if (moment == Moment::AFTER || moment == Moment::IN_LARGE_FILE) {
      std::this_thread::sleep_for(std::chrono::milliseconds(hash_of({seed_, request.number, 3}) % 20));
    }
    // Runs without mutex_, so the action may call methods that lock it, such as next_day().
    action();
  }
}

std::string Site::headers_of(Version version) const {
  std::string headers = "Content-Type: application/pdf\r\n";
  if (tags_ != Tags::NONE) {
    headers += fmt::format("ETag: {}{}\r\n", tags_ == Tags::WEAK ? "W/" : "", tag_of(version));
  }
  if (has_dates_) {
    headers += fmt::format("Last-Modified: {}\r\n", date_of(version));
  }
  if (has_ranges_) {
    headers += "Accept-Ranges: bytes\r\n";
  }
  return headers;
}

}  // namespace simulation
