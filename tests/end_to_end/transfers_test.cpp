// Files as a plug-in has them fetched: from web sites on loopback into a project's folder, in the real program.

#include <fcntl.h>
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <csignal>
#include <map>
#include <mutex>
#include <ranges>
#include <regex>
#include <set>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/certificate.hpp"
#include "tests/end_to_end/runs_in_a_core.hpp"
#include "tests/loopback_site.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;
using Visit = LoopbackSite::Visit;

/// Runs a few lines that the test has written, in which `want` hands over a file. What is known of that may hold an
/// expression for each of the pump's questions.
constexpr const char* SCRIPT = R"(
import os, signal, time
from pathlib import Path
from qv_sdk import *
from qv_sdk.body import Drop, Keep
from qv_sdk.headers import Abort, Download
from qv_sdk.refusals import GiveUp, HoldHost, RetryLater
from qv_sdk.transfer import Pump, Wanted

class Site(Plugin):
 def discover(self, ctx):
  plan = Path(__file__).with_name(ctx.sources[0].rsplit("/", 1)[-1] + ".py").read_text()
  def rule(question):
   return lambda view: eval(view.known.get(question, "None"), globals(), {"view": view, "ctx": ctx})
  rules = {question: rule(question) for question in ("on_headers", "on_body", "on_refusal") if question in plan}
  with Pump(ctx, **rules) as pump:
   def want(name, url, fallbacks=(), transport=None, key=None, **known):
    pump.submit(Wanted(key or name, url, name, fallbacks=list(fallbacks), transport=transport, known=known))
   exec(plan, globals() | locals())

serve(Site())
)";

// body() writes blocks of 8 bytes, which divide this evenly, so it stops at exactly 200,000 bytes
// after 25,000 blocks. head() and part() state the same number as the size of the file. Another
// value has to be a multiple of 8 as well, or the headers and the bytes would disagree.
constexpr std::size_t SIZE = 200'000;  // more than is kept back until all of a file is here
// What cut() and stall() deliver before the connection fails. As it is longer than ASKED_AGAIN,
// the next attempt asks from 150,000 - 65,536 = 84,464, the number that many expectations below
// contain.
constexpr std::size_t CUT = 150'000;
// The expected ranges are worked out from this by hand: a beginning of 70,000 bytes is continued
// from 4,464, one of 100,000 from 34,464 and one of 140,000 from 74,464. Whoever changes it has to
// change those strings, too. A beginning of no more than this many bytes is fetched anew from 0.
constexpr std::size_t ASKED_AGAIN = 65'536;  // of the end of what has come, to be compared

/// The bytes of one version of a file. No part of them looks like another.
std::string body(char version) {
  // Each block is the version's letter and a counter of seven digits: "A0000000", "A0000001" and
  // so on up to "A0024999". A piece that lands at a wrong offset, or comes from another version,
  // therefore makes the file differ from what files() compares it with.
  std::string bytes;
  for (int i = 0; bytes.size() < SIZE; ++i) {
    bytes += fmt::format("{}{:07}", version, i);
  }
  return bytes;
}

using Reply = std::function<void(Visit&)>;

// The lambda copies its strings, because a reply is stored and called long after the arguments of
// this call have gone.
Reply plain(const std::string& status, const std::string& headers = "", const std::string& bytes = "") {
  return [=](Visit& visit) { visit.answer(status, headers, bytes); };
}

// The entity tag is the version's letter in quotes, so a change of version is visible in the
// headers before any byte has been compared. For 'A', it equals TAG.
Reply whole(char version) { return plain("200 OK", fmt::format("ETag: \"{}\"\r\n", version), body(version)); }

// A strong tag in quotes, the same that whole('A') and rest('A') send. Beginnings that carry it
// can be continued by them, unlike those with the weak tag W/"A".
constexpr const char* TAG = "ETag: \"A\"\r\n";

// Promises all SIZE bytes however few of them the caller then sends, which is how the receiver can
// tell that an answer was cut short.
std::string head(const std::string& headers) {
  return fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n", headers, SIZE);
}

/// The beginning of version A, and then the connection breaks.
Reply cut(const std::string& headers = TAG, std::size_t end = CUT) {
  // By default 150,000 of the promised 200,000 bytes arrive. Other headers decide whether the rest
  // may be asked for, and another end decides from where.
  return [=](Visit& visit) {
    visit.send(head(headers) + body('A').substr(0, end));
    visit.hang_up();
  };
}

/// The beginning of version A, and then nothing.
void stall(Visit& visit) {
  // The headers and the beginning go out at once, and the silence comes after them. With the read
  // timeout of 1 that start_core() sets, the client gives up long before the minute is over; tests
  // that need the connection to stay open raise the timeout to 60.
  visit.send(head(TAG) + body('A').substr(0, CUT));
  visit.wait(std::chrono::minutes(1));
}

// For "bytes=84464-", the text after the equals sign is "84464-", and stoul stops at the dash. A
// request without a range counts as one from 0.
std::size_t first_asked_of(const Visit& visit) {
  const std::string asked = visit.request().header("range");
  return asked.empty() ? 0 : std::stoul(asked.substr(asked.find('=') + 1));
}

/// The part that was asked for, or less of it, said to be of a file of `total` bytes.
Reply part(char version, const std::string& headers, const std::string& total = std::to_string(SIZE),
           std::size_t end = SIZE) {
  // The range in the header includes its last byte, hence end - 1. When asked from 84,464 with an
  // end of 150,100, it says "bytes 84464-150099" and sends 65,636 bytes. The end has to lie beyond
  // the first byte asked for, as the subtraction is unsigned. The stated total is free text, so
  // that a test can send "*" or a wrong size.
  return [=](Visit& visit) {
    const std::size_t from = first_asked_of(visit);
    visit.answer("206 Partial Content",
                 fmt::format("{}Content-Range: bytes {}-{}/{}\r\n", headers, from, end - 1, total),
                 body(version).substr(from, end - from));
  };
}

// Sends the same tag as whole() for that version, so the rest of 'A' continues a beginning of 'A',
// and the rest of 'B' shows by its tag that it doesn't.
Reply rest(char version) { return part(version, fmt::format("ETag: \"{}\"\r\n", version)); }

// A test sets up replies and plans, starts the core, makes a project and starts it, waits for its
// end, and then compares what the site was asked, what the project has on record and what lies in
// the folder. Replies and plans may be exchanged between two runs, since both are looked up when
// they are needed.
class Transfers : public RunsInACore {
 protected:
  // Both files of the plug-in have to lie there before start_core(). Tests that need hosts or
  // texts of their own write the description again, before they start the core, and keep the
  // script.
  Transfers() {
    write_site("");
    home.write("install/plugins/site/worker.py", SCRIPT);
  }

  // The text goes unchanged into the JSON of the description, after the settings. It must be empty
  // or begin with a comma, as in ', "hosts": [...]'.
  void write_site(const std::string& more) {
    write_plugin(home, "install/plugins/site", R"("settings_schema": [{"use": "sdk:transfer"}])" + more);
  }

  // May be called again in one test: emplace() ends the previous core object and makes a new one
  // on the same home folder. That is how the program comes back after it was killed, and the read
  // timeout is then 1 again.
  void start_core(std::vector<std::string> environment = {}) {
    // Makes the pauses that hosts ask for last a hundredth of their time: a Retry-After of 150
    // takes about 1.5 seconds, and an interval of 50 about half a second. The limits in
    // milliseconds that the tests check are derived from this factor. It is added behind the
    // entries that the caller passes.
    environment.emplace_back("QV_TEST_CLOCK_SCALE=0.01");
    core.emplace(home.path(), std::vector<std::string>(), environment);
    // Without a short timeout, an attempt that meets stall() would last as long as the site keeps
    // silent.
    ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 1}})");
    ASSERT_EQ(status, 200);
  }

  /// The lines that a project runs, which has this as the last step of its address.
  void plan(const std::string& does, const std::string& lines) {
    // The script reads this file at the beginning of each run, not when the project is made. So a
    // test can give an existing project other lines for its next run.
    home.write("install/plugins/site/" + does + ".py", lines);
  }

  /// The id of a new project that runs those lines and puts its files there.
  std::string project_in(const fs::path& folder, const std::string& does, const std::string& on_existing) {
    // The same words serve as the project's name and as the last step of its address, while the
    // folder is given apart. Several projects can thus share one folder and still run different
    // lines.
    return project(does, does, fmt::format(R"({{"on_existing": "{}"}})", on_existing), folder);
  }

  /// Each further request for a target gets the next reply, and the last one for ever.
  void reply(const std::string& target, std::vector<Reply> replies) {
    // Replaces whatever was left of an earlier list. The list may be empty only for a target that
    // nobody asks for, because answer() takes the first element without looking. The lock is
    // needed as visits may be going on meanwhile.
    const std::lock_guard lock(mutex_);
    replies_[target] = std::move(replies);
  }

  void answer(Visit& visit) {
    // A target without replies is simply not there. Some tests rely on that and never set up their
    // missing address.
    Reply next = plain("404 Not Found");
    {
      const std::lock_guard lock(mutex_);
      if (const auto found = replies_.find(visit.request().target); found != replies_.end()) {
        // The reply is copied and called only after the lock is released. Some replies stay silent
        // for a minute, wait for another request, or start a run that fetches the same target, and
        // with the lock held none of those other visits could be answered.
        next = found->second.front();
        // Removed before the reply runs, so a second visit that comes during the first already
        // gets the next one. The last reply is kept, which is why {cut()} alone means that the
        // file breaks off each time.
        if (found->second.size() > 1) {
          found->second.erase(found->second.begin());
        }
      }
    }
    next(visit);
  }

  /// From where each request for a target has asked for it: "0 84464".
  std::string asked_from(const LoopbackSite& at, const std::string& target) const {
    std::string story;
    for (const LoopbackSite::Request& request : at.requests()) {
      if (request.target == target) {
        std::string range = request.header("range");
        // Cuts the six characters of "bytes=" and the dash at the end: "bytes=84464-" has 12
        // characters, and 12 - 7 = 5 of them remain, "84464". Only ranges with an open end are
        // read rightly. If nobody has asked for the target, the story is empty, which one test
        // uses as a sign.
        story += (story.empty() ? "" : " ") + (range.empty() ? "0" : range.substr(6, range.size() - 7));
      }
    }
    return story;
  }

  std::string items(const std::string& id) const {
    // Reads the project's own database from outside the core, so a test sees what has really been
    // stored. A row looks like "'cut' 'done' 'cut' 200000", with None for a path or size that is
    // missing.
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
    return table(db, "SELECT key, state, path, size FROM item ORDER BY key");
  }

  /// The files in a project's folder, with the version or the text that each holds.
  std::string files(const std::string& name) const {
    // The map sorts by path, since a directory lists its entries in no fixed order. A space sorts
    // before a dot, so "1 (2).jpg" comes before "1.jpg" in the expected texts. Folders without
    // files don't appear.
    std::map<std::string, std::string> found;
    for (const auto& entry : fs::recursive_directory_iterator(file(name, ""))) {
      if (entry.is_regular_file()) {
        const std::string bytes = qv_sdk::read_file(entry);
        // Short files are shown as they are, and whole versions by their letter. All else is
        // "broken", be it a beginning, a mixture of versions, or a long file that a test has made
        // in another way. The first byte may be read here because such a file has at least 20.
        found[fs::relative(entry, file(name, "")).string()] = bytes.size() < 20         ? bytes
                                                              : bytes == body(bytes[0]) ? bytes.substr(0, 1)
                                                                                        : "broken";
      }
    }
    std::string story;
    for (const auto& [of, holds] : found) {
      story += fmt::format("{}: {}\n", of, holds);
    }
    return story;
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::vector<Reply>> replies_;

 protected:
  // Declared after the mutex and the replies on purpose: members are destroyed in reverse order,
  // so the site goes first, and no visit can reach replies that no longer exist.
  LoopbackSite site{[this](Visit& visit) { answer(visit); }};
};

