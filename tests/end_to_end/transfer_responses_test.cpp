// What comes of each response of a site: whole files, partial ones, redirects and errors, and who gets a login.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "tests/certificate.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

// One run works through a table of wants. The site plays a case's handlers in order and repeats
// the last one, so a single cut_off() can answer five requests. When the run has ended, the rows
// of items, the listed files, the journal and the offsets in the site's requests are compared with
// the table. A failed item doesn't fail the run, hence "completed None" below.
TEST_F(Transfers, ResumeRedirectsAndErrors) {
  // The name serves as the path on the site, the key and the name of the file. The offsets follow
  // from the sizes: a file has 200000 bytes, cut_off stops after 150000, and a resumed request
  // goes back 65536 bytes to have an overlap to compare, so it starts at 150000 - 65536 = 84464.
  // An attempt that got 70000 bytes resumes at 4464, and one that got just the overlap starts
  // again at 0.
  struct Case {
    std::string name;
    std::vector<Handler> handlers;
    std::string expected;   ///< the version that the file holds, or the key of its failure
    std::string offsets{};  ///< as `requested_offsets` returns them, if they matter
    std::string url{};      ///< another than the site's
  };
  // The target goes into the header as it is, so a case can give a relative one: "good", sent for
  // /elsewhere, leads to /good.
  const auto moved = [](const std::string& to) { return response("302 Found", "Location: " + to + "\r\n"); };
  const std::string dated = "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n";
  // The tag lacks its quotes, while the date of the response is twelve hours later than that of
  // the last change. "cut-dated" resumes from this with a rest that repeats just the Last-Modified
  // line.
  const Handler cut_dated = cut_off(dated + "ETag: old\r\nDate: Fri, 04 Jan 1991 12:00:00 GMT\r\n");
  // The byte 0xFF can't occur in UTF-8, so the header must be refused as a range without an error
  // in decoding it that would end the run.
  const Handler no_text = response("206 Partial Content", "Content-Range: b\xFFytes\r\n", "x");
  // It claims to start at byte 0 although the request asked for 84464. Appending it would spoil
  // the file, so the next request must ask for the whole.
  const Handler another_part =
      response("206 Partial Content", fmt::format("{}Content-Range: bytes 0-199999/200000\r\n", TAG), body('A'));
  // Announces exactly the rest that was asked for, 200000 - 84464 = 115536 bytes, and then doesn't
  // stop there. The download has to notice the surplus itself, since the connection doesn't end.
  const Handler endless = [](Visit& visit) {
    const std::size_t from = range_begin(visit);
    visit.send(fmt::format("HTTP/1.1 206 Partial Content\r\n{}Content-Range: bytes {}-{}/{}\r\n\r\n", TAG, from,
                           SIZE - 1, SIZE));
    // The loop has no condition to end it; the same rest is sent again and again for as long as
    // send lets it.
    for (const std::string rest = body('A').substr(from);;) {
      visit.send(rest);
    }
  };
  const auto page = [](const std::string& text) {
    return response("200 OK", "Content-Type: text/html; charset=utf-8\r\n", text);
  };
  // The first piece has nothing but a byte order mark and a line break, so whether this is a web
  // page can't be told until the second piece comes.
  const Handler blank_at_first = [](Visit& visit) {
    // The length counts both pieces: 3 bytes of mark, 2 of line break and 4 of "<ol>" make 9.
    visit.send("HTTP/1.1 200 OK\r\nContent-Type: TEXT/HTML\r\nContent-Length: 9\r\n\r\n\xEF\xBB\xBF\r\n");
    visit.wait(std::chrono::milliseconds(50));
    visit.send("<ol>");
  };
  const Handler broken = response("500 Internal Server Error");
  const std::string with_login = "http://anna:secret@" + site.address("/entrance").substr(7);
  // The redirect names an address without the login. The file arrives only if the login from the
  // first address is sent to /inside as well, which is on the same site.
  respond("/entrance", {moved(site.address("/inside"))});
  respond("/inside", {[](Visit& visit) {
            const bool is_anna = visit.request().header("authorization") == "Basic YW5uYTpzZWNyZXQ=";
            is_anna ? whole_file('A')(visit) : visit.respond("401 Unauthorized");
          }});
  const std::string certificate = write_certificate(home.path() / "untrusted.pem");
  // This run's core isn't told about the certificate, so the connection has to fail before a
  // response counts. LoginsAcrossRedirects shows the opposite by setting SSL_CERT_FILE.
  const LoopbackSite untrusted(response("200 OK"), "127.0.0.1", certificate);
  // The temporary site is gone when the lambda returns, which leaves an address where nobody
  // listens.
  const std::string nobody = [] { return LoopbackSite([](Visit&) {}).address("/x"); }();
  // The order of handlers tells what must happen next. With {cut_off(), X, whole_file('A')} and
  // offsets "0 84464 0", X was refused as a continuation and the whole file asked for; with "0
  // 84464 84464", X was a passing failure and the part was kept. Letters tell the versions apart:
  // a file of mixed A and B would match neither.
  const std::vector<Case> cases = {
      {"good", {whole_file('A')}, "A"},
      {"empty", {response("200 OK")}, ""},
      {"cut", {cut_off(), rest_of_file('A')}, "A", "0 84464"},
      {"cut-weak", {cut_off("ETag: W/\"A\"\r\n"), whole_file('A')}, "A", "0 0"},
      {"cut-dated", {cut_dated, partial_file('A', dated)}, "A", "0 84464"},
      {"cut-early", {cut_off(TAG, OVERLAP), whole_file('A')}, "A", "0 0"},
      {"cut-for-ever", {cut_off()}, "download.body_truncated", "0 84464 84464 84464 84464"},
      {"stall", {stall, rest_of_file('A')}, "A", "0 84464"},
      {"busy-then-rest", {cut_off(), response("503 Service Unavailable"), rest_of_file('A')}, "A", "0 84464 84464"},
      {"less-than-the-rest",
       {cut_off(), partial_file('A', TAG, "*", CUT + 100), rest_of_file('A')},
       "A",
       "0 84464 84564"},

      // Only five attempts in a row may bring little.
      {"slow-but-sure",
       {cut_off(TAG, 70'000), broken, broken, broken, partial_file('A', TAG, "*", 140'000), broken, broken, broken,
        rest_of_file('A')},
       "A",
       "0 4464 4464 4464 4464 74464 74464 74464 74464"},

      // What doesn't continue the file is followed by all of it.
      {"another-part", {cut_off(), another_part, whole_file('A')}, "A", "0 84464 0"},
      {"no-part-named", {cut_off(), response("206 Partial Content", "", "x"), whole_file('A')}, "A", "0 84464 0"},
      {"no-part-in-text", {cut_off(), no_text, whole_file('A')}, "A", "0 84464 0"},
      {"less-than-we-have", {cut_off(), partial_file('A', TAG, "*", CUT - 100), whole_file('A')}, "A", "0 84464 0"},
      {"endless-rest", {cut_off(), endless, whole_file('A')}, "A", "0 84464 0"},
      {"changed", {cut_off(), whole_file('B')}, "B", "0 84464"},
      {"part-of-another", {cut_off(), rest_of_file('B'), whole_file('B')}, "B", "0 84464 0"},
      {"other-bytes-unsaid", {cut_dated, partial_file('B', ""), whole_file('B')}, "B", "0 84464 0"},
      {"other-size", {cut_dated, partial_file('A', dated, "300000"), whole_file('B')}, "B", "0 84464 0"},
      {"other-tag", {cut_dated, partial_file('A', dated + "ETag: new\r\n"), whole_file('B')}, "B", "0 84464 0"},
      {"rest-304", {cut_dated, response("304 Not Modified"), whole_file('A')}, "A", "0 84464 0"},
      {"rest-400", {cut_off(), response("400 Bad Request"), whole_file('A')}, "A", "0 84464 0"},
      {"rest-403", {cut_off(), response("403 Forbidden"), whole_file('A')}, "A", "0 84464 0"},
      {"rest-404", {cut_off(), response("404 Not Found"), whole_file('B')}, "B", "0 84464 0"},
      {"rest-416", {cut_off(), response("416 Range Not Satisfiable"), whole_file('B')}, "B", "0 84464 0"},
      {"rest-gone", {cut_off(), response("404 Not Found")}, "download.http_status", "0 84464 0"},

      // Where a login has ended, or a hotel's network wants a click, a web page comes in place of the file.
      {"film.mkv", {cut_off(), page("<html>")}, "download.web_page", "0 84464"},
      {"new.png", {page("<html>")}, "download.web_page", "0"},
      {"blank.PDF", {blank_at_first}, "download.web_page", "0"},
      {"empty.zip", {page("")}, "download.web_page", "0"},
      {"plan.docx", {page("<html>")}, "download.web_page", "0"},
      {"half-a-book", {cut_off(), page("<html>")}, "download.web_page", "0 84464"},
      {"page", {page("<html>")}, "<html>"},
      {"half-a-page.html", {cut_off(), page("<html>")}, "<html>", "0 84464"},
      {"table.xls", {page("<table>")}, "<table>"},
      {"drawing.svg", {page("<svg>")}, "<svg>"},
      {"called-a-page.jpg", {page("\xFF\xD8")}, "\xFF\xD8"},

      {"by-proxy", {response("203 Non-Authoritative Information", TAG, body('A'))}, "A"},
      {"unasked-part", {rest_of_file('A')}, "download.unexpected_status"},
      {"busy", {response("503 Service Unavailable"), whole_file('A')}, "A", "0 0"},
      {"gone", {response("404 Not Found")}, "download.http_status", "0"},
      {"elsewhere", {moved("good")}, "A"},
      {"login-in-address", {}, "A", "", with_login},
      {"loop", {moved("loop")}, "download.too_many_redirects"},
      {"nowhere", {response("302 Found")}, "download.redirect_without_location"},
      {"to-a-file", {moved("file:///etc/passwd")}, "download.bad_url", "0"},
      {"to-a-file-of-a-host", {moved("file://localhost/etc/passwd")}, "download.bad_url", "0"},
      {"down", {}, "download.connection", "", nobody},
      {"untrusted", {}, "download.connection", "", untrusted.address("/x")},
      {"no-address", {}, "download.bad_url", "", "http://"},
      {"out/x", {}, "download.path_refused", "", site.address("/good")},
  };
  std::string lines;
  for (const Case& one : cases) {
    respond("/" + one.name, one.handlers);
    // Cases with an address of their own ignore the handlers just set, which is why theirs are
    // empty.
    lines += fmt::format("want('{}', '{}')\n", one.name, one.url.empty() ? site.address("/" + one.name) : one.url);
  }
  // This address never delivers more than the first 150000 bytes. The mirror has other bytes, so
  // the result must be B throughout, with nothing kept from the first address.
  respond("/half", {cut_off()});
  respond("/mirror", {whole_file('B')});
  // The name "../x" would leave the folder of the project. It must raise within the plug-in, which
  // can catch the error and go on; the logged word proves that it did.
  write_script("all",
               lines + fmt::format("want('mirrored', '{}', ['{}'])", site.address("/half"), site.address("/mirror")) +
                   R"(
try:
 want("../x", "u")
except RecordError as error:
 ctx.log("refused")
)");
  start_core();
  fs::create_directories(file("all", ""));
  // The link lies inside the project's folder but leads out of it, so "out/x" has to be refused
  // for where it ends up and not for how it is spelt. The folder is made by hand because the link
  // must be there before the run.
  fs::create_directory_symlink(home.path(), file("all", "out"));
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");

  const std::string found = files("all");
  const std::string log = journal(id);
  const std::string rows = items(id);
  EXPECT_THAT(log, HasSubstr("refused {}"));
  EXPECT_THAT(found, HasSubstr("mirrored: B\n"));
  for (const char* kept : {"rest-gone.part: broken\n", "film.mkv.part: broken\n", "half-a-book.part: broken\n"}) {
    EXPECT_THAT(found, HasSubstr(kept)) << "it may be there again tomorrow";
  }
  for (const Case& one : cases) {
    // The prefix tells a key of a failure from the content of a file, so no expected content may
    // begin with it.
    const bool has_failed = one.expected.starts_with("download.");
    EXPECT_THAT(rows, HasSubstr(fmt::format("'{}' '{}' ", one.name, has_failed ? "failed" : "done")));
    if (has_failed) {
      // [^\n]* keeps the match within one line of the journal. Otherwise the error of one item and
      // the key of another could pass together.
      EXPECT_THAT(log, testing::ContainsRegex(fmt::format("{} [^\n]*'key': '{}'", one.expected, one.name)));
    } else {
      // The line break in front ties the name to the start of a line, and the one added to the
      // listing lets its first line match, too.
      EXPECT_THAT('\n' + found, HasSubstr(fmt::format("\n{}: {}\n", one.name, one.expected)));
    }
    if (!one.offsets.empty()) {
      // Without the check of offsets, a download that quietly started over would look the same as
      // one that resumed.
      EXPECT_EQ(requested_offsets(site, "/" + one.name), one.offsets) << one.name;
    }
  }
  EXPECT_EQ(core->stop().code, 0);
}

