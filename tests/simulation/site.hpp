#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tests/loopback_site.hpp"

namespace simulation {

/// Makes all choices of one scenario. The same seed makes the same ones.
class Random {
 public:
  explicit Random(std::uint64_t seed) : engine_(seed) {}

  /// Returns a number from 0 to `count - 1`.
  std::size_t below(std::size_t count) { return engine_() % count; }
  bool one_in(std::size_t count) { return below(count) == 0; }

  const auto& of(const auto& choices) { return choices[below(std::size(choices))]; }

 private:
  std::mt19937_64 engine_;
};

/// One version of one file of the site.
struct Version {
  std::size_t file = 0;
  int number = 0;
  bool operator==(const Version&) const = default;
};

/// Returns the bytes of a version. Each few of them say which it is, so that no mixture is taken for a whole.
std::string bytes_of(Version version);

/// Returns the version that these bytes begin with, or `std::nullopt` if they are none of the site's.
std::optional<Version> version_in(std::string_view bytes);

/// A web site that somebody follows for a while. Titles repeat, files change, vanish and come back, logins end,
/// addresses expire, and on bad days much is refused or cut off. Which of that it does, and which headers show a
/// version, is chosen once, for the whole scenario.
///
/// It has two galleries, which stand for two sites. Files come in pairs with one title, one for each gallery, and both
/// galleries call them by the same key.
///
/// The thread that owns it changes it. Others respond to requests.
class Site {
 public:
  struct File {
    std::string name{};
    int version = 0;
    bool is_there = true;
    bool was_away = false;
  };

  static constexpr std::size_t ALBUMS = 4;  ///< two of each gallery; each lacks some files that the other has

  explicit Site(Random& random);

  /// Returns the address of an album's pages. Its files need a login, and their addresses expire.
  std::string album(std::size_t number) const;

  /// Returns the address of the same album as a list of news. Its files need no login.
  std::string news(std::size_t album) const;

  /// Returns the addresses of all files so far, as a pattern. They need no login, and the site may offer the names.
  std::string list() const;

  static bool has(std::size_t album, std::size_t file) {
    return file % GALLERIES == album / GALLERIES && key_of(file) % 4 != album % GALLERIES;
  }

  /// Returns the file of an album that has this key there.
  static std::size_t file_of(std::size_t album, std::size_t key) { return key * GALLERIES + album / GALLERIES; }

  std::vector<File> files() const;

  /// Returns whether the site's responses tell this version of a file from an earlier one. All its dates are long past,
  /// so only sizes tell it of a file that `was_found` without a record.
  bool shows_change(Version version, int earlier, bool was_found) const;

  // What happens to it. Each returns a sentence on that.
  std::string description() const;
  std::string next_day(Random& random);

  void end_logins();
  void let_addresses_expire();

  /// How many of a hundred requests for files are refused or cut off.
  void set_error_rate(std::size_t percent);

  /// From now on, the next pages of albums can't be had, or can again.
  void refuse_pages(bool are_refused);

  /// When something is to happen. Shortly after a response, its file gets its name and comes on record.
  enum class Moment {
    BEFORE,
    HALFWAY,
    AFTER,
    IN_LARGE_FILE,  ///< halfway through each one that is large enough to leave a partial file
  };

  struct ScheduledAction {
    std::size_t request = 0;  ///< for a file or page from now on, the first being 1
    Moment moment = Moment::BEFORE;
    std::function<void()> action{};
  };

  /// Calls each `action` at its moment, one after the other. Replaces the actions of the last call. Returns once none
  /// of these is running any more.
  void schedule(std::vector<ScheduledAction> actions);

  /// Returns the file of each request so far.
  std::vector<std::size_t> requested_files() const;

 private:
  enum class Tags { NONE, WEAK, STRONG };
  enum class LoggedOut { REDIRECT, PAGE, FORBIDDEN };

  /// One request for a file or page.
  struct FileRequest {
    std::size_t number = 0;
    bool is_refused = false;
    bool is_cut = false;
  };

  static constexpr std::size_t GALLERIES = 2;

  static std::size_t key_of(std::size_t file) { return file / GALLERIES; }

  void respond(LoopbackSite::Visit& visit);
  void send_page(LoopbackSite::Visit& visit, bool are_news, const FileRequest& request);
  void send_file(LoopbackSite::Visit& visit, std::size_t number, const FileRequest& request);
  FileRequest next_request(std::optional<std::size_t> file);
  bool is_logged_in(const LoopbackSite::Request& request) const;
  bool has_expired(std::string_view target) const;
  void send_logged_out(LoopbackSite::Visit& visit) const;
  std::optional<std::pair<std::size_t, std::size_t>> part_of(const LoopbackSite::Request& request,
                                                             Version version) const;
  void run_actions(const FileRequest& request, Moment moment);
  void delay_response() const;
  std::string headers_of(Version version) const;

  std::uint64_t seed_;
  Tags tags_;
  LoggedOut logged_out_;
  bool has_dates_;
  bool has_ranges_;
  bool offers_names_;
  bool is_slow_;
  bool signs_addresses_;  ///< anew for each page, so no two projects get the same ones
  std::vector<std::string> titles_;

  mutable std::mutex mutex_;  ///< for what follows
  std::vector<File> files_;
  int login_ = 1;
  std::size_t addresses_ = 1;
  std::size_t error_rate_ = 0;
  bool are_pages_refused_ = false;
  std::vector<std::size_t> requested_files_;
  std::size_t requests_ = 0;                ///< for files and pages
  std::vector<ScheduledAction> scheduled_;  ///< with the numbers of such requests

  std::mutex actions_mutex_;
  LoopbackSite site_;
};

}  // namespace simulation