// All cases are files of one run, each under its own name, which is also its target at the site.
// The run has to complete although many of its files fail, and then each file is judged by its
// row, by its bytes or journal line, and by the ranges asked for.
TEST_F(Transfers, EndInTheRightBytesOrTheRightWordsWhateverTheSiteDoes) {
  struct Case {
    std::string name;
    std::vector<Reply> replies;
    // An end that begins with "download." is looked for in the journal, and any other one in the
    // folder. Short pages are given as their text.
    std::string end;      ///< the version that the file holds, or the key of its failure
    std::string asked{};  ///< if it matters
    std::string url{};    ///< another than the site's
  };
  const auto moved = [](const std::string& to) { return plain("302 Found", "Location: " + to + "\r\n"); };
  const std::string dated = "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n";
  // The date of change lies twelve hours before the date of the answer, so it can vouch for the
  // version by itself. The continuation in "cut-dated" repeats only that date and no tag, and is
  // accepted.
  const Reply cut_dated = cut(dated + "ETag: old\r\nDate: Fri, 04 Jan 1991 12:00:00 GMT\r\n");
  // The byte 0xFF can't occur in UTF-8 text, so reading this header as text fails. The answer then
  // has to count as one that doesn't continue the file, rather than end the attempt in a crash.
  const Reply no_text = plain("206 Partial Content", "Content-Range: b\xFFytes\r\n", "x");
  // Has the right tag and the right bytes, but begins at 0 although 84,464 was asked for. Adding
  // it to the beginning would spoil the file.
  const Reply another_part =
      plain("206 Partial Content", fmt::format("{}Content-Range: bytes 0-199999/200000\r\n", TAG), body('A'));
  // Announces the range that was asked for, without a Content-Length, and then sends it over and
  // over. Only the range tells the receiver that more comes than belongs to the file. The expected
  // requests "0 84464 0" show that such a rest is thrown away and the file begun anew.
  const Reply endless = [](Visit& visit) {
    const std::size_t from = first_asked_of(visit);
    visit.send(fmt::format("HTTP/1.1 206 Partial Content\r\n{}Content-Range: bytes {}-{}/{}\r\n\r\n", TAG, from,
                           SIZE - 1, SIZE));
    for (const std::string rest = body('A').substr(from);;) {
      visit.send(rest);
    }
  };
  const auto page = [](const std::string& text) {
    return plain("200 OK", "Content-Type: text/html; charset=utf-8\r\n", text);
  };
  // The first 5 of the 9 bytes are a byte order mark and a line break, and the tag follows only
  // after a pause. Whoever judges by the first bytes to arrive would see nothing of a page yet.
  // The type in capitals has to be recognised as well.
  const Reply blank_at_first = [](Visit& visit) {
    visit.send("HTTP/1.1 200 OK\r\nContent-Type: TEXT/HTML\r\nContent-Length: 9\r\n\r\n\xEF\xBB\xBF\r\n");
    visit.wait(std::chrono::milliseconds(50));
    visit.send("<ol>");
  };
  const Reply broken = plain("500 Internal Server Error");
  const std::string with_login = "http://anna:secret@" + site.address("/entrance").substr(7);
  reply("/entrance", {moved(site.address("/inside"))});
  reply("/inside", {[](Visit& visit) {
          // Without the expected login there is a 401, so the case can end in "A" only if the
          // login from the address went along after the redirect.
          const bool is_anna = visit.request().header("authorization") == "Basic YW5uYTpzZWNyZXQ=";
          is_anna ? whole('A')(visit) : visit.answer("401 Unauthorized");
        }});
  const std::string certificate = write_certificate(home.path() / "untrusted.pem");
  // This run's core isn't told of the certificate, unlike the one in the test of logins, which
  // names it in SSL_CERT_FILE. The connection therefore has to fail, and the reply is never what
  // the case is about.
  const LoopbackSite untrusted(plain("200 OK"), "127.0.0.1", certificate);
  // The site lives only within this expression, so its address leads to a port on which it no
  // longer listens.
  const std::string nobody = [] { return LoopbackSite([](Visit&) {}).address("/x"); }();
  // The ranges follow from the overlap: after 150,000 bytes the next request is from 84,464, and
  // after 150,100 from 84,564. In "cut-early", just 65,536 bytes came, so nothing is left to
  // continue. "cut-for-ever" makes five requests, as no attempt brings anything new after the
  // first. In "slow-but-sure" there are nine, because the part up to 140,000 starts the count of
  // poor attempts again. A third number of 0 means that the beginning was thrown away.
  const std::vector<Case> cases = {
      {"good", {whole('A')}, "A"},
      {"empty", {plain("200 OK")}, ""},
      {"cut", {cut(), rest('A')}, "A", "0 84464"},
      {"cut-weak", {cut("ETag: W/\"A\"\r\n"), whole('A')}, "A", "0 0"},
      {"cut-dated", {cut_dated, part('A', dated)}, "A", "0 84464"},
      {"cut-early", {cut(TAG, ASKED_AGAIN), whole('A')}, "A", "0 0"},
      {"cut-for-ever", {cut()}, "download.body_truncated", "0 84464 84464 84464 84464"},
      {"stall", {stall, rest('A')}, "A", "0 84464"},
      {"busy-then-rest", {cut(), plain("503 Service Unavailable"), rest('A')}, "A", "0 84464 84464"},
      {"less-than-the-rest", {cut(), part('A', TAG, "*", CUT + 100), rest('A')}, "A", "0 84464 84564"},

      // Only five attempts in a row may bring little.
      {"slow-but-sure",
       {cut(TAG, 70'000), broken, broken, broken, part('A', TAG, "*", 140'000), broken, broken, broken, rest('A')},
       "A",
       "0 4464 4464 4464 4464 74464 74464 74464 74464"},

      // What doesn't continue the file is followed by all of it.
      {"another-part", {cut(), another_part, whole('A')}, "A", "0 84464 0"},
      {"no-part-named", {cut(), plain("206 Partial Content", "", "x"), whole('A')}, "A", "0 84464 0"},
      {"no-part-in-text", {cut(), no_text, whole('A')}, "A", "0 84464 0"},
      {"less-than-we-have", {cut(), part('A', TAG, "*", CUT - 100), whole('A')}, "A", "0 84464 0"},
      {"endless-rest", {cut(), endless, whole('A')}, "A", "0 84464 0"},
      {"changed", {cut(), whole('B')}, "B", "0 84464"},
      {"part-of-another", {cut(), rest('B'), whole('B')}, "B", "0 84464 0"},
      {"other-bytes-unsaid", {cut_dated, part('B', ""), whole('B')}, "B", "0 84464 0"},
      {"other-size", {cut_dated, part('A', dated, "300000"), whole('B')}, "B", "0 84464 0"},
      {"other-tag", {cut_dated, part('A', dated + "ETag: new\r\n"), whole('B')}, "B", "0 84464 0"},
      {"rest-304", {cut_dated, plain("304 Not Modified"), whole('A')}, "A", "0 84464 0"},
      {"rest-400", {cut(), plain("400 Bad Request"), whole('A')}, "A", "0 84464 0"},
      {"rest-403", {cut(), plain("403 Forbidden"), whole('A')}, "A", "0 84464 0"},
      {"rest-404", {cut(), plain("404 Not Found"), whole('B')}, "B", "0 84464 0"},
      {"rest-416", {cut(), plain("416 Range Not Satisfiable"), whole('B')}, "B", "0 84464 0"},
      {"rest-gone", {cut(), plain("404 Not Found")}, "download.http_status", "0 84464 0"},

      // Where a login has ended, or a hotel's network wants a click, a web page comes in place of the file.
      {"film.mkv", {cut(), page("<html>")}, "download.web_page", "0 84464"},
      {"new.png", {page("<html>")}, "download.web_page", "0"},
      {"blank.PDF", {blank_at_first}, "download.web_page", "0"},
      {"empty.zip", {page("")}, "download.web_page", "0"},
      {"plan.docx", {page("<html>")}, "download.web_page", "0"},
      {"half-a-book", {cut(), page("<html>")}, "download.web_page", "0 84464"},
      {"page", {page("<html>")}, "<html>"},
      {"half-a-page.html", {cut(), page("<html>")}, "<html>", "0 84464"},
      {"table.xls", {page("<table>")}, "<table>"},
      {"drawing.svg", {page("<svg>")}, "<svg>"},
      {"called-a-page.jpg", {page("\xFF\xD8")}, "\xFF\xD8"},

      {"by-proxy", {plain("203 Non-Authoritative Information", TAG, body('A'))}, "A"},
      {"unasked-part", {rest('A')}, "download.unexpected_status"},
      {"busy", {plain("503 Service Unavailable"), whole('A')}, "A", "0 0"},
      {"gone", {plain("404 Not Found")}, "download.http_status", "0"},
      {"elsewhere", {moved("good")}, "A"},
      {"login-in-address", {}, "A", "", with_login},
      {"loop", {moved("loop")}, "download.too_many_redirects"},
      {"nowhere", {plain("302 Found")}, "download.redirect_without_location"},
      {"to-a-file", {moved("file:///etc/passwd")}, "download.bad_url", "0"},
      {"to-a-file-of-a-host", {moved("file://localhost/etc/passwd")}, "download.bad_url", "0"},
      {"down", {}, "download.connection", "", nobody},
      {"untrusted", {}, "download.connection", "", untrusted.address("/x")},
      {"no-address", {}, "download.bad_url", "", "http://"},
      {"out/x", {}, "download.path_refused", "", site.address("/good")},
  };
  std::string lines;
  for (const Case& one : cases) {
    // For a case with an address of its own, the list may be empty, since its name is never asked
    // for at this site. The case "out/x" is such a one: its address is good, and only its name is
    // refused.
    reply("/" + one.name, one.replies);
    lines += fmt::format("want('{}', '{}')\n", one.name, one.url.empty() ? site.address("/" + one.name) : one.url);
  }
  // The first address breaks off each time, so the file has to come from the fallback. That has
  // version B, and "mirrored: B" shows that nothing of A's beginning was mixed into it.
  reply("/half", {cut()});
  reply("/mirror", {whole('B')});
  plan("all", lines + fmt::format("want('mirrored', '{}', ['{}'])", site.address("/half"), site.address("/mirror")) +
                  R"(
try:
 want("../x", "u")
except RecordError as error:
 ctx.log("refused")
)");
  start_core();
  fs::create_directories(file("all", ""));
  // Has to be there before the run: it makes "out/x" a name that looks harmless but leads out of
  // the project's folder, into the home folder.
  fs::create_directory_symlink(home.path(), file("all", "out"));
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");

  const std::string there = files("all");
  const std::string said = journal(id);
  const std::string rows = items(id);
  EXPECT_THAT(said, HasSubstr("refused {}"));
  EXPECT_THAT(there, HasSubstr("mirrored: B\n"));
  // These three beginnings stay though their files failed. For "rest-gone" that is the part
  // fetched last, from 0, and for the other two the bytes that came before the web page.
  for (const char* kept : {"rest-gone.part: broken\n", "film.mkv.part: broken\n", "half-a-book.part: broken\n"}) {
    EXPECT_THAT(there, HasSubstr(kept)) << "it may be there again tomorrow";
  }
  for (const Case& one : cases) {
    const bool has_failed = one.end.starts_with("download.");
    EXPECT_THAT(rows, HasSubstr(fmt::format("'{}' '{}' ", one.name, has_failed ? "failed" : "done")));
    if (has_failed) {
      // The key has to stand on the same line as the failure, which the class without line breaks
      // makes sure of. Otherwise the message of one file could pass for that of another.
      EXPECT_THAT(said, testing::ContainsRegex(fmt::format("{} [^\n]*'key': '{}'", one.end, one.name)));
    } else {
      // The line break put before the list lets its first line match, too. With one on either side
      // of the pattern, "page: <html>" can't be found inside the line of a longer name.
      EXPECT_THAT('\n' + there, HasSubstr(fmt::format("\n{}: {}\n", one.name, one.end)));
    }
    if (!one.asked.empty()) {
      EXPECT_EQ(asked_from(site, "/" + one.name), one.asked) << one.name;
    }
  }
  // The core has to leave in good order after all of that, and not only the run.
  EXPECT_EQ(core->stop().code, 0);
}

// Each case gives the plug-in's answers as Python expressions. All three questions occur in the
// plan, so the script sets up all three rules for each file, and a question for which the file has
// no expression is answered with None.
TEST_F(Transfers, AskThePluginAndDoAsItSays) {
  write_plugin(home, "install/plugins/site", R"("settings_schema": [{"use": "sdk:transfer"}],
                                                "i18n": {"en": {"too.small": "Too small"}})");
  struct Case {
    std::string name;
    std::vector<Reply> replies;
    std::string known;
    // What items() shows after the key: state, path and size. A file that was left out or has
    // failed has neither of the last two.
    std::string row;
    std::string asked = "0";
  };
  const Reply busy = plain("503 Service Unavailable");
  // The cases go through refusing, renaming and judging. In "renamed", the quotes are stripped
  // from the tag, which gives "album/A". In "unwanted-rest", the verdict comes only at the 206,
  // after 150,000 bytes. In "held", two refusals hold the host and the third attempt succeeds. A
  // hook that raises an error counts as one that has said nothing, as "raises" and "undecided"
  // show.
  const std::vector<Case> cases = {
      {"renamed",
       {whole('A')},
       "on_headers='Download(\"album/\" + view.headers[\"etag\"].strip(chr(34)))'",
       "'done' 'album/A' 200000"},
      {"renamed-out", {whole('A')}, "on_headers='Download(\"../x\")'", "'failed' None None"},
      {"unwanted",
       {whole('A')},
       "on_headers='Abort(\"too.small\") if view.content_length == 200000 else None'",
       "'filtered' None None"},
      {"unwanted-rest",
       {cut(), rest('A')},
       "on_headers='Abort() if view.status == 206 else None'",
       "'filtered' None None",
       "0 84464"},
      {"continued",  // an answer that brings the rest may lack the headers that name the file
       {cut(), rest('A')},
       "on_headers='Download(\"named\") if view.status == 200 else None'",
       "'done' 'named' 200000",
       "0 84464"},
      {"unnamed",  // a page doesn't name the film, whose beginning stays
       {cut(), plain("200 OK", "Content-Type: text/html\r\n", "<html>")},
       "on_headers='Download(\"film.mkv\" if \"etag\" in view.headers else \"film\")'",
       "'failed' None None",
       "0 84464"},
      {"login.png",  // what isn't the picture tells nothing of it
       {cut(), plain("200 OK", "Content-Type: text/html\r\n", "<html>")},
       "on_headers='Abort(\"too.small\") if view.content_length < 50000 else None'",
       "'failed' None None",
       "0 84464"},
      {"raises", {whole('A')}, "on_headers='1/0', on_body='1/0'", "'done' 'raises' 200000"},
      {"kept",
       {whole('A')},
       "on_body='Keep() if view.path.read_bytes()[:1] == b\"A\" and view.size == 200000 and "
       "view.path.name == \"kept\" else Drop()'",
       "'done' 'kept' 200000"},
      {"dropped", {whole('A')}, "on_body='Drop(\"too.small\")'", "'filtered' None None"},
      {"given-up", {busy, whole('A')}, "on_refusal='GiveUp()'", "'failed' None None"},
      {"later",
       {plain("503 Service Unavailable", "Retry-After: 99999\r\n"), whole('A')},
       "on_refusal='RetryLater(1)'",
       "'done' 'later' 200000",
       "0 0"},
      {"held",
       {busy, busy, whole('A')},
       "on_refusal='HoldHost(1) if view.attempt < 3 else GiveUp()'",
       "'done' 'held' 200000",
       "0 0 0"},
      {"undecided", {busy, whole('A')}, "on_refusal='1/0'", "'done' 'undecided' 200000", "0 0"},
  };
  std::string lines;
  for (const Case& one : cases) {
    reply("/" + one.name, one.replies);
    // The expressions go into the call as they are, as further keyword arguments, which the script
    // passes on as what is known of the file.
    lines += fmt::format("want('{}', '{}', {})\n", one.name, site.address("/" + one.name), one.known);
  }
  plan("all", lines);
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  const std::string rows = items(id);
  for (const Case& one : cases) {
    EXPECT_THAT(rows, HasSubstr(fmt::format("'{}' {}\n", one.name, one.row)));
    EXPECT_EQ(asked_from(site, "/" + one.name), one.asked) << one.name;
  }
  // The whole list is compared, so it also shows what must not be there: no name outside the
  // folder and no remains of files that the plug-in has refused, not even of "unwanted-rest",
  // which had begun. Only the two beginnings that a web page interrupted are kept.
  EXPECT_EQ(
      files("all"),
      "album/A: A\nfilm.mkv.part: broken\nheld: A\nkept: A\nlater: A\nlogin.png.part: broken\nnamed: A\nraises: A\n"
      "undecided: A\n");
  EXPECT_THAT(journal(id), testing::ContainsRegex("too.small [^\n]*'key': 'dropped'"));

  // All that has been decided stays so; only what has failed is tried again.
  const std::size_t asked = site.requests().size();
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(site.requests().size() - asked, 4);
}