// The chain goes from one site to another and back: /from, /over, /within, /back. Cookie and
// Authorization must go once the scheme, host or port changes, and must not return with the way
// back to the first site. The plug-in's other header, X-Mine, stays throughout.
TEST_F(Transfers, LoginsAcrossRedirects) {
  const std::string certificate = write_certificate(home.path() / "trusted.pem");
  // The further sites answer through the fixture's handle, so what respond sets for a path holds
  // on them as well.
  const auto handler = [this](Visit& visit) { handle(visit); };
  const LoopbackSite another_port(handler);
  const LoopbackSite another_host(handler, "127.0.0.2");
  const LoopbackSite safe(handler, "127.0.0.1", certificate);
  struct Case {
    // References, because the sites' lists of requests are read after the run.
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
    respond(fmt::format("/from{}", i),
            {response("302 Found", "Location: " + cases[i].to.address(fmt::format("/over{}", i)) + "\r\n")});
    // A relative address stays on the site that the chain has reached, so this step shows that the
    // logins don't change within one site.
    respond(fmt::format("/over{}", i), {response("302 Found", fmt::format("Location: /within{}\r\n", i))});
    respond(fmt::format("/within{}", i),
            {response("302 Found", "Location: " + cases[i].from.address(fmt::format("/back{}", i)) + "\r\n")});
    respond(fmt::format("/back{}", i), {cut_off(), rest_of_file('A')});  // so that each address is asked a second time
    lines += fmt::format("want('{}', '{}', transport=login)\n", i, cases[i].from.address(fmt::format("/from{}", i)));
  }
  write_script("all",
               "login = HttpTransport('http://page', 'id=1', {'Authorization': 'Basic x', 'X-Mine': 'y'})\n" + lines);
  // Makes the core accept the certificate of the third site, or the two cases that start there
  // would fail to connect.
  start_core({"SSL_CERT_FILE=" + certificate});
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "0: A\n1: A\n2: A\n3: A\n4: A\n");
  // Gives one line for each request to the target. A header that wasn't sent leaves its place
  // empty, so a request without logins reads "  y", with two spaces.
  const auto sent = [](const LoopbackSite& at, const std::string& target) {
    std::string headers;
    for (const LoopbackSite::Request& request : at.requests()) {
      if (request.target == target) {
        headers += fmt::format("{} {} {}\n", request.header("cookie"), request.header("authorization"),
                               request.header("x-mine"));
      }
    }
    return headers;
  };
  for (std::size_t i = 0; i < cases.size(); ++i) {
    const auto& [from, to, may_have_them] = cases[i];
    // Two lines, since the cut at /back makes the download follow the whole chain a second time.
    // The logins must be sent again to the first site, and withheld again from where they were
    // dropped.
    const std::string all = "id=1 Basic x y\nid=1 Basic x y\n";
    const std::string logins = may_have_them ? all : "  y\n  y\n";
    EXPECT_EQ(sent(from, fmt::format("/from{}", i)), all) << i;
    EXPECT_EQ(sent(to, fmt::format("/over{}", i)), logins) << i;
    EXPECT_EQ(sent(to, fmt::format("/within{}", i)), logins) << i;
    EXPECT_EQ(sent(from, fmt::format("/back{}", i)), logins) << i;
  }
}