// A verdict may be the class itself in place of an object of it. The 30 numbered files answer with
// a verdict that belongs to the other question, and then with False; both are passed over, and the
// files stay.
TEST_F(Transfers, TakeAVerdictWithoutParenthesesAndLogWhatIsNone) {
  // The query is part of the target, so the reply is found only with it. It also stands for
  // something that must not appear in the log.
  reply("/x?token", {whole('A')});
  plan("all", fmt::format(R"(
want("aborted", "{0}", on_headers="Abort")
want("dropped", "{0}", on_body="Drop")
want("agreed", "{0}", on_headers="Download", on_body="Keep")
for n in range(30):
 want(str(n), "{0}", on_headers="Drop", on_body="False")
)",
                          site.address("/x?token")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  const std::string rows = items(id);
  EXPECT_THAT(rows, HasSubstr("'aborted' 'filtered' None None\n"));
  EXPECT_THAT(rows, HasSubstr("'dropped' 'filtered' None None\n"));
  EXPECT_THAT(repr(ask("GET /api/projects/" + id + "/journal")), HasSubstr("'text': 'Left out by the plugin: x'"));
  // The 30 numbered files and "agreed", as the other two are left out. The run's line in the log
  // has to give the same number.
  EXPECT_EQ(std::distance(fs::directory_iterator(file("all", "")), {}), 31);

  // A run may have many files, and the log holds what else has happened.
  const std::string log = core->log();
  EXPECT_THAT(
      log, testing::ContainsRegex("project 'all' has begun a run(.|\n)*project 'all' has completed: 31 new files\n"));
  const std::pair<std::string, std::string> faults[] = {
      {"on_headers answered <class 'qv_sdk.body.Drop'> for ", "not a verdict (Download | Abort | None); fetching"},
      {"on_body answered False for ", "not a verdict (Keep | Drop | None); keeping"}};
  for (const auto& [answered, told] : faults) {
    EXPECT_THAT(log, HasSubstr(told));
    const auto tells = [&](std::string_view line) { return contains(line, answered); };
    // Each fault occurs 30 times, but only 20 lines of either kind may be written. The counting
    // goes by lines, since one line holds the beginning and the end of a message.
    EXPECT_EQ(std::ranges::count_if(split(log, "\n"), tells), 20) << answered;
  }
  EXPECT_THAT(log, Not(HasSubstr("?token")));
}

// Four hosts get different limits, and the sites record how many visits overlap and when each
// came. The replies are slowed down, because without a delay the visits might never overlap and a
// broken limit would go unnoticed.
TEST_F(Transfers, KeepToWhatEachHostAllows) {
  // The second host has both limits, the third only one connection, and the fourth only a tiny
  // interval. That last one has an entry without a number of connections, so the general setting
  // has to hold for it.
  write_plugin(home, "install/plugins/site", R"("hosts": [{"mask": "127.0.0.2", "connections": 1, "min_interval": 50},
                                                          {"mask": "127.0.0.3", "connections": 1},
                                                          {"mask": "127.0.0.4", "min_interval": 0.01}])");
  const auto slow = [](Visit& visit) {
    visit.wait(std::chrono::milliseconds(30));
    visit.answer("200 OK", "", "x");
  };
  const LoopbackSite shy(slow, "127.0.0.2");
  // The refusal's body comes in two halves with a pause between them. A connection can carry the
  // next request only when the whole body has been read, so this is where one that is given back
  // too early would show.
  const LoopbackSite narrow(
      [](Visit& visit) {
        visit.send("HTTP/1.1 404 Not Found\r\nContent-Length: 9\r\n\r\nnot");
        visit.wait(std::chrono::milliseconds(20));
        visit.send(" there");
      },
      "127.0.0.3");
  const LoopbackSite calm(slow, "127.0.0.4");
  const LoopbackSite open(slow);
  const std::filesystem::path left = home.path() / "left";
  // The files are asked for at one host and come from another. The limit of the second has to be
  // kept although no address in the plan names it.
  reply("/to-narrow", {plain("302 Found", "Location: " + narrow.address() + "\r\n")});
  plan("all", fmt::format(R"(
with pump.gates.slot("127.0.0.3"):  # as for a page of the plug-in's own
 for n in range(20):
  want(f"narrow{{n}}", "{}")
 time.sleep(0.3)
 open("{}", "w").write(str(time.monotonic()))
for n in range(3):
 want(f"shy{{n}}", "{}")
for n in range(10):
 want(f"calm{{n}}", "{}")
for n in range(30):
 want(f"open{{n}}", "{}")
)",
                          site.address("/to-narrow"), left.string(), shy.address(), calm.address(), open.address()));
  start_core();
  // Four downloads in all and three for each host, so a host without a number of its own is
  // expected to reach exactly three at once.
  ask("PATCH /api/settings/core", R"({"values": {"max_downloads": 4, "host_connections": 3}})");
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");

  const auto most_at_once = [](const LoopbackSite& at) {
    return std::ranges::max(at.requests(), {}, &LoopbackSite::Request::at_once).at_once;
  };
  EXPECT_EQ(most_at_once(shy), 1);
  const std::vector<LoopbackSite::Request> shy_requests = shy.requests();
  for (std::size_t i = 1; i < shy_requests.size(); ++i) {
    // An interval of 50 lasts about 500 milliseconds with the clock scale of 0.01. The limit of
    // 300 leaves room for delays between sending and arriving.
    EXPECT_GT(shy_requests[i].at - shy_requests[i - 1].at, std::chrono::milliseconds(300));
  }
  EXPECT_EQ(most_at_once(narrow), 1);
  // Compares the site's clock with Python's time.monotonic(), which makes sense only as long as
  // both count from the same start.
  EXPECT_GT(std::chrono::duration<double>(narrow.requests().front().at.time_since_epoch()).count(),
            std::stod(qv_sdk::read_file(left)));
  // The last of the 20 requests still has to come over connection 1, so the connection was kept
  // through all the refusals.
  EXPECT_EQ(narrow.requests().back().connection, 1);
  EXPECT_EQ(most_at_once(calm), 3) << "the plug-in names no number";
  EXPECT_EQ(most_at_once(open), 3);
  // The three visits to the shy host need about a second, because of the intervals between them.
  // The fifth visit to the open one has to come before the last of those.
  EXPECT_LT(open.requests().at(4).at, shy_requests.back().at) << "it waited for another host";
}

/// Otherwise, people would take the share of the files found so far for that of all.
TEST_F(Transfers, SayWhetherMoreMayBeFoundUnlessThePlugInDoes) {
  reply("/x", {stall});
  // The plug-in goes on looking until the test puts a file called "last page" into the folder. The
  // file "x" never arrives, which keeps the run going after that, so the change can be seen while
  // it is still under way.
  const std::string look = fmt::format(R"(
want("x", "{}")
while not (ctx.destination_root / "last page").exists():
 time.sleep(0.01)
)",
                                       site.address("/x"));
  plan("pump", look);
  // Here the plug-in says itself that it has found all, and then stays on until it is stopped. In
  // the other plan the lines simply end, and the pump has to say it.
  plan("plug-in", look + "ctx.still_finding(False)\nwhile not ctx.stopping: time.sleep(0.01)");
  start_core();
  for (const char* who : {"pump", "plug-in"}) {
    const std::string id = project(who, who);
    start(id);
    const auto finds = [&](bool more) { return ask("GET /api/projects/" + id)["run"]["finding"] == Json(more); };
    // First the run has to be seen as still finding, and only then is the last page put there.
    // Without this step, a run that says "no" from the start would pass.
    wait_until([&] { return finds(true); });
    home.write(file(who, "last page"), "");
    wait_until([&] { return finds(false); });
    stop(id);
    EXPECT_EQ(end_of(id), "stopped None");
  }
}

TEST_F(Transfers, APauseThatAHostAsksForHoldsUpNobodyElseAndIsShown) {
  std::atomic<bool> is_tired = true;
  const LoopbackSite tired(
      [&](Visit& visit) {
        // exchange() hands out the true value once, so exactly one visit is refused, even if
        // several come at the same time.
        is_tired.exchange(false) ? visit.answer("429 Too Many Requests", "Retry-After: 150\r\n")
                                 : visit.answer("200 OK", "", "x");
      },
      "127.0.0.2");
  reply("/x", {whole('A')});
  // The other files are handed over only when the pause shows in the snapshot. So all 40 meet a
  // host that is already paused or one that has nothing to do with it.
  plan("all", fmt::format(R"(
want("tired", "{0}")
while not any(bucket.paused_for for bucket in pump.gates.snapshot().buckets):
 time.sleep(0.01)
for n in range(20):
 want(f"tired{{n}}", "{0}")
 want(f"x{{n}}", "{1}")
)",
                          tired.address(), site.address("/x")));
  start_core();
  // Listens before the run starts, so that no event of it is missed.
  Events events(*core, "en");
  const std::string id = project("all", "all");
  start(id);
  const std::string heard = events.until("event: run.finished");
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_THAT(items(id), testing::Not(HasSubstr("failed")));

  const std::vector<LoopbackSite::Request> requests = tired.requests();
  // The pause of 150 lasts 1.5 seconds here. The next line then needs all visits to the other site
  // to have come within it.
  EXPECT_GT(requests.at(1).at - requests[0].at, std::chrono::milliseconds(1400));
  EXPECT_LT(site.requests().back().at, requests[1].at);
  std::set<int> shown;
  // The class without a closing brace keeps the match within one object, so the pause can't be
  // taken from the entry of another host.
  const std::regex pause(R"re("bucket": "127\.0\.0\.2"[^}]*"paused_for": (\d+))re");
  for (std::sregex_iterator found(heard.begin(), heard.end(), pause); found != std::sregex_iterator(); ++found) {
    shown.insert(std::stoi((*found)[1]));
  }
  EXPECT_THAT(shown, testing::Each(testing::Le(150)));
  // At least four different numbers show that the pause counts down for whoever watches, and isn't
  // shown just once. They are in the host's own seconds, up to 150, though the real wait is
  // shorter.
  EXPECT_GE(shown.size(), 4) << heard;
}

/// The site serves nobody until a file comes again.
TEST_F(Transfers, LeaveAHostInPeaceThatNamesAWait) {
  std::mutex mutex;
  std::set<std::string> refused;
  bool has_recovered = false;
  const LoopbackSite busy([&](Visit& visit) {
    const std::lock_guard lock(mutex);
    // insert() reports false for a target that has been refused before. Until then each new file
    // gets a 503, so the number of refusals tells how many files were sent to a host that had
    // already asked for peace.
    has_recovered = has_recovered || !refused.insert(visit.request().target).second;
    has_recovered ? visit.answer("200 OK", "", "x") : visit.answer("503 Service Unavailable", "Retry-After: 100\r\n");
  });
  plan("all", fmt::format("for n in range(100): want(str(n), f'{}{{n}}')", busy.address("/")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_THAT(items(id), Not(HasSubstr("failed")));
  // Each of the 100 files needs one visit that succeeds, so no more than 12 visits may have been
  // refused.
  EXPECT_LE(busy.requests().size(), 100 + 12) << "twice as many as may come at once";
}

// With a single connection, the order of the visits is the order in which the files got their
// turn. The two files that are put off must neither keep the place nor be tried again before the
// others have come.
TEST_F(Transfers, GoOnBesideFilesThatTheirHostPutsOffForLong) {
  write_site(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  for (const char* target : {"/first", "/last"}) {
    // A wait of 400 is about four seconds here, long enough for the five small files to come
    // through.
    reply(target, {plain("503 Service Unavailable", "Retry-After: 400\r\n"), plain("200 OK", "", "late")});
  }
  reply("/x", {plain("200 OK", "", "x")});
  std::string lines;
  for (const char* name : {"first", "x1", "x2", "last", "x3", "x4", "x5"}) {
    lines += fmt::format("want('{}', '{}')\n", name, site.address(name[0] == 'x' ? "/x" : fmt::format("/{}", name)));
  }
  plan("all", lines);
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  std::string asked;
  for (const LoopbackSite::Request& request : site.requests()) {
    asked += request.target;
  }
  // Five visits for the small files and two each for "first" and "last".
  EXPECT_EQ(site.requests().size(), 9);
  // The second visits to both have to be the last of all, and in their first order. The small
  // files may fall anywhere before that.
  EXPECT_THAT(asked, testing::MatchesRegex("(/x)*/first(/x)*/last(/x)*/first/last")) << "others wait for them";
}

// Both hosts are paused by different refusals, and the plan creates the file named in
// LID_WAS_CLOSED only when both pauses are in force. Closing the lid earlier would leave one of
// them outside the test.
TEST_F(Transfers, APauseGoesOnWhileTheLaptopSleeps) {
  const LoopbackSite other([&](Visit& visit) { answer(visit); }, "127.0.0.2");
  for (const auto& [target, status] : {std::pair("/x", "429 Too Many Requests"), {"/y", "503 Service Unavailable"}}) {
    reply(target, {plain(status, "Retry-After: 7200\r\n"), plain("200 OK", "", "x")});
  }
  plan("all", fmt::format(R"(
want("x", "{0}")
want("y", "{1}")
while sum(bucket.paused_for > 0 for bucket in pump.gates.snapshot().buckets) < 2:
 time.sleep(0.01)
open(os.environ["LID_WAS_CLOSED"], "w")
)",
                          site.address("/x"), other.address("/y")));
  start_core({"LD_PRELOAD=" CLOSED_LID, "LID_WAS_CLOSED=" + (home.path() / "lid").string()});
  const auto evening = std::chrono::steady_clock::now();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "x: x\ny: x\n");
  // Even with the clock scale, a wait of 7,200 would take 72 seconds. An end within 20 shows that
  // the pauses weren't counted out in full after the sleep.
  EXPECT_LT(std::chrono::steady_clock::now() - evening, std::chrono::seconds(20));
}

// Ten files go to a host that accepts the visit and says nothing, and they take as many
// connections as there may be downloads. The other hundred are handed over only then, and have to
// come while the first ones still hang.
TEST_F(Transfers, ADeadHostHoldsUpNobodyElse) {
  std::atomic<bool> is_dead = true;
  const LoopbackSite dead(
      [&](Visit& visit) {
        // Waits in small steps, so the visit ends soon after the test has changed the flag.
        while (is_dead) {
          visit.wait(std::chrono::milliseconds(10));
        }
        visit.answer("200 OK", "", "x");
      },
      "127.0.0.2");
  reply("/x", {plain("200 OK", "", "x")});
  plan("all", fmt::format(R"(
for n in range(10):
 want(f"dead{{n}}", "{}")
while not any(host.active == 4 for host in pump.gates.snapshot().buckets):
 time.sleep(0.01)
for n in range(100):
 want(f"x{{n}}", "{}")
)",
                          dead.address(), site.address("/x")));
  start_core();
  ask("PATCH /api/settings/core", R"({"values": {"max_downloads": 4}})");
  // With the usual timeout of 1, the silent visits would fail and free their places by themselves,
  // and the test would prove nothing.
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = project("all", "all");
  start(id);
  // Has to be reached before the host comes back to life. After that, the ten files are answered,
  // too, and none of them may have failed.
  wait_until([&] { return site.requests().size() == 100; });
  is_dead = false;
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_THAT(items(id), testing::Not(HasSubstr("failed")));
}

// Eleven files fail again and again at the same host that has 60 good ones. Their waits must not
// become the host's, so the good ones have to be through before the broken ones are given up.
TEST_F(Transfers, ABrokenFileHoldsUpNoOtherOfItsHost) {
  reply("/broken", {plain("500 Internal Server Error")});
  reply("/x", {[](Visit& visit) {
          visit.wait(std::chrono::milliseconds(40));
          visit.answer("200 OK", "", "x");
        }});
  plan("all", fmt::format(R"(
for n in range(11):
 want(f"broken{{n}}", "{0}/broken")
for n in range(60):
 want(f"x{{n}}", "{0}/x")
)",
                          site.address("")));
  start_core({"QV_TEST_CLOCK_SCALE=0.1"});
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  const std::vector<LoopbackSite::Request> requests = site.requests();
  const auto is_good = [](const LoopbackSite::Request& request) { return request.target == "/x"; };
  EXPECT_EQ(std::ranges::count_if(requests, is_good), 60);
  // Walks back from the last request to the last good one, and so counts the requests that came
  // after it. With eleven broken files, at least one visit of each has to be among them.
  const auto after_them = std::ranges::find_if(requests | std::views::reverse, is_good) - requests.rbegin();
  EXPECT_GE(after_them, 11) << "each of the broken ones should still have had its longest wait before it";
}

// Asking for a place at a host from within on_headers has to raise an error, while on_body may
// wait for one. The first hook turns the error into a name, so that the folder shows whether it
// came.
TEST_F(Transfers, AHookMayUseTheNetworkOnceAFileIsThere) {
  reply("/x", {whole('A')});
  // The hooks are set on the main module because the script evaluates the expressions with its own
  // globals. Names that a plan merely defines belong to the plan and wouldn't be found there.
  plan("all", fmt::format(R"--(
import __main__
def hasty(view):
 try:
  pump.gates.slot("127.0.0.1")
 except RuntimeError as error:
  return Download("told/" + view.key) if "on_headers can't wait" in str(error) else None
def patient(view):
 with pump.gates.slot("127.0.0.1"):
  return Keep()
__main__.hasty, __main__.patient = hasty, patient
for n in range(40):
 want(str(n), "{}", on_headers="hasty(view)", on_body="patient(view)")
)--",
                          site.address("/x")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  // A file gets into "told" only if the error came and had the expected words. Otherwise the hook
  // answers None and the file keeps its plain name.
  EXPECT_EQ(std::distance(fs::directory_iterator(file("all", "told")), {}), 40);
}

// Ten threads wait for a place that is never given back. Stopping the run has to wake each of them
// with an error, or the threads couldn't be joined and the plug-in would never end.
TEST_F(Transfers, APlaceThatNeverComesFreeIsGivenUpWithTheRun) {
  const fs::path told = home.path() / "told";
  // The forked child asks for a place as well, and the parent notes how it ended. The stop may
  // come only when the threads have been started, which the line in the journal tells.
  plan("all", fmt::format(R"(
import threading
pump.gates.tighten("one.host", connections=1)
held = pump.gates.slot("one.host")
if os.fork() == 0:
 pump.gates.slot("another.host")
said = [str(os.wait()[1])]
def wait_for_place():
 try:
  pump.gates.slot("one.host")
 except BaseException as error:
  said.append(type(error).__name__)
waiting = [threading.Thread(target=wait_for_place) for _ in range(10)]
for thread in waiting: thread.start()
ctx.log("waiting")
for thread in waiting: thread.join()
open("{}", "w").write(" ".join(said))
ctx.raise_if_stopping()
)",
                          told.string()));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  wait_until([&] { return journal(id).find("waiting") != std::string::npos; });
  stop(id);
  EXPECT_EQ(end_of(id), "stopped None");
  // This is what os.wait() reports for a child that left with code 1, as the code stands in the
  // upper byte: 1 * 256. So the child must fail rather than hang or get a place. The ten threads
  // each add the name of their error.
  std::string expected = "256";
  for (int i = 0; i < 10; ++i) {
    expected += " Stopped";
  }
  EXPECT_EQ(qv_sdk::read_file(told), expected);
}

// Each file goes from its first address through two on the other site and back. If that site
// differs in host, port or scheme, cookies and Authorization are sent to the first address only,
// and not even to the first site again after the way back. The header X-Mine goes along
// everywhere.
TEST_F(Transfers, KeepLoginsFromOtherSites) {
  const std::string certificate = write_certificate(home.path() / "trusted.pem");
  const auto answering = [this](Visit& visit) { answer(visit); };
  const LoopbackSite another_port(answering);
  const LoopbackSite another_host(answering, "127.0.0.2");
  const LoopbackSite safe(answering, "127.0.0.1", certificate);
  // Holds references only, so the sites have to be declared before the cases and outlive them.
  struct Case {
    const LoopbackSite& from;
    const LoopbackSite& to;
    bool may_have_them;
  };
  const std::vector<Case> cases = {
      {site, site, true}, {site, another_port, false}, {site, another_host, false},
      {safe, safe, true}, {safe, site, false},
  };
  std::string lines;
  for (std::size_t i = 0; i < cases.size(); ++i) {
    reply(fmt::format("/from{}", i),
          {plain("302 Found", "Location: " + cases[i].to.address(fmt::format("/over{}", i)) + "\r\n")});
    // A redirect without a host stays on the other site. Here it shows that a login which was
    // dropped doesn't come back on the next step.
    reply(fmt::format("/over{}", i), {plain("302 Found", fmt::format("Location: /within{}\r\n", i))});
    reply(fmt::format("/within{}", i),
          {plain("302 Found", "Location: " + cases[i].from.address(fmt::format("/back{}", i)) + "\r\n")});
    // The first answer breaks off, so the whole chain is walked again from the first address. Each
    // address must get the same headers both times.
    reply(fmt::format("/back{}", i), {cut(), rest('A')});  // so that each address is asked a second time
    lines += fmt::format("want('{}', '{}', transport=login)\n", i, cases[i].from.address(fmt::format("/from{}", i)));
  }
  plan("all", "login = HttpTransport('http://page', 'id=1', {'Authorization': 'Basic x', 'X-Mine': 'y'})\n" + lines);
  // Lets the program accept the certificate of the third site, without which its two cases would
  // fail before any header was sent.
  start_core({"SSL_CERT_FILE=" + certificate});
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "0: A\n1: A\n2: A\n3: A\n4: A\n");
  const auto sent = [](const LoopbackSite& at, const std::string& target) {
    std::string story;
    for (const LoopbackSite::Request& request : at.requests()) {
      if (request.target == target) {
        // Headers that are missing leave only their spaces, so a visit without a login reads as
        // two spaces and "y".
        story += fmt::format("{} {} {}\n", request.header("cookie"), request.header("authorization"),
                             request.header("x-mine"));
      }
    }
    return story;
  };
  for (std::size_t i = 0; i < cases.size(); ++i) {
    const auto& [from, to, may_have_them] = cases[i];
    const std::string all = "id=1 Basic x y\nid=1 Basic x y\n";
    const std::string logins = may_have_them ? all : "  y\n  y\n";
    EXPECT_EQ(sent(from, fmt::format("/from{}", i)), all) << i;
    EXPECT_EQ(sent(to, fmt::format("/over{}", i)), logins) << i;
    EXPECT_EQ(sent(to, fmt::format("/within{}", i)), logins) << i;
    EXPECT_EQ(sent(from, fmt::format("/back{}", i)), logins) << i;
  }
}

// The login stands in the address, the key, the output and the text of an error. The journal, the
// log and the state of the run must show all of those without it, while the database keeps the key
// as it was.
TEST_F(Transfers, AreToldOfWithoutTheLoginsInTheirAddresses) {
  const std::string host = site.address("").substr(7);
  const std::string url = "http://anna:secret@" + host;
  const std::string shown = "http://" + host;
  // No reply is set up for this address, so it ends in a 404, and the failure carries key, name
  // and address into the journal.
  plan("gone", fmt::format("want('a', '{0}', key='{0}')", url));
  plan("crash", fmt::format("print('{0}')\nraise ValueError('{0}')", url));
  start_core();
  const std::string gone = project("gone", "gone");
  start(gone);
  EXPECT_EQ(end_of(gone), "completed None");
  EXPECT_EQ(
      journal(gone),
      fmt::format("download.http_status {{'key': '{0}', 'name': '{1}', 'url': '{0}', 'status': 404}}\n", shown, host));
  EXPECT_THAT(items(gone), HasSubstr(url));  // or the next run would take it for another file

  const std::string crash = project("crash", "crash");
  start(crash);
  EXPECT_EQ(end_of(crash), "failed plugin.crashed");
  const std::string why = fmt::format("{{'error': 'ValueError', 'detail': '{}'}}", shown);
  const std::string line = "plugin.crashed " + why + "\n";
  EXPECT_EQ(journal(crash), line);
  // Run again to see that the same failure gives a second line in the journal, with the same
  // words.
  start(crash);
  EXPECT_EQ(end_of(crash), "failed plugin.crashed");
  EXPECT_EQ(journal(crash), line + line);
  EXPECT_EQ(repr(ask("GET /api/projects/" + crash)["run"]["error_params"]), why);
  EXPECT_THAT(core->log(), testing::AllOf(HasSubstr("ValueError: " + shown), Not(HasSubstr("secret"))));
}

// One plan runs in three projects, one for each choice, and each folder gets the same old files
// beforehand. Only the choice can thus explain the differences between the three lists.
TEST_F(Transfers, TreatAFileThatHasTheNameAsThePersonHasChosen) {
  // 64 bits of nanoseconds hold neither this date nor that of the file that stays the same.
  const std::string lately = "Last-Modified: Fri, 04 Jan 2375 00:00:00 GMT\r\n";
  // 12,800,000,000 seconds are 1.28e19 nanoseconds, more than the 9.2e18 that a signed 64-bit
  // number holds. The first entry leaves the time of access as it is.
  const timespec later[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = 12'800'000'000, .tv_nsec = 0}};
  reply("/new", {whole('A')});
  reply("/same", {plain("200 OK", "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n", "new")});
  reply("/edited", {plain("200 OK", lately, "new")});
  reply("/cut", {cut()});
  plan("all", fmt::format(R"(
want("photo.jpg", "{0}/new")
want("photo.jpg", "{0}/new", key="twin")
want("same", "{0}/same")
want("edited", "{0}/edited")
want("dropped", "{0}/new", on_body="Drop() if 'dropped' in view.key else None")
want("gone", "{0}/gone")
want("cut", "{0}/cut")
want("begun", "{0}/new")
want("folder", "{0}/new")
)",
                          site.address("")));
  start_core();
  // In each list, the name that two keys want is taken for neither, so both photos get a number.
  // Somebody's "begun.part" and a folder of the wanted name are left alone, too. The choices
  // differ in "same", "edited" and "cut": they are kept, fetched beside the old ones, or replaced
  // if the site's date is newer, and a refresh that breaks off leaves the old file whole.
  const std::map<std::string, std::string> cases = {
      {"recognise",
       "begun (2): A\nbegun.part: theirs\ncut: old\ndropped: old\nedited: old\nfolder (2): A\ngone: old\n"
       "photo (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\n"},
      {"both",
       "begun (2): A\nbegun.part: theirs\ncut: old\ncut (2).part: broken\ndropped: old\nedited: old\nedited (2): new\n"
       "folder (2): A\ngone: old\nphoto (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\nsame (2): new\n"},
      {"refresh",
       "begun (2): A\nbegun.part: theirs\ncut: old\ncut.part: broken\ndropped: old\nedited: new\nfolder (2): A\n"
       "gone: old\nphoto (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\n"},
  };
  for (const auto& [choice, expected] : cases) {
    for (const char* name : {"photo.jpg", "same", "edited", "dropped", "gone", "cut"}) {
      home.write(file(choice, name), "old");
    }
    // Comes after the file has been written, since writing would set the time to now. The file is
    // then newer than what the site offers, so a refresh has no reason to fetch it.
    ASSERT_EQ(utimensat(AT_FDCWD, file(choice, "same").c_str(), later, 0), 0);
    home.write(file(choice, "begun.part"), "theirs");
    fs::create_directories(file(choice, "folder"));
    const std::string id = project(choice, "all", fmt::format(R"({{"on_existing": "{}"}})", choice));
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_EQ(files(choice), expected);
  }
}

// The first run fetches everything, the second must ask for nothing, and the third, with the
// choice changed, asks again for what the project still has. What was filtered, thrown away or
// removed by the person stays out of it.
TEST_F(Transfers, FetchWhatTheProjectHasOnlyToRefreshIt) {
  const std::vector<std::string> names = {"beside",     "changed", "cut",     "dropped", "filtered", "gone",
                                          "logged-out", "moved",   "removed", "same",    "thrown",   "unwanted"};
  std::string lines;
  for (const std::string& name : names) {
    reply("/" + name, {plain("200 OK", "", "old")});
    lines += fmt::format("want('{0}', '{1}', on_headers=named, on_body=kept)\n", name, site.address("/" + name));
  }
  // The hooks answer differently in the two rounds: "unwanted" is refused only when the answer has
  // a date, which the first replies lack, and "dropped" only when its text is new.
  plan("all", R"--(
named = """{"moved": Download("album/moved"), "filtered": Abort(),
            "unwanted": Abort("not.now") if "last-modified" in view.headers else None}.get(view.key)"""
kept = "Drop('no.good') if view.key == 'dropped' and view.path.read_text() == 'new' else None"
)--" + lines);
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  {
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
    // Stands in for a person who has thrown the file away, but leaves the file itself in the
    // folder. The braces close the database before the core goes on with it.
    db.execute("UPDATE item SET state = 'discarded' WHERE key = 'thrown'");
  }
  fs::remove(file("all", "removed"));
  home.write(file("all", "beside.part"), "theirs");
  const std::string rows = items(id);

  for (const std::string& name : names) {
    reply("/" + name, {plain("200 OK", "Last-Modified: Fri, 04 Jan 2075 00:00:00 GMT\r\n", "new")});
  }
  reply("/cut", {cut()});
  reply("/gone", {plain("404 Not Found")});
  reply("/logged-out", {plain("200 OK", "Content-Type: text/html\r\n", "<html>")});
  // Neither a date nor a tag, and as many bytes as before, so nothing says that this is another
  // version, and "old" stays.
  reply("/same", {plain("200 OK", "", "new")});
  const std::size_t asked = site.requests().size();
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(site.requests().size(), asked);

  ask("PATCH /api/projects/" + id, R"({"settings": {"on_existing": "refresh"}})");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"),
            "album/moved: new\nbeside: new\nbeside.part: theirs\nchanged: new\ncut: old\ncut.part: broken\ndropped: "
            "old\ngone: old\nlogged-out: old\nsame: old\nthrown: old\nunwanted: old\n");
  // Even the sizes agree, because "new" and "old" both have three bytes. The rows must also be
  // unchanged for files whose refresh failed or was refused, as the old file is still there.
  EXPECT_EQ(items(id), rows);
  for (const char* untouched : {"filtered", "removed", "thrown"}) {
    EXPECT_EQ(asked_from(site, fmt::format("/{}", untouched)), "0") << untouched;
  }
  for (const char* line :
       {"download.body_truncated [^\n]*'cut'", "download.http_status [^\n]*'gone'",
        "download.web_page [^\n]*'logged-out'", "no.good [^\n]*'dropped'", "not.now [^\n]*'unwanted'"}) {
    EXPECT_THAT(journal(id), testing::ContainsRegex(line));
  }

  // The refresh that broke off is completed by the next run, which then replaces the old file.
  reply("/cut", {whole('A')});
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_THAT(files("all"), HasSubstr("cut: A\ndropped"));
}