// A login within an address may reach neither the journal, the API's error nor the log of the
// core, whether it comes from a failed download, printed text or an exception. The stored key is
// the exception, and must keep it.
TEST_F(Transfers, LoginsInAddressesAreHidden) {
  const std::string host = site.address("").substr(7);
  const std::string url = "http://anna:secret@" + host;
  const std::string address_without_login = "http://" + host;
  // Nothing has been set for this path, so the site answers 404. The address is the key as well,
  // to cover both places in the journal entry.
  write_script("gone", fmt::format("want('a', '{0}', key='{0}')", url));
  write_script("crash", fmt::format("print('{0}')\nraise ValueError('{0}')", url));
  start_core();
  const std::string gone = create_project("gone", "gone");
  start(gone);
  EXPECT_EQ(wait_for_end(gone), "completed None");
  EXPECT_EQ(journal(gone),
            fmt::format("download.http_status {{'key': '{0}', 'name': '{1}', 'url': '{0}', 'status': 404}}\n",
                        address_without_login, host));
  EXPECT_THAT(items(gone), HasSubstr(url));  // or the next run would take it for another file

  const std::string crash = create_project("crash", "crash");
  start(crash);
  EXPECT_EQ(wait_for_end(crash), "failed plugin.crashed");
  const std::string params = fmt::format("{{'error': 'ValueError', 'detail': '{}'}}", address_without_login);
  const std::string line = "plugin.crashed " + params + "\n";
  EXPECT_EQ(journal(crash), line);
  // The second crash must add an equal line to the journal, with the login removed there, too.
  start(crash);
  EXPECT_EQ(wait_for_end(crash), "failed plugin.crashed");
  EXPECT_EQ(journal(crash), line + line);
  EXPECT_EQ(repr(ask("GET /api/projects/" + crash)["run"]["error_params"]), params);
  EXPECT_THAT(core->log(), testing::AllOf(HasSubstr("ValueError: " + address_without_login), Not(HasSubstr("secret"))));
}

}  // namespace