// A run is interrupted in three ways while five files are half there and a sixth hasn't sent a
// byte. The next run has to continue what can be continued, start the others anew, and leave
// nothing owed.
TEST_F(Transfers, GoOnWhereAnInterruptedRunHasLeftThem) {
  const std::vector<std::string> begun = {"big", "elsewhere", "taken", "vanished", "weak"};
  const Reply silence = [](Visit& visit) { visit.wait(std::chrono::minutes(1)); };
  // The plug-in writes down its process id, so that the test can kill it. All files but
  // "elsewhere" are fetched with a cookie, which must be sent again by the next run but must not
  // lie readable on the disk.
  const std::string lines = fmt::format(R"(
Path(__file__).with_name("pid").write_text(str(os.getpid()))
for name in ("big", "taken", "vanished", "weak", "owed"):
 want(name, "{0}/" + name, transport=HttpTransport(cookies="secret"))
want("elsewhere", "{0}/elsewhere")
)",
                                        site.address(""));
  const auto kill_worker = [&] {
    const pid_t worker = std::stoi(qv_sdk::read_file(home.path() / "install/plugins/site/pid"));
    kill(worker, SIGKILL);
    // Signal 0 only asks whether the process still exists. Waiting for it to be gone keeps the old
    // worker from writing to the files that the test changes next.
    wait_until([&] { return kill(worker, 0) != 0; });
  };
  struct Case {
    std::string name;
    std::function<void(const std::string& project)> interrupt;
    // Such a run gets an empty plan later, so its files can come only from what the interrupted
    // one has noted. Otherwise the plug-in asks for them again.
    bool resumes;
  };
  const std::vector<Case> cases = {
      {"stopped",
       [&](const std::string& id) {
         const auto before = std::chrono::steady_clock::now();
         stop(id);
         EXPECT_EQ(end_of(id), "stopped None");
         // The connections are silent with a timeout of 60, so a stop that waited for them would
         // take far longer than this.
         EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(1500));
       },
       false},
      {"worker killed",
       [&](const std::string& id) {
         kill_worker();
         EXPECT_EQ(end_of(id), "crashed run.worker_crashed");
       },
       true},
      {"core killed",
       [&](const std::string&) {
         // The core goes first and is waited for, then its worker is killed, and only then does a
         // new core start on the same home folder.
         kill(core->process.id(), SIGKILL);
         core->process.wait();
         kill_worker();
         start_core();
       },
       true},
  };
  start_core();
  for (const auto& [name, interrupt, resumes] : cases) {
    SCOPED_TRACE(name);
    ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
    for (const std::string& one : begun) {
      reply("/" + one, {stall});
    }
    reply("/weak", {[](Visit& visit) {
            visit.send(head("ETag: W/\"A\"\r\n") + body('A').substr(0, CUT));
            visit.wait(std::chrono::minutes(1));
          }});
    reply("/owed", {silence});
    plan("all", lines);
    const std::string id = project(name, "all");
    start(id);
    for (const std::string& one : begun) {
      const fs::path part = file(name, one + ".part");
      // Waits for the full beginning of each file, as the ranges expected later are worked out
      // from 150,000 bytes.
      wait_until([&] { return exists(part) && fs::file_size(part) == CUT; });
    }
    const fs::path state = home.path() / "install/projects" / id / "plugins/site";
    EXPECT_FALSE(fs::is_empty(state));
    for (const auto& entry : fs::directory_iterator(state)) {
      // Only the owner may read or write the notes on what is owed, and even they don't hold the
      // cookie as plain text.
      EXPECT_EQ(entry.status().permissions(), fs::perms::owner_read | fs::perms::owner_write);
      EXPECT_THAT(qv_sdk::read_file(entry), testing::Not(HasSubstr("secret")));
    }
    interrupt(id);

    for (const std::string& one : begun) {
      reply("/" + one, {rest('A')});
    }
    reply("/moved", {rest('A')});
    for (const char* anew : {"/weak", "/vanished", "/owed"}) {
      reply(anew, {whole('A')});
    }
    fs::remove(file(name, "vanished.part"));
    // A foreign file now has the name, the size even matches, and only its bytes differ. Ours has
    // to be completed from its beginning and get the name "taken (2)".
    home.write(file(name, "taken"), body('B'));  // somebody else's, with the size that ours will have
    // After a plain stop, the plug-in asks again and gives a new address for one file. Its
    // beginning has to be continued from there, as the tag is the same.
    plan("all", resumes ? "" : std::regex_replace(lines, std::regex("/elsewhere"), "/moved"));
    const std::size_t asked = site.requests().size();
    start(id, resumes ? R"({"resume": true})" : "");
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_EQ(files(name), "big: A\nelsewhere: A\nowed: A\ntaken: B\ntaken (2): A\nvanished: A\nweak: A\n");
    // The five that had begun and the one that was still silent.
    EXPECT_EQ(contains(journal(id), "transfer.resumed {'count': 6}"), resumes);
    for (const auto& entry : fs::directory_iterator(state)) {
      EXPECT_EQ(entry.file_size(), 0) << "something is still owed";
    }

    std::set<std::string> requests;
    for (const LoopbackSite::Request& request : site.requests() | std::views::drop(asked)) {
      // Range and condition are written without a space between them. A continuation carries the
      // tag as its condition, so the site would send the whole file if it had changed. The weak
      // tag, the missing part and the file without a byte lead to requests with neither.
      requests.insert(fmt::format("{} {}{} {}", request.target, request.header("range"), request.header("if-range"),
                                  request.header("cookie")));
    }
    EXPECT_THAT(requests, testing::ElementsAre("/big bytes=84464-\"A\" secret",
                                               std::string(resumes ? "/elsewhere" : "/moved") + " bytes=84464-\"A\" ",
                                               "/owed  secret", "/taken bytes=84464-\"A\" secret", "/vanished  secret",
                                               "/weak  secret"));
  }
}

/// Many sites sign their addresses for an hour.
TEST_F(Transfers, TakeAFreshAddressAndNameForAFileThatAnEarlierRunStillOwes) {
  write_site(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  start_core();
  // With 0, the new address is there before the queue reaches the old one. With 0.5, the three
  // slow files of 50 milliseconds each are through by then and the old address has already failed.
  for (const std::string pause : {"0", "0.5"}) {  // before the old address has failed, and after
    reply("/slow", {stall});
    plan("album", fmt::format(R"(
for name in ("first", "second", "third"):
 want(name, "{0}/slow")
want("lost", "{0}/old")
want("photo", "{0}/old")
)",
                              site.address("")));
    const std::string id = project("after " + pause, "album");
    start(id);
    wait_until([&] { return contains(items(id), "photo"); });
    stop(id);
    EXPECT_EQ(end_of(id), "stopped None");

    reply("/slow", {[](Visit& visit) {
            visit.wait(std::chrono::milliseconds(50));
            visit.answer("200 OK", "", "slow");
          }});
    reply("/old", {plain("403 Forbidden")});
    reply("/new", {plain("200 OK", "", "a photo")});
    plan("album", fmt::format("time.sleep({})\nwant('new/photo', '{}', key='photo')", pause, site.address("/new")));
    start(id, R"({"resume": true})");
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_THAT(items(id), HasSubstr("'photo' 'done' 'new/photo' 7\n"));
    EXPECT_THAT(files("after " + pause), HasSubstr("new/photo: a photo\n"));
    // The failure of the old address must not be reported for the file that got a new one, while
    // the other one does fail in the end.
    EXPECT_THAT(journal(id), testing::AllOf(HasSubstr("'key': 'lost'"), testing::Not(HasSubstr("'key': 'photo'"))));
  }
}

/// The plug-in logs in anew, and the site sends a web page to whoever doesn't.
TEST_F(Transfers, WaitForANewLoginIfAnEarlierRunHadOne) {
  const std::string lines = fmt::format(R"(
for name in names:
 want(name, "{0}/" + name, transport=HttpTransport(cookies=login))
)",
                                        site.address(""));
  start_core();
  for (const bool knows_old_login : {true, false}) {
    SCOPED_TRACE(knows_old_login);
    const std::string name = knows_old_login ? "known" : "forgotten";
    for (const char* target : {"/again.png", "/left.png"}) {
      reply(target, {stall});
    }
    plan("all", "names, login = ('again.png', 'left.png'), 'old'" + lines);
    const std::string id = project(name, "all");
    start(id);
    wait_until([&] { return exists(file(name, "again.png.part")) && exists(file(name, "left.png.part")); });
    stop(id);
    EXPECT_EQ(end_of(id), "stopped None");
    // In the second round, the key file is taken away between the runs, so a login stored with it
    // can't be read any more. The outcome has to be the same.
    if (!knows_old_login) {
      fs::remove(home.path() / ".config/quivane/secrets.key");
    }

    for (const char* target : {"/again.png", "/left.png"}) {
      reply(target, {[](Visit& visit) {
              visit.request().header("cookie") == "new"
                  ? rest('A')(visit)
                  : visit.answer("200 OK", "Content-Type: text/html\r\n", "<html>");
            }});
    }
    const std::size_t asked = site.requests().size();
    // The prepared lines begin with a line break, so they can follow the sleep directly. During
    // those 0.2 seconds nothing may be asked for, and the plug-in crashes only when its one
    // picture is complete.
    plan("all", fmt::format(R"(
import os
names, login = ('again.png',), 'new'
time.sleep(0.2){}
while not os.path.exists('{}'):
 time.sleep(0.01)
raise ValueError)",
                            lines, file(name, "again.png").string()));
    start(id, R"({"resume": true})");
    EXPECT_EQ(end_of(id), "failed plugin.crashed");
    EXPECT_EQ(files(name), "again.png: A\nleft.png.part: broken\n");
    const std::vector<LoopbackSite::Request> requests = site.requests();
    ASSERT_EQ(requests.size() - asked, 2);
    // The very first request has to be for the picture that the plug-in named again. Had the old
    // login been tried during the sleep, the site would have sent a web page.
    EXPECT_EQ(requests[asked].target, "/again.png");

    // The beginning of the second picture has survived the page that came in its place, and is now
    // completed with the new login.
    plan("all", "names, login = ('left.png',), 'new'" + lines);
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_EQ(files(name), "again.png: A\nleft.png: A\n");
    for (const auto& entry : fs::directory_iterator(home.path() / "install/projects" / id / "plugins/site")) {
      EXPECT_EQ(entry.file_size(), 0) << "something is still owed";
    }
  }
}

/// Each project fetches "1.jpg" into the folder that all of them share.
TEST_F(Transfers, GetNamesOfTheirOwnInAFolderThatProjectsShare) {
  for (const char version : std::string("ABCD")) {
    const std::string name(1, version);
    reply("/" + name, {whole(version)});
    plan(name, fmt::format("want('1.jpg', '{}', key='{}')", site.address("/" + name), name));
  }
  plan("deep", fmt::format("want('album/1.jpg', '{}', key='deep')", site.address("/D")));
  for (const char* name : {"same", "twin"}) {
    plan(name, fmt::format("want('1.jpg', '{}', key='{}')", site.address("/A"), name));
  }
  start_core();
  for (const std::string choice : {"recognise", "refresh", "both"}) {
    SCOPED_TRACE(choice);
    const auto run_in = [&](const std::string& folder, const std::string& does) {
      const std::string id = project_in(file(choice, folder), does, choice);
      start(id);
      EXPECT_EQ(end_of(id), "completed None");
      return id;
    };
    const std::string first = run_in("", "A");
    const std::string second = run_in("", "B");
    run_in("album", "C");
    run_in("", "deep");
    // The second project gets "1 (2).jpg". The last one reaches "album/1.jpg" from the folder
    // above, and has to see that a project whose folder is "album" already has that name.
    EXPECT_EQ(files(choice), "1 (2).jpg: B\n1.jpg: A\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n");

    // The file is gone, but its project still has it on record. Its name is therefore not free,
    // and D gets the next number.
    fs::remove(file(choice, "1.jpg"));
    run_in("", "D");
    EXPECT_EQ(files(choice), "1 (2).jpg: B\n1 (3).jpg: D\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n");
    // Same address as the first project's, so this one may take that project's name, and puts the
    // file back there.
    EXPECT_EQ(items(run_in("", "same")), "'same' 'done' '1.jpg' 200000\n");
    // With "both", a file that is already there is never shared, so the twin gets a copy of its
    // own. With the other choices, two projects now have one file.
    const std::string twin = choice == "both" ? "1 (4).jpg" : "1.jpg";
    EXPECT_EQ(items(run_in("", "twin")), fmt::format("'twin' 'done' '{}' 200000\n", twin));

    const auto remove = [&](const std::string& id) { return repr(ask("DELETE /api/projects/" + id + "?files=true")); };
    // The first project's file is on record elsewhere by now, so deleting the project keeps it.
    // The second one's file belongs to it alone and goes.
    EXPECT_EQ(remove(first), "{'files_removed': 0, 'files_kept': 1, 'folder_removed': False}");
    EXPECT_EQ(remove(second), "{'files_removed': 1, 'files_kept': 0, 'folder_removed': False}");
    EXPECT_THAT(files(choice), HasSubstr("1.jpg: A\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n"));
  }
}

/// It lies there whole while its plug-in still looks at it, or dies of that.
TEST_F(Transfers, LeaveTheFileOfANeighbourThatHasNotSaidSoYet) {
  reply("/mine", {whole('A')});
  reply("/other", {whole('B')});
  plan("other", fmt::format("want('x', '{}', key='other')", site.address("/other")));
  start_core();
  for (const std::string look : {"time.sleep(1)", "os.kill(os.getpid(), signal.SIGKILL)"}) {
    SCOPED_TRACE(look);
    plan("mine", fmt::format("want('x', '{}', on_body='{}')", site.address("/mine"), look));
    const std::string mine = project_in(file(look, ""), "mine", "recognise");
    const std::string other = project_in(file(look, ""), "other", "recognise");
    start(mine);
    // The neighbour starts only when the file lies there, so it is sure to meet it.
    wait_until([&] { return exists(file(look, "x")); });
    start(other);
    EXPECT_EQ(end_of(other), "completed None");
    EXPECT_EQ(files(look), "x: A\nx (2): B\n");
    // The end differs, completed or crashed, and isn't compared. Waiting for it keeps this run
    // from reaching into the next round.
    end_of(mine);
  }
}

/// The site is still being asked whether the files have changed, so nobody else has them on record when the deletion
/// begins. One run ends before the deletion comes to its file.
TEST_F(Transfers, KeepWhatTheyHaveTakenOverFromAProjectThatIsBeingDeleted) {
  std::map<std::string, std::atomic<bool>> may_end;
  std::map<std::string, std::string> wants;
  for (const std::string name : {"quick", "slow"}) {
    const Reply old = plain("200 OK", "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n", body('A'));
    // The first answer comes at once, for the project that is to be deleted. Later ones wait for a
    // flag of their own. The reference to it stays valid, because a map doesn't move its elements
    // when it grows.
    reply("/" + name, {old, [old, &is_due = may_end[name]](Visit& visit) {
                         wait_until([&] { return is_due.load(); });
                         old(visit);
                       }});
    wants["both"] += wants[name] = fmt::format("want('{}', '{}')\n", name, site.address("/" + name));
  }
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"both", "quick", "slow"}) {
    plan(name, wants[name]);
    start(ids[name] = project_in(file("all", ""), name, "refresh"));
    if (name == std::string("both")) {
      EXPECT_EQ(end_of(ids[name]), "completed None");
    }
  }
  // Two requests by the first project and one by each of the others: now both are in the middle of
  // asking.
  wait_until([&] { return site.requests().size() == 4; });
  Client person = core->client();
  // Sent by a client of its own without waiting, as the answer comes only after the test has let
  // the first run end.
  person.send_request("DELETE /api/projects/" + ids["both"] + "?files=true");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // it waits a moment for those who look at the files
  may_end["quick"] = true;
  EXPECT_EQ(end_of(ids["quick"]), "completed None");
  EXPECT_EQ(person.receive().summary(), R"(200 {"files_removed":0,"files_kept":2,"folder_removed":false})");
  may_end["slow"] = true;
  EXPECT_EQ(end_of(ids["slow"]), "completed None");
  EXPECT_EQ(files("all"), "quick: A\nslow: A\n");
}

/// Both have planned the same name, which was free.
TEST_F(Transfers, GoWhenTheyAreThrownAwayThoughANeighbourWantsTheirName) {
  std::atomic<bool> is_thrown_away = false;
  reply("/slow", {[&](Visit& visit) {
          wait_until([&] { return is_thrown_away.load(); });
          visit.answer("200 OK", "", "slow");
        }});
  reply("/quick", {[&](Visit& visit) {
          // An empty story means that the slow file hasn't been asked for yet. This works only
          // because replies are called without the lock on them.
          wait_until([&] { return !asked_from(site, "/slow").empty(); });
          visit.answer("200 OK", "", "quick");
        }});
  for (const char* name : {"slow", "quick"}) {
    plan(name, fmt::format("want('x', '{0}', key='{1}')", site.address(std::string("/") + name), name));
  }
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"slow", "quick"}) {
    start(ids[name] = project_in(file("all", ""), name, "recognise"));
  }
  EXPECT_EQ(end_of(ids["quick"]), "completed None");
  // The neighbour only wants the name and has no file yet, so the file is removed and not kept for
  // it.
  EXPECT_EQ(repr(ask("POST /api/projects/" + ids["quick"] + "/items/discard", R"({"keys": ["quick"]})")),
            "{'discarded': 1, 'files_removed': 1, 'files_kept': 0}");
  is_thrown_away = true;
  EXPECT_EQ(end_of(ids["slow"]), "completed None");
  EXPECT_EQ(files("all"), "x: slow\n");
}

/// Another project was stopped halfway through a file of that name, and the person has saved one of their own since.
TEST_F(Transfers, AreNotTakenForWhatANeighbourHasOnlyBegun) {
  reply("/film", {stall});
  plan("film", fmt::format("want('film', '{}')", site.address("/film")));
  start_core();
  const std::string halfway = project_in(file("all", ""), "film", "recognise");
  const std::string id = project_in(file("all", ""), "film", "recognise");
  start(halfway);
  const auto is_begun = [](const auto& entry) { return entry.file_size() == CUT; };
  // The folder may not exist yet while the test waits. With an error code the iterator is simply
  // empty, where it would otherwise throw.
  std::error_code not_yet;
  wait_until([&] { return std::ranges::any_of(fs::directory_iterator(file("all", ""), not_yet), is_begun); });
  stop(halfway);
  EXPECT_EQ(end_of(halfway), "stopped None");
  home.write(file("all", "film"), "theirs");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  // The six bytes are the person's "theirs", so the file was recognised and not replaced.
  EXPECT_EQ(items(id), "'film' 'done' 'film' 6\n");
  ask("DELETE /api/projects/" + id + "?files=true");
  EXPECT_THAT(files("all"), HasSubstr("film: theirs\n"));
}

/// The small file's first answer breaks off.
TEST_F(Transfers, ComeOnceIfANeighbourFetchesThemBetweenTwoAttempts) {
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"first", "second"}) {
    plan(name, fmt::format("want('x', '{}')", site.address("/x")));
    ids[name] = project_in(file("all", ""), name, "recognise");
  }
  // Runs the whole second project within the reply. Its request gets the reply after this one,
  // which is first in the list as soon as this one has been taken out.
  reply("/x", {[&](Visit& visit) {
                 start(ids["second"]);
                 EXPECT_EQ(end_of(ids["second"]), "completed None");
                 visit.send("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nn");
                 visit.hang_up();
               },
               plain("200 OK", "", "new")});
  start(ids["first"]);
  wait_until([&] { return site.requests().size() > 1; });
  EXPECT_EQ(end_of(ids["first"]), "completed None");
  EXPECT_EQ(files("all"), "x: new\n");
}

// The file is thrown away when 150,000 bytes are here and the rest comes afterwards. It must
// neither appear at the end nor leave its beginning behind, and the next run must not ask for it
// again.
TEST_F(Transfers, StayAwayIfThePersonThrowsThemAwayWhileTheyCome) {
  std::atomic<bool> is_thrown_away = false;
  reply("/film", {[&](Visit& visit) {
          visit.send(head(TAG) + body('A').substr(0, CUT));
          wait_until([&] { return is_thrown_away.load(); });
          visit.send(body('A').substr(CUT));
        }});
  reply("/other", {whole('B')});
  plan("films", fmt::format("want('film', '{}')\nwant('other', '{}')", site.address("/film"), site.address("/other")));
  start_core();
  const std::string id = project("all", "films");
  start(id);
  // Waits for the other file to have landed, too, so that the discarding falls into a run with
  // only the film under way.
  wait_until(
      [&] { return exists(file("all", "film.part")) && ask("GET /api/projects/" + id)["run"]["landed"] == Json(1); });
  EXPECT_EQ(to_text(ask("POST /api/projects/" + id + "/items/discard", R"({"keys": ["film"]})")["discarded"]), "1");
  is_thrown_away = true;
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(items(id), "'film' 'discarded' None None\n'other' 'done' 'other' 200000\n");
  EXPECT_EQ(files("all"), "other: B\n");

  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "other: B\n");
  EXPECT_THAT(journal(id), HasSubstr("transfer.left_out {'count': 1}\n"));
}

/// A neighbour has the file, too, so it stays. The worker dies before it can forget what it has refreshed.
TEST_F(Transfers, StayAwayIfThePersonThrowsThemAwayInARunThatIsKilled) {
  std::atomic<bool> is_thrown_away = false;
  reply("/x", {plain("200 OK", "", "old"), [&](Visit& visit) {
                 wait_until([&] { return is_thrown_away.load(); });
                 visit.answer("200 OK", "", "newer");
               }});
  reply("/y", {stall});
  const std::string want = fmt::format("want('x', '{}')\n", site.address("/x"));
  plan("one", want);
  plan("other", want);
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"one", "other"}) {
    start(ids[name] = project_in(file("all", ""), name, "recognise"));
    EXPECT_EQ(end_of(ids[name]), "completed None");
  }
  ask("PATCH /api/projects/" + ids["other"], R"({"settings": {"on_existing": "refresh"}})");
  // The second file never arrives, which keeps the worker alive until the test kills it.
  plan("other", want + fmt::format("want('y', '{}')\nPath(__file__).with_name('pid').write_text(str(os.getpid()))",
                                   site.address("/y")));
  start(ids["other"]);
  // One request by the first project and none by the second, which recognises the file. The
  // refresh then asks for both files, which makes three.
  wait_until([&] { return site.requests().size() == 3; });
  EXPECT_EQ(repr(ask("POST /api/projects/" + ids["other"] + "/items/discard", R"({"keys": ["x"]})")),
            "{'discarded': 1, 'files_removed': 0, 'files_kept': 1}");
  is_thrown_away = true;
  wait_until([&] { return qv_sdk::read_file(file("all", "x")) == "newer"; });
  kill(std::stoi(qv_sdk::read_file(home.path() / "install/plugins/site/pid")), SIGKILL);
  EXPECT_EQ(end_of(ids["other"]), "crashed run.worker_crashed");

  plan("other", want);
  start(ids["other"]);
  EXPECT_EQ(end_of(ids["other"]), "completed None");
  // The three bytes are those of "old": the record is still that of the discarded file, though
  // "newer" lies in the folder.
  EXPECT_THAT(items(ids["other"]), HasSubstr("'x' 'discarded' None 3\n"));
  EXPECT_THAT(files("all"), HasSubstr("x: newer\n"));
}

/// The person throws the file away while the plug-in looks at it, and then the plug-in crashes.
TEST_F(Transfers, GoIfTheyWereThrownAwayBeforeTheCoreHeardOfThem) {
  reply("/x", {whole('A')});
  // iter() with a stop value calls exists() until it is true, so the list lasts until the test
  // writes the file "thrown". The kill comes right after it.
  plan("all", fmt::format("want('x', '{}', on_body='[time.sleep(0.01) for _ in iter(Path(\"{}\").exists, True)], "
                          "os.kill(os.getpid(), signal.SIGKILL)')",
                          site.address("/x"), (home.path() / "thrown").string()));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  wait_until([&] { return exists(file("all", "x")) && contains(items(id), "'active'"); });
  ask("POST /api/projects/" + id + "/items/discard", R"({"keys": ["x"]})");
  home.write("thrown", "");
  EXPECT_EQ(end_of(id), "crashed run.worker_crashed");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "");
  EXPECT_EQ(items(id), "'x' 'discarded' None None\n");
}

/// Earlier versions have let two projects have one file on record.
TEST_F(Transfers, NeverRefreshAFileThatAnotherProjectHasToo) {
  for (const char* name : {"mine", "other"}) {
    reply(std::string("/") + name, {plain("200 OK", "", name)});
    plan(name, fmt::format("want('{0}', '{1}')", name, site.address(std::string("/") + name)));
  }
  start_core();
  std::map<std::string, std::string> ids;
  for (const char* name : {"mine", "other"}) {
    start(ids[name] = project_in(file("all", ""), name, "refresh"));
    EXPECT_EQ(end_of(ids[name]), "completed None");
  }
  {
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / ids["other"]);
    // Points the second project's record at the first one's file, a state that two runs in a
    // shared folder don't lead to by themselves.
    db.execute("UPDATE item SET path = 'mine'");
  }
  reply("/other", {plain("200 OK", "Last-Modified: Fri, 04 Jan 2075 00:00:00 GMT\r\n", "newer")});
  // The site has a newer version for the second project. Writing it would change the first one's
  // file, so the refresh is refused, and the journal says that the collision wasn't resolved.
  start(ids["other"]);
  EXPECT_EQ(end_of(ids["other"]), "completed None");
  EXPECT_EQ(files("all"), "mine: mine\nother: other\n");
  EXPECT_THAT(journal(ids["other"]), HasSubstr("download.collision_unresolved {'path': 'mine'"));
}

/// Between the plug-in's word and the file's turn, others go on using the folder.
TEST_F(Transfers, GiveWayToWhatTurnsUpInTheFolderMeanwhile) {
  write_site(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  reply("/first", {[](Visit& visit) {
          visit.wait(std::chrono::milliseconds(500));
          visit.answer("200 OK", "", "x");
        }});
  for (const char* name : {"/begun", "/there", "/begun-small"}) {
    reply(name, {whole('A')});
  }
  reply("/small", {plain("200 OK", "", "new")});
  plan("all", fmt::format(R"(
for name in ("first", "begun", "there", "small"):
 want(name, "{0}/" + name)
Path(__file__).with_name("ready").touch()
)",
                          site.address("")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  // The plan creates this file after its last line, so all names have been handed over. Foreign
  // files written earlier would only test the choice of a name.
  wait_until([&] { return exists(home.path() / "install/plugins/site/ready"); });
  home.write(file("all", "begun.part"), "theirs");
  home.write(file("all", "small.part"), "theirs");
  home.write(file("all", "there"), "theirs");
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"),
            "begun (2): A\nbegun.part: theirs\nfirst: x\nsmall (2): new\nsmall.part: theirs\n"
            "there: theirs\nthere (2): A\n");
}

/// In a shared folder, somebody else may put it there after a name was found to be a good one.
TEST_F(Transfers, NeverFollowALinkThatTurnsUpOnTheirWay) {
  const fs::path outside = home.path() / "outside";
  fs::create_directories(outside);
  const auto divert = [&](const std::string& folder) {
    const fs::path ours = file("all", folder);
    fs::create_directories(ours);
    // Appends to the name itself and adds no separator, so "begun" becomes "begun moved" beside
    // it.
    fs::rename(ours, fs::path(ours) += " moved");
    fs::create_directory_symlink(outside, ours);
  };
  reply("/small", {[&](Visit& visit) {
          divert("new");
          visit.answer("200 OK", "", "evil");
        }});
  reply("/large", {[&](Visit& visit) {
          visit.send(head(TAG) + body('A').substr(0, CUT));
          wait_until([&] { return exists(file("all", "begun/large.part")); });
          divert("begun");
          visit.send(body('A').substr(CUT));
        }});
  plan("all", fmt::format("want('new/small', '{0}/small')\nwant('begun/large', '{0}/large')", site.address("")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_TRUE(fs::is_empty(outside));
  // The rest of the large file still went into the file that was opened first, which has moved
  // along with its folder. But it never got its final name, and both files count as failed.
  EXPECT_EQ(files("all"), "begun moved/large.part: A\n");
  EXPECT_EQ(items(id), "'begun/large' 'failed' None None\n'new/small' 'failed' None None\n");
}

// The worker may write no more than 100,000 bytes to one file, and a file stands where a folder is
// needed. Each of those costs one file only, and the small one arrives.
TEST_F(Transfers, FailOneByOneInTheSystemsWordsWhenTheDiskRefusesThem) {
  reply("/big", {whole('A')});
  reply("/small", {plain("200 OK", "", "x")});
  const std::string lines = fmt::format(
      "want('big', '{0}/big')\nwant('small', '{0}/small')\nwant('page/picture', '{0}/small')\n", site.address(""));
  plan("all", "import resource\nresource.setrlimit(resource.RLIMIT_FSIZE, (100000, 100000))\n" + lines);
  start_core();
  home.write(file("all", "page"), "old");
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "big.part: broken\npage: old\nsmall: x\n");
  EXPECT_EQ(fs::file_size(file("all", "big.part")), 100000);
  EXPECT_THAT(journal(id), testing::ContainsRegex("download.too_large_for_disk [^\n]*'path': 'big'"));
  // The message names the path that is in the way, the file "page", and not the picture that was
  // to go into it.
  EXPECT_THAT(journal(id), HasSubstr(fmt::format("'path': '{}'", file("all", "page").string())));

  reply("/big", {rest('A')});
  plan("all", lines);
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "big: A\npage: old\nsmall: x\n");
  // The 100,000 bytes that fitted are used again once the limit is gone: 100,000 - 65,536 =
  // 34,464.
  EXPECT_EQ(asked_from(site, "/big"), "0 34464");
}

// Four files are half there when the run is stopped. Then some places are marked by special
// permission bits, for the disk that the preloaded library plays. Only the files in those places
// may fail, and with the system's own words.
TEST_F(Transfers, LoseNoOtherFileToABadPlaceOnTheDisk) {
  std::string lines;
  for (const char* name : {"read", "album/begun", "taken", "new"}) {
    reply(fmt::format("/{}", name), {stall});
    lines += fmt::format("want('{}', '{}{}')\n", name, site.address("/"), name);
  }
  plan("all", lines);
  start_core({"LD_PRELOAD=" FAILING_DISK});
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = project("all", "all");
  start(id);
  for (const char* part : {"read.part", "album/begun.part", "taken.part", "new.part"}) {
    wait_until([&] { return exists(file("all", part)) && fs::file_size(file("all", part)) == CUT; });
  }
  stop(id);
  EXPECT_EQ(end_of(id), "stopped None");

  fs::permissions(file("all", "read.part"), fs::perms::set_gid, fs::perm_options::add);
  fs::permissions(file("all", "album"), fs::perms::set_uid, fs::perm_options::add);
  // With its beginning gone and a foreign file under its name, this one can be judged only by a
  // look at the file in its way, which is marked as well.
  fs::remove(file("all", "taken.part"));
  home.write(file("all", "taken"), "theirs");
  home.write(file("all", "other"), "theirs");
  for (const char* name : {"taken", "other"}) {
    fs::permissions(file("all", name), fs::perms::set_uid, fs::perm_options::add);
  }
  for (const char* name : {"/read", "/album/begun", "/new"}) {
    // If the beginning can't be read, the file may be asked for from 0 after all, and the second
    // reply is there for a further request.
    reply(name, {rest('A'), whole('A')});
  }
  reply("/other", {whole('A')});
  plan("all", lines + fmt::format("want('other', '{}')", site.address("/other")));
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "album/begun.part: broken\nnew: A\nother: theirs\nother (2): A\nread: A\ntaken: theirs\n");
  for (const char* name : {"album/begun", "taken"}) {
    EXPECT_THAT(journal(id), HasSubstr(fmt::format("'path': '{}', 'detail': 'Input/output error'", name)));
  }

  fs::permissions(file("all", "album"), fs::perms::set_uid, fs::perm_options::remove);
  const std::size_t asked = site.requests().size();
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_THAT(files("all"), HasSubstr("album/begun: A\n"));
  // The beginning in the album was kept through the failure, so once its mark is removed the file
  // is continued and not fetched anew.
  EXPECT_EQ(site.requests().at(asked).header("range"), "bytes=84464-");
}

TEST_F(Transfers, LeaveTheRoomOnTheDiskToThoseThatFit) {
  // A third of it, 1,000,000 bytes, comes in the first run, so 2,000,000 are still needed when the
  // next one starts.
  constexpr std::size_t FILM = 3'000'000;  // twice as much as there is room
  reply("/film", {[&](Visit& visit) {
          visit.send(
              fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n{}", TAG, FILM, std::string(FILM / 3, 'f')));
          visit.wait(std::chrono::minutes(1));
        }});
  reply("/huge", {plain("200 OK", "", std::string(5'000'000, 'h'))});
  reply("/small", {whole('A')});
  const std::string lines = fmt::format("want('film', '{0}/film', ['{0}/small'])\n", site.address(""));
  plan("all", lines + fmt::format("want('huge', '{0}/huge')", site.address("")));
  start_core({"LD_PRELOAD=" FAILING_DISK});
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = project("all", "all");
  start(id);
  const auto has_begun = [&] {
    return exists(file("all", "film.part")) && fs::file_size(file("all", "film.part")) == FILM / 3;
  };
  // The huge file is refused although the film hasn't got its full size yet, and it must not leave
  // a part that takes up room.
  wait_until([&] { return has_begun() && contains(items(id), "'huge' 'failed'"); });
  stop(id);
  EXPECT_EQ(end_of(id), "stopped None");
  EXPECT_THAT(journal(id), HasSubstr("download.too_large_for_disk"));
  EXPECT_FALSE(exists(file("all", "huge.part")));

  reply("/film", {[&](Visit& visit) {
          const std::size_t from = first_asked_of(visit);
          visit.answer("206 Partial Content",
                       fmt::format("{}Content-Range: bytes {}-{}/{}\r\n", TAG, from, FILM - 1, FILM),
                       std::string(FILM - from, 'f'));
        }});
  plan("all", lines + fmt::format("for n in range(5):\n want(str(n), '{}')", site.address("/small")));
  // First the folder is marked as a disk with little room and then no longer. The five small files
  // have to arrive in the first round already, and the film waits for the second.
  for (const bool is_small : {true, false}) {
    fs::permissions(file("all", ""), fs::perms::set_gid, is_small ? fs::perm_options::add : fs::perm_options::remove);
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    // "broken" is what files() says of any long file that isn't a version from body(). The film of
    // f's is such a one even when it is complete; its size is checked at the end.
    EXPECT_EQ(files("all"), fmt::format("0: A\n1: A\n2: A\n3: A\n4: A\nfilm{}: broken\n", is_small ? ".part" : ""));
    // While there is too little room, the beginning stays as long as it was. It is neither
    // continued nor given up for the small file named as a fallback.
    EXPECT_EQ(has_begun(), is_small);
  }
  EXPECT_THAT(journal(id), testing::ContainsRegex("download.no_room [^\n]*'needed': 2, 'free': [01]"));
  EXPECT_EQ(fs::file_size(file("all", "film")), FILM);
}

/// Whatever the plug-in makes of that.
TEST_F(Transfers, EndTheRunInOneLineWhenNoFileCanBeWrittenAndGoOnOnceTheyCan) {
  constexpr int COUNT = 700;  // more than may be on their way to the disk at once
  const fs::path away = home.path() / "away";
  struct Case {
    std::string name;
    std::string first;              ///< what the plug-in does at first
    // Called within the reply for the second file, after the first one is done. So the folder is
    // known to have worked before it fails.
    std::function<void()> trouble;  ///< before the second file comes
    std::string end;
    std::string folder;
    std::string detail{};
  };
  const std::vector<Case> cases = {
      {"gone", "", [&] { fs::rename(file("gone", ""), away); }, "transfer.folder_unwritable", "Quivane/gone",
       ", 'detail': 'No such file or directory'"},
      {"replaced", "",
       [&] {
         fs::rename(file("replaced", ""), away);
         home.write("Downloads/Quivane/replaced", "theirs");
       },
       "transfer.folder_unwritable", "Quivane/replaced", ", 'detail': 'Not a directory'"},
      {"dying", "", [&] { fs::permissions(file("dying", ""), fs::perms::set_uid, fs::perm_options::add); },
       "transfer.folder_unwritable", "Quivane/dying", ", 'detail': 'Input/output error'"},
      {"full", "(ctx.state_dir / 'transfers.changes').symlink_to('/dev/full')", [] {}, "transfer.no_room",
       "plugins/site"},
  };
  const std::string lines = fmt::format(R"(
try:
 for n in range({}):
  want(str(n), f"{}/{{n}}")
  while n == 0 and not ctx.query_items(state="done")["items"]:
   time.sleep(0.01)
 while not ctx.stopping:
  time.sleep(0.01)
finally:
 ctx.finish()
)",
                                        COUNT, site.address(""));
  start_core({"LD_PRELOAD=" FAILING_DISK});
  for (const auto& [name, first, trouble, end, folder, detail] : cases) {
    SCOPED_TRACE(name);
    for (int n = 0; n < COUNT; ++n) {
      reply(fmt::format("/{}", n), {plain("200 OK", "", "x")});
    }
    reply("/1", {[&](Visit& visit) {
                   trouble();
                   visit.answer("200 OK", "", "x");
                 },
                 plain("200 OK", "", "x")});
    plan("all", first + lines);
    const std::string id = project(name, "all");
    std::size_t asked = site.requests().size();
    start(id);
    EXPECT_EQ(end_of(id), "failed " + end);
    // The dots stand for the braces, which would mean something else in the pattern. As it has to
    // match the whole journal, there can be no second line.
    EXPECT_THAT(journal(id), testing::MatchesRegex(fmt::format("{} .'folder': '[^']*{}'{}.\n", end, folder, detail)));
    EXPECT_LT(site.requests().size() - asked, COUNT);

    if (exists(away)) {
      // Takes away the foreign file that has the folder's name; in the other case, nothing is
      // there to remove.
      fs::remove(home.path() / "Downloads/Quivane" / name);
      fs::rename(away, home.path() / "Downloads/Quivane" / name);
    }
    fs::permissions(file(name, ""), fs::perms::set_uid, fs::perm_options::remove);
    const auto landed = std::ranges::count_if(fs::directory_iterator(file(name, "")),
                                              [](const auto& entry) { return entry.path().extension() != ".part"; });
    // The waiting at the end becomes a single check, so this plan can end by itself. The loop for
    // the first file reads "while n" and isn't touched.
    plan("all", std::regex_replace(lines, std::regex("while not"), "if not"));
    asked = site.requests().size();
    start(id, R"({"resume": true})");
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(file(name, ""))), COUNT);
    // What landed before the trouble isn't fetched again, and everything else takes exactly one
    // request.
    EXPECT_EQ(site.requests().size() - asked, COUNT - landed);
  }
}

/// A plug-in that is slow to look at a file may be gone before it has decided.
TEST_F(Transfers, AreJudgedBeforeTheyCountHoweverOftenTheRunIsKilled) {
  reply("/x", {whole('A')});
  const std::string url = site.address("/x");
  plan("all", "want('x', '" + url + "', on_body='os.kill(os.getpid(), signal.SIGKILL)')");
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "crashed run.worker_crashed");
  const fs::path asked = home.path() / "asked";
  const std::string until_stop =
      fmt::format("[Path(\"{}\").touch() for _ in iter(ctx.raise_if_stopping, 1)]", asked.string());
  plan("all", "want('x', '" + url + "', on_body='" + until_stop + "')");
  start(id);
  wait_until([&] { return exists(asked); });
  stop(id);
  EXPECT_EQ(end_of(id), "stopped None");
  plan("all", "want('x', '" + url + "', on_body='Drop() if view.size == 200000 else None')");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "");
  EXPECT_EQ(items(id), "'x' 'filtered' None None\n");
}

/// When the core is behind, it doesn't know yet whose a new file is.
TEST_F(Transfers, NeverTakeAFileOfTheSameRunForSomebodyElses) {
  write_site(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  reply("/x", {plain("200 OK", "", "x")});
  // Longer than the two sleeps of 0.1 seconds in the plan, so the core is halted while this file
  // is still on its way. The flood of 20,000 items then keeps the worker's reports waiting until
  // the core goes on two seconds later.
  reply("/slow", {[](Visit& visit) {
          visit.wait(std::chrono::milliseconds(600));
          visit.answer("200 OK", "", "x");
        }});
  plan("all", fmt::format("want('earlier', '{}')", site.address("/x")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");

  // The last file comes forward when the first one lies there and can't be reported.
  plan("all", fmt::format(R"(
import threading
want("same", "{0}/slow", key="first")
time.sleep(0.1)
want("second", "{0}/slow")
want("third", "{0}/x")
want("same", "{0}/x", key="last")
time.sleep(0.1)
core = os.getppid()
os.kill(core, signal.SIGSTOP)
threading.Timer(2, lambda: os.kill(core, signal.SIGCONT)).start()
for n in range(20000):
 ctx.emit(Item(str(n), "u"))
)",
                          site.address("")));
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "earlier: x\nsame: x\nsame (2): x\nsecond: x\nthird: x\n");
}

/// The core has never heard of it, and the next run sees to another file first.
TEST_F(Transfers, KeepTheNameThatTheyGotInARunThatWasKilled) {
  reply("/first", {whole('A')});
  reply("/other", {whole('B')});
  // Left without its closing parenthesis, so that the first run can add a hook that kills it and
  // the second can end the call.
  const std::string first = "want('same', '" + site.address("/first") + "', key='first'";
  plan("all", first + ", on_body='os.kill(os.getpid(), signal.SIGKILL)')");
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "crashed run.worker_crashed");
  plan("all", "want('same', '" + site.address("/other") + "', key='other')\ntime.sleep(0.2)\n" + first + ")");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "same: A\nsame (3): B\n");
  EXPECT_EQ(items(id), "'first' 'done' 'same' 200000\n'other' 'done' 'same (3)' 200000\n");
}

/// The person has deleted a project without its files, and now has it again.
TEST_F(Transfers, KnowTheirFilesAgainWhereTitlesRepeat) {
  const std::map<char, const char*> titles = {{'A', "Sunset"}, {'B', "Sunset"}, {'C', "Sunset"}, {'D', "Dawn"},
                                              {'E', "Dawn"},   {'F', "Alone"},  {'G', "Gap"},    {'H', "Gap"}};
  for (const auto& [version, title] : titles) {
    reply("/" + std::string(1, version), {whole(version)});
  }
  start_core();
  struct Case {
    const char* choice;
    const char* form;         ///< of a title, a key and an address
    const char* asked_alone;  ///< the requests for that file, with those of the cases before
  };
  for (const auto& [choice, form, asked_alone] :
       {Case{"recognise", "want('{0}', '{2}', key='{1}')\n", "0"},
        Case{"refresh", "want('{0}', '{2}', key='{1}')\n", "0 0 0"},
        Case{"recognise", "want('x', '{2}', key='{1}', on_headers='Download(\"{0}\")')\n", "0 0 0 0 0"}}) {
    // The lengths 1, 5 and 9 of these texts give each case a folder of its own, as one choice
    // occurs twice.
    const std::string folder = std::to_string(std::string_view(asked_alone).size());
    SCOPED_TRACE(folder);
    std::string id;
    for (const std::string versions : {"ABDFGH", "HECFDBA"}) {
      std::string lines;
      for (const char version : versions) {
        lines +=
            fmt::format(fmt::runtime(form), titles.at(version), version, site.address("/" + std::string(1, version)));
      }
      plan("gallery", lines);
      // Deletes only the project and leaves its files. In the first round there is none yet, and
      // the answer isn't looked at.
      ask("DELETE /api/projects/" + id);
      start(id = project_in(file(folder, ""), "gallery", choice));
      EXPECT_EQ(end_of(id), "completed None");
      for (const auto& entry : fs::directory_iterator(file(folder, ""))) {
        if (qv_sdk::read_file(entry) == body('G')) {
          fs::remove(entry);  // which leaves a gap in the numbers
        }
      }
    }
    std::string shown;
    for (const JsonObject& item : objects_in(ask("GET /api/projects/" + id + "/items")["items"])) {
      shown += to_text(item["key"]) + qv_sdk::read_file(file(folder, to_text(item["path"]))).substr(0, 1) + " ";
    }
    // Each pair is a key and the first byte of its file, so equal letters mean that nobody got
    // another's file.
    EXPECT_EQ(shown, "HH EE CC FF DD BB AA ");
    // Five files remain from the first list after G is removed, and C and E are new.
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(file(folder, ""))), 7);
    // Recognising takes no request, while a refresh asks each time. In the third case the name is
    // known only from the headers, so the site has to be asked as well: one request, then two more
    // in each case.
    EXPECT_EQ(asked_from(site, "/F"), asked_alone);
  }
}

/// The person has kept the first and the third picture with that title, and the site has a new one.
TEST_F(Transfers, AreNotTakenForOldFilesWhoseTitleRepeats) {
  reply("/x", {plain("200 OK", "", "new")});
  plan("all", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  home.write(file("all", "x"), "first");
  home.write(file("all", "x (3)"), "third");
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("all"), "x: first\nx (2): new\nx (3): third\n");
}

/// The site has another picture with that title, which the plug-in doesn't come to name.
TEST_F(Transfers, AreNotTakenForOldFilesByTheirNamesAloneIfThePlugInBreaksOff) {
  reply("/x", {plain("200 OK", "", "new")});
  reply("/y", {plain("200 OK", "", "old")});
  const std::string want = fmt::format("want('x', '{}')\n", site.address("/x"));
  const std::string want_other = fmt::format("want('x', '{}', key='other')\n", site.address("/y"));
  start_core();
  for (const bool is_stopped : {false, true}) {
    const std::string name = is_stopped ? "stopped" : "failed";
    SCOPED_TRACE(name);
    home.write(file(name, "x"), "old");
    plan("all", want + (is_stopped ? "ctx.log('waits')\nwhile not ctx.stopping: time.sleep(0.001)" : "1/0"));
    const std::string id = project(name, "all");
    start(id);
    if (is_stopped) {
      wait_until([&] { return contains(journal(id), "waits"); });
      stop(id);
    }
    EXPECT_EQ(end_of(id), is_stopped ? "stopped None" : "failed plugin.crashed");
    // After a crash the file is fetched under a number, and after a stop it isn't fetched at all.
    // In neither case may it have been matched with the old one.
    EXPECT_EQ(files(name), is_stopped ? "x: old\n" : "x: old\nx (2): new\n");
    plan("all", want + want_other);
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    const std::string new_one = is_stopped ? "x (3)" : "x (2)";
    EXPECT_EQ(files(name), fmt::format("x: old\n{}: new\n", new_one));
    // Once both files are named, the old one goes to the key whose address really has "old", and
    // "x" gets the other one.
    EXPECT_EQ(items(id), fmt::format("'other' 'done' 'x' 3\n'x' 'done' '{}' 3\n", new_one));
  }
}

/// The plug-in hands over one more file whenever its site has one.
TEST_F(Transfers, AreKnownAgainEvenIfTheirPluginNeverEnds) {
  plan("all", "want('x', 'http://127.0.0.1:9/')\nwhile not ctx.query_items(state='done')['items']: time.sleep(0.1)");
  start_core();
  home.write(file("all", "x"), "old");
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
}

// The projects want two files of one title. A later project may use what the first has fetched
// from the same address, under whatever name it has now, but not a file that only shares the
// title.
TEST_F(Transfers, TakeWhatAnotherProjectHasOfTheSameSiteAndNothingElse) {
  std::map<std::string, std::string> ids;
  for (const auto& [does, target] : std::map<std::string, std::string>{
           {"first", "/A"}, {"same", "/A"}, {"signed", "/A?signed"}, {"other-site", "/C"}}) {
    reply(target, {whole(target[1])});
    plan(does,
         fmt::format("want('x', '{}', key='1')\nwant('x', '{}', key='2')", site.address("/B"), site.address(target)));
  }
  reply("/B", {whole('B')});
  // Replaces the reply set in the loop: these are 9 bytes, "A0000000A", while the file of that
  // title already in the folder has 200,000.
  reply("/C", {plain("200 OK", "", body('A').substr(0, 9))});
  start_core();
  const auto run = [&](const std::string& does, const std::string& choice = "recognise") {
    start(ids[does] = project_in(file("all", ""), does, choice));
    EXPECT_EQ(end_of(ids[does]), "completed None");
    return items(ids[does]);
  };
  run("first");
  ask("POST /api/projects/" + ids["first"] + "/items/rename", R"({"key": "2", "name": "renamed"})");
  ASSERT_EQ(status, 200);
  const std::size_t asked = site.requests().size();
  EXPECT_EQ(run("same"), "'1' 'done' 'x' 200000\n'2' 'done' 'renamed' 200000\n");
  // The very same addresses: both files are known from the first project's record, so the site
  // isn't asked at all.
  EXPECT_EQ(site.requests().size(), asked);
  EXPECT_EQ(run("signed"), "'1' 'done' 'x' 200000\n'2' 'done' 'renamed' 200000\n");
  EXPECT_EQ(run("other-site"), "'1' 'done' 'x' 200000\n'2' 'done' 'x (2)' 9\n");
  EXPECT_EQ(files("all"), "renamed: A\nx: B\nx (2): A0000000A\n");

  home.write(file("all", "x"), "edited");
  run("same", "refresh");
  // The edited file is the person's now, so the refresh leaves it alone and fetches B beside it
  // under the next free number.
  EXPECT_EQ(files("all"), "renamed: A\nx: edited\nx (2): A0000000A\nx (3): B\n");
}

// Each name has a list of answers for the first run and the three that follow, and the last answer
// repeats. The list tells whether date, tag or size gives enough reason to replace the file, and
// the person's edits win over any of them.
TEST_F(Transfers, AreRefreshedOnceTheirServerHasAnotherVersion) {
  const auto dated = [](int year, const char* bytes, const char* more = "") {
    return plain("200 OK", fmt::format("Last-Modified: Fri, 04 Jan {} 00:00:00 GMT\r\n{}", year, more), bytes);
  };
  const auto tagged = [](const char* tag, const char* bytes) {
    return plain("200 OK", fmt::format("ETag: {}\r\n", tag), bytes);
  };
  // Equal to the date of change, so the file may have changed again within that second. The same
  // date then doesn't prove the same version, and the refresh has to fetch it.
  constexpr const char* SAME_SECOND = "Date: Fri, 04 Jan 1991 00:00:00 GMT\r\n";
  // The person saves the file while the site is being asked. The answer "not modified" speaks of
  // the old bytes, and mustn't be noted for the new ones, or the next run would overwrite them.
  const Reply edited_meanwhile = [&](Visit& visit) {
    home.write(file("all", "edited-meanwhile"), "mine");
    visit.answer("304 Not Modified");
  };
  const std::map<std::string, std::vector<Reply>> replies = {
      {"dated", {dated(1992, "old"), dated(1991, "new")}},
      {"tagged", {tagged("W/1", "old"), tagged("W/2", "new")}},
      {"other-machine", {dated(1991, "old", "ETag: 1\r\n"), dated(1991, "new", "ETag: 2\r\n")}},
      {"same-second", {dated(1991, "old", SAME_SECOND), dated(1991, "new", SAME_SECOND)}},
      {"unchanged", {tagged("1", "old"), plain("304 Not Modified")}},
      {"two-machines", {dated(1991, "old"), dated(1992, "old"), dated(1991, "new")}},
      {"edited", {tagged("1", "old"), tagged("2", "newer")}},
      {"edited-meanwhile", {tagged("1", "old"), edited_meanwhile, tagged("2", "newer")}},
      {"cut-short", {whole('A'), whole('A'), rest('A'), whole('A')}},
      {"cut-without-ranges", {whole('A')}},
  };
  std::string lines;
  for (const auto& [name, answers] : replies) {
    reply("/" + name, answers);
    lines += fmt::format("want('{}', '{}')\n", name, site.address("/" + name));
  }
  plan("all", lines);
  start_core();
  const std::string id = project("all", "all", R"({"on_existing": "refresh"})");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  home.write(file("all", "edited"), "mine");
  // A file that has lost its end on the disk isn't an edit to be respected. It has to become whole
  // again, whether or not the site can send parts.
  fs::resize_file(file("all", "cut-short"), CUT);
  fs::resize_file(file("all", "cut-without-ranges"), CUT);
  const auto untouched = fs::last_write_time(file("all", "two-machines"));
  for (int i = 0; i < 3; ++i) {
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
  }
  EXPECT_EQ(files("all"),
            "cut-short: A\ncut-without-ranges: A\ndated: new\nedited: mine\nedited-meanwhile: mine\n"
            "other-machine: old\nsame-second: new\ntagged: new\ntwo-machines: old\nunchanged: old\n");
  // The second answer of "two-machines" has another date but the same bytes, so the file must not
  // even be written again.
  EXPECT_EQ(fs::last_write_time(file("all", "two-machines")), untouched);
  EXPECT_THAT(journal(id), HasSubstr("transfer.left_alone {'count': 1}"));
}

/// Both versions have one size, and are older than the file on the disk.
TEST_F(Transfers, AreRefreshedByTheVersionThatANeighbourHasFetched) {
  const auto dated = [](int year, const char* bytes) {
    return plain("200 OK", fmt::format("Last-Modified: Fri, 04 Jan {} 00:00:00 GMT\r\n", year), bytes);
  };
  const std::string want = fmt::format("want('x', '{}'", site.address("/x"));
  plan("mine", want + ")");
  start_core();
  reply("/x", {dated(1991, "one"), dated(1992, "two")});
  plan("first", want + ", on_body='os.kill(os.getpid(), signal.SIGKILL)')");
  const std::string first = project_in(file("all", ""), "first", "recognise");
  start(first);
  EXPECT_EQ(end_of(first), "crashed run.worker_crashed");
  // The neighbour was killed before the core heard of its file, so the version has to be found
  // without a record of it, and "two" has to replace "one".
  const std::string mine = project_in(file("all", ""), "mine", "refresh");
  start(mine);
  EXPECT_EQ(end_of(mine), "completed None");
  EXPECT_EQ(files("all"), "x: two\n") << "the core hadn't heard of the first one";

  plan("first", want + ")");
  start(first);
  EXPECT_EQ(end_of(first), "completed None");
  {
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / mine);
    // Clears what this project knows of the version, so that only the neighbour's record is left
    // to go by.
    db.execute("UPDATE item SET resume = NULL");  // as earlier versions of the program have left it
  }
  reply("/x", {dated(1993, "new")});
  start(mine);
  EXPECT_EQ(end_of(mine), "completed None");
  EXPECT_EQ(files("all"), "x: new\n");
}

/// A second project has the person's work on record, but hasn't fetched it.
TEST_F(Transfers, LeaveThePersonsWorkAloneInEachProjectThatHasIt) {
  reply("/x", {plain("200 OK", "", "old")});
  start_core();
  std::map<std::string, std::string> ids;
  const auto run = [&](const std::string& name) {
    start(ids[name]);
    EXPECT_EQ(end_of(ids[name]), "completed None");
  };
  for (const auto& [name, choice] : {std::pair("first", "refresh"), {"second", "recognise"}, {"third", "refresh"}}) {
    plan(name, fmt::format("want('x', '{}')", site.address("/x")));
    ids[name] = project_in(file("all", ""), name, choice);
  }
  run("first");
  home.write(file("all", "x"), "old, with notes");
  run("second");
  ask("PATCH /api/projects/" + ids["second"], R"({"settings": {"on_existing": "refresh"}})");
  run("first");
  run("second");
  EXPECT_EQ(files("all"), "x: old, with notes\n");

  // Only the first one knows which version was fetched.
  ask("DELETE /api/projects/" + ids["first"] + "?files=true");
  run("third");
  EXPECT_THAT(files("all"), HasSubstr("x: old, with notes\n"));
}

/// A second project wants the file, too. Its refresh is cut off, and then the person changes the file.
TEST_F(Transfers, LeaveThePersonsWorkAloneWhenTheyGoOnWithARefresh) {
  start_core();
  for (const std::string rule : {"", ", on_headers='Download()'"}) {
    const std::string folder = rule.empty() ? "plain" : "named by the site";
    SCOPED_TRACE(folder);
    // The first project gets A, and each later request breaks off in B, so the second project's
    // refresh leaves just a part.
    reply("/x", {whole('A'), cut("ETag: \"B\"\r\n")});
    std::string id;
    for (const char* name : {"first", "second"}) {
      plan(name, fmt::format("want('x', '{}'{})", site.address("/x"), rule));
      start(id = project_in(file(folder, ""), name, "refresh"));
      EXPECT_EQ(end_of(id), "completed None");
    }
    home.write(file(folder, "x"), "notes");
    reply("/x", {whole('B')});
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    EXPECT_EQ(files(folder), "x: notes\nx (2): B\n");
  }
}

/// One of two projects has refreshed the file that they share, and then leaves it to the other.
TEST_F(Transfers, AreRefreshedAgainAfterTheProjectHasGoneThatDidSoLast) {
  plan("site", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  for (const std::string way : {"DELETE {}", "DELETE {}?files=true", "POST {}/items/discard"}) {
    SCOPED_TRACE(way);
    // The three texts have 9, 20 and 21 characters, so each way gets its own folder.
    const std::string folder = std::to_string(way.size());
    reply("/x", {plain("200 OK", "ETag: 1\r\n", "one"), plain("200 OK", "ETag: 1\r\n", "one"),
                 plain("200 OK", "ETag: 2\r\n", "second"), plain("200 OK", "ETag: 3\r\n", "third one")});
    std::vector<std::string> ids;
    for (int i = 0; i < 2; ++i) {
      ids.push_back(project_in(file(folder, ""), "site", "refresh"));
      start(ids.back());
      EXPECT_EQ(end_of(ids.back()), "completed None");
    }
    start(ids[1]);
    EXPECT_EQ(end_of(ids[1]), "completed None");
    EXPECT_EQ(files(folder), "x: second\n");
    // The address is put into the chosen form, and only the discarding needs a body. If the
    // request failed, the rest of the round would prove nothing, hence the check of the status.
    ask(fmt::format(fmt::runtime(way), "/api/projects/" + ids[1]), way.starts_with("POST") ? R"({"keys": ["x"]})" : "");
    EXPECT_EQ(status, 200);
    start(ids[0]);
    EXPECT_EQ(end_of(ids[0]), "completed None");
    EXPECT_EQ(files(folder), "x: third one\n");
  }
}

/// The person changes a file whose refresh was cut off, and then takes that back.
TEST_F(Transfers, AreRefreshedAgainOnceTheirChangesAreTakenBack) {
  reply("/x", {whole('A'), cut("ETag: B\r\n")});
  plan("all", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  const std::string id = project("all", "all", R"({"on_existing": "refresh"})");
  const auto run = [&] {
    start(id);
    EXPECT_EQ(end_of(id), "completed None");
    return files("all");
  };
  run();
  EXPECT_EQ(run(), "x: A\nx.part: broken\n");
  reply("/x", {whole('B')});
  home.write(file("all", "x"), body('A') + "notes");
  // "broken" here means A with the notes, which is no version that body() makes. The part from the
  // refresh that was cut off is gone.
  EXPECT_EQ(run(), "x: broken\n");
  EXPECT_EQ(run(), "x: broken\n");
  home.write(file("all", "x"), body('A'));
  EXPECT_EQ(run(), "x: B\n");
}

/// Its bytes count: 86 Chinese characters are too many for a name.
TEST_F(Transfers, GetNamesThatFitTheDisk) {
  reply("/x", {plain("200 OK", "", "x")});
  plan("all", fmt::format("want('\u91ce' * 100 + '/' + 'x' * 252 + '.png', '{}')", site.address("/x")));
  start_core();
  const std::string id = project("all", "all");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  std::string album;
  for (int i = 0; i < 85; ++i) {
    album += "\xE9\x87\x8E";
  }
  EXPECT_EQ(files("all"), fmt::format("{}/{}.png: x\n", album, std::string(251, 'x')));
}

// The disk drops the dot at the end, so "notes." and "notes" become one name there. The record has
// to show the names as they really are on the disk, and the second file gets a number.
TEST_F(Transfers, GetTheirNamesAsTheDiskKeepsThem) {
  for (const char version : std::string("ABC")) {
    reply(std::string("/") + version, {whole(version)});
  }
  plan("all", fmt::format("want('notes.', '{0}A')\nwant('notes', '{0}B')\nwant('etc./x', '{0}C')", site.address("/")));
  start_core({"LD_PRELOAD=" ODD_DISKS});
  const std::string id = project_in(file("ignores-case", "all"), "all", "recognise");
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(files("ignores-case/all"), "etc/x: C\nnotes: A\nnotes (2): B\n");
  EXPECT_EQ(items(id),
            "'etc./x' 'done' 'etc/x' 200000\n'notes' 'done' 'notes (2)' 200000\n'notes.' 'done' 'notes' 200000\n");
}

// The plug-in names the files with one character, while the disk lists them as "u" and a combining
// mark. Comparing the names byte by byte would find none of them again.
TEST_F(Transfers, KnowTheirFilesOnADiskThatDecomposesNames) {
  reply("/A", {whole('A')});
  reply("/B", {whole('B')});
  plan("all", fmt::format("want('\u00fc', '{0}A', key='A')\nwant('\u00fc', '{0}B', key='B')", site.address("/")));
  start_core({"LD_PRELOAD=" ODD_DISKS});
  for (int round = 0; round < 2; ++round) {
    const std::string id = project_in(file("decomposes", "all"), "all", "recognise");
    for (int run = 0; run < 2; ++run) {
      start(id);
      EXPECT_EQ(end_of(id), "completed None");
    }
    // The first project has fetched both files itself, so its second run has nothing to tell. The
    // second project, made after the first was deleted without its files, recognises both, and
    // says so only once.
    EXPECT_EQ(journal(id), round == 0 ? "" : "transfer.recognised {'count': 2}\n");
    EXPECT_EQ(files("decomposes/all"), "u\u0308: A\nu\u0308 (2): B\n");
    ask("DELETE /api/projects/" + id);
  }
}

// Neither the files nor the folders "Cats" and "cats" differ for this disk. Both projects
// therefore share one folder, and three spellings of one name need three different files.
TEST_F(Transfers, KeepFilesApartWhoseNamesAreTheSameToTheDisk) {
  for (const char version : std::string("ABC")) {
    reply(std::string("/") + version, {whole(version)});
  }
  plan("Cats", fmt::format("want('Logo.png', '{0}A')\nwant('logo.png', '{0}B')", site.address("/")));
  plan("cats", fmt::format("want('LOGO.PNG', '{}C')", site.address("/")));
  start_core({"LD_PRELOAD=" ODD_DISKS});
  std::vector<std::string> ids;
  for (const char* name : {"Cats", "cats"}) {
    ids.push_back(project_in(file("ignores-case", name), name, "recognise"));
    start(ids.back());
    EXPECT_EQ(end_of(ids.back()), "completed None");
  }
  EXPECT_EQ(items(ids[0]), "'Logo.png' 'done' 'Logo.png' 200000\n'logo.png' 'done' 'logo (2).png' 200000\n");
  // The disk lists the names in small letters, while the record keeps "Logo.png" as it was wanted.
  EXPECT_EQ(files("ignores-case/cats"), "logo (2).png: B\nlogo (3).png: C\nlogo.png: A\n");
  ask("DELETE /api/projects/" + ids[0] + "?files=true");
  // Deleting the first project removes its two files, found in spite of the other spelling, and
  // leaves the third to the second project.
  EXPECT_EQ(files("ignores-case/cats"), "logo (3).png: C\n");
}

}  // namespace
