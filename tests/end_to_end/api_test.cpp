/*
 * Runs a real core for each test and talks to its HTTP interface as a browser or a script would.
 * The tests cover access by token, cookie and origin, the files of the web interface, the folder
 * browser and the event stream. Most of them list requests with the expected answers in a table
 * and send them in order to the same core. After each test the fixture stops the core and looks
 * through its log.
 */
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "qv_core/storage/core_db.hpp"
#include "tests/end_to_end/running_core.hpp"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

// Each test gets a fresh home folder and a core of its own, so what one test writes can't reach
// another.
class Api : public testing::Test {
 protected:
  /// Nothing that a client does is the core's own error, and the sanitizers have their say at its end.
  void TearDown() override {
    // The exit code exists only once the core has stopped, and by then the log also holds what it
    // wrote while stopping.
    const ProcessResult result = core.stop();
    EXPECT_EQ(result.code, 0) << result.err;
    EXPECT_THAT(core.log(), Not(testing::ContainsRegex("(WARNING|ERROR) qv_core")));
  }

  // The order of these members counts: the core's arguments use the folder, and the page must
  // exist before the core starts. Destruction runs in reverse, so the folder outlives the core.
  const TemporaryFolder home;
  const std::string home_path = home.path();
  const fs::path page = home.write("spa/index.html", "the page");
  // PATH holds nothing but a folder that is empty at first, so programs installed on the machine
  // can't change what the core finds.
  RunningCore core{
      home.path(),
      {"--spa-dir", "spa", "--health-tag", "12345", "--log-level", "debug"},
      {"PATH=" + home_path + "/tools", "QV_BROWSER_SOCKET= ", "QV_BROWSER_HOST=host", "QV_TEST_CLOCK_SCALE=0.01"}};
  Client client = core.client();
  Client client_without_token{core.port};
};

TEST_F(Api, TokenAndOriginChecks) {
  // The cookie stands between two others, so the core has to pick it out by its name.
  const std::string bearer = "Authorization: Bearer " + core.token + "\r\n";
  const std::string cookie = "Cookie: a=b; qv_access_token=" + core.token + "; c=d\r\n";
  const auto origin = [&](const std::string& value) { return bearer + "Origin: " + value + "\r\n"; };
  const std::string port = std::to_string(core.port);
  // Without a token, only the exact health route and paths outside "/api" are open. "/%61pi" is
  // "/api" once decoded, so it needs the token too. A bearer token outranks the cookie, even a
  // wrong one, whereas "Basic" or an empty "Bearer" leaves the decision to the cookie. Browsers
  // share cookies between all ports of a host, so the cookie doesn't count for a page on port 80.
  // Other foreign origins get 403 even with the right token.
  const std::tuple<std::string, std::string, int> cases[] = {
      {"GET /api/health", "", 200},
      {"GET /", "", 200},
      {"GET /?token=wrong", "", 200},
      {"GET /api/about", "", 401},
      {"GET /api/health/", "", 401},
      {"GET /apix", "", 401},
      {"GET /%61pi/about", "", 401},
      {"GET /%61pi/about", bearer, 200},
      {"GET /api/health/%2e%2E/about", "", 400},
      {"GET /api/health%00", "", 400},
      {"GET /api/about?token=", bearer, 200},
      {"GET /api/about?token=" + core.token.substr(1), "", 401},
      {"GET /api/about", "authorization: BEARER   " + core.token + "\r\n", 200},
      {"GET /api/about", "Authorization: Bearer " + core.token + "x\r\n", 401},
      {"GET /api/about", cookie, 200},
      {"GET /api/about", cookie + "Authorization: Basic eDp5\r\n", 200},
      {"GET /api/about", cookie + "Authorization: Bearer wrong\r\n", 401},
      {"GET /api/about", cookie + "Authorization: Bearer\r\n", 200},
      {"GET /api/about", "Authorization: Bearer\r\n", 401},
      {"GET /api/about", origin("http://127.0.0.1:" + port), 200},
      {"POST /api/projects", cookie + "Origin: http://127.0.0.1\r\n", 401},  // a page on port 80
      {"GET /api/health", origin("null"), 403},
      {"GET /?token=" + core.token, origin("http://example.com:" + port), 403},
  };
  for (const auto& [request, headers, status] : cases) {
    EXPECT_EQ(client_without_token.ask(request, headers).status, status) << request << '\n' << headers;
  }
  EXPECT_EQ(client_without_token.ask("POST /api/browse/create", "", "{}").body,
            R"({"error":"missing_or_invalid_token","hint":"the access token is in the 'access-token' file in the )"
            R"(install directory"})");
  EXPECT_EQ(client_without_token.ask("OPTIONS /api/about", origin("null")).body, R"({"error":"origin_not_allowed"})");
}

TEST_F(Api, SecretHostNameOverIpv4AndIpv6) {
  // Each line of this file ends in the name of an interface, so the pattern finds out whether the
  // loopback has an IPv6 address.
  if (run_program({"/bin/grep", "--quiet", " lo$", "/proc/net/if_inet6"}).code != 0) {
    GTEST_SKIP() << "this machine has no IPv6";
  }
  const std::string name = fmt::format("http://quivane-1.localhost:{}/", core.port);
  const TemporaryFolder other;
  const RunningCore second(other.path(), {"--host", "127.0.0.2", "--port", std::to_string(core.port)});
  EXPECT_THAT(second.log(),
              HasSubstr(fmt::format("WARNING qv_core.api.server [-] cannot bind to port {} of ::1", core.port)));
  for (const char* version : {"-4", "-6"}) {
    // With -i and -L the output has the headers of the redirect as well as the page behind it.
    // curl keeps no cookies here, which does no harm, since "/" needs no token.
    const ProcessResult entered = run_program({"/usr/bin/curl", version, "-sSiL", name + "?token=" + core.token});
    EXPECT_THAT(entered.out, HasSubstr("Location: " + name + "\r\n")) << entered.err;
    EXPECT_THAT(entered.out, HasSubstr("Referrer-Policy: same-origin\r\n"));
    EXPECT_THAT(entered.out, HasSubstr("the page"));
  }
}

TEST_F(Api, TokenInAddressBecomesCookie) {
  // "t%6fken" decodes to "token", so both tokens must vanish from the new address, the outdated
  // one too. The other parameters keep their order, their escapes and the repeated x.
  const HttpResponse redirect =
      client_without_token.ask("POST /api/a%20b?x=1&token=old&y=%26&t%6fken=" + core.token + "&x=0");
  // The summary is the status, a space and the body, which is empty here.
  EXPECT_EQ(redirect.summary(), "303 ");
  EXPECT_EQ(redirect.header("location"), fmt::format("http://127.0.0.1:{}/api/a%20b?x=1&y=%26&x=0", core.port));
  EXPECT_EQ(redirect.header("set-cookie"), "qv_access_token=" + core.token + "; Path=/; SameSite=strict");
  EXPECT_EQ(client_without_token.ask("GET /?token=" + core.token).header("location"),
            fmt::format("http://127.0.0.1:{}/", core.port));
  // The log has the path without its query, which is where the token was.
  EXPECT_THAT(core.log(), HasSubstr("POST /api/a%20b 303\n"));
  EXPECT_THAT(core.log(), Not(HasSubstr(core.token)));
}

TEST_F(Api, CookieForTokenWithSpecialCharacters) {
  const TemporaryFolder other;
  // The file must be there before the core starts, so that the core takes this token.
  other.write("install/access-token", "one;two");
  const RunningCore other_core(other.path());
  Client browser(other_core.port);
  EXPECT_EQ(browser.ask("GET /?token=one%3Btwo").header("set-cookie"),
            "qv_access_token=one%3Btwo; Path=/; SameSite=strict");
  // A semicolon ends a cookie, so the unescaped form arrives as "one" and is refused. In the
  // Authorization header it has no such meaning, and both forms are accepted.
  const std::pair<std::string, int> cases[] = {{"Cookie: qv_access_token=one%3Btwo", 200},
                                               {"Cookie: qv_access_token=one;two", 401},
                                               {"Authorization: Bearer one%3Btwo", 200},
                                               {"Authorization: Bearer one;two", 200}};
  for (const auto& [header, status] : cases) {
    EXPECT_EQ(browser.ask("GET /api/about", header + "\r\n").status, status) << header;
  }
}

TEST_F(Api, FilesOfTheInterface) {
  home.write("spa/assets/index-abc.js", "the script");
  home.write("spa/manifest.json", "the manifest");
  home.write("spa/help/index.html", "the help");
  // The table expects the route's own JSON here, so a file must not take precedence over a route.
  home.write("spa/api/health", "a file that hides a route");
  // This link leads out of the interface's folder to the access token, which must not be served.
  fs::create_symlink(core.install_dir / "access-token", home.path() / "spa/leak.txt");
  // Opening a pipe for reading normally blocks until somebody writes, so a core that did this
  // would hang instead of answering 404.
  mkfifo((home_path + "/spa/pipe.txt").c_str(), 0600);
  mknod((home_path + "/spa/socket.txt").c_str(), S_IFSOCK | 0600, 0);
  // The link points to itself, so it can't be resolved.
  fs::create_symlink("loop.txt", home.path() / "spa/loop.txt");

  const std::string the_page = "200 the page, text/html; charset=utf-8, no-cache";
  // The lifetime depends on the path and not on the file: below /assets even the page that stands
  // in for a missing one is kept for a year.
  const std::string the_page_for_a_year = "200 the page, text/html; charset=utf-8, public, max-age=31536000, immutable";
  const std::string not_found = R"(404 {"detail":"Not Found"}, application/json, (none))";
  // An unknown path gets the page, so that the interface can handle its own addresses. If its last
  // part looks like a file name, the answer is 404, as for "release-1.2". The leading dot of
  // ".well-known" doesn't count as an ending, nor does the dot in a query. A path with an escaped
  // "/" that climbs out is refused with 400.
  const std::pair<std::string, std::string> cases[] = {
      {"GET /", the_page},
      {"GET /projects/abc/files?x=1.5", the_page},
      {"GET /.well-known", the_page},
      {"GET /assets", the_page_for_a_year},
      {"GET /assets/x", the_page_for_a_year},
      {"GET /api/about/", the_page},
      {"GET //etc/passwd", the_page},
      {"HEAD /", "200 , text/html; charset=utf-8, no-cache"},
      {"GET /help/", "200 the help, text/html; charset=utf-8, no-cache"},
      {"GET /manifest.json", "200 the manifest, application/json, no-cache"},
      {"GET /assets/index-abc.js",
       "200 the script, text/javascript; charset=utf-8, public, max-age=31536000, immutable"},
      {"GET /api/health", R"(200 {"status":"ok","tag":"12345"}, application/json, (none))"},
      {"GET /assets/index-old.js", not_found},
      {"GET /projects/release-1.2", not_found},
      {"GET /leak.txt", not_found},
      {"GET /pipe.txt", not_found},
      {"GET /socket.txt", not_found},
      {"GET /loop.txt", not_found},
      {"GET /..%2finstall/access-token",
       R"(400 {"detail":"not a path that this server takes"}, application/json, (none))"},
      {"POST /api/health", R"(405 {"detail":"Method Not Allowed"}, application/json, (none))"},
  };
  for (const auto& [request, expected] : cases) {
    // A header that is missing shows as "(none)", so the table also states which answers have no
    // cache-control.
    const HttpResponse response = client.ask(request);
    EXPECT_EQ(fmt::format("{}, {}, {}", response.summary(), response.header("content-type"),
                          response.header("cache-control")),
              expected)
        << request;
  }
}

TEST_F(Api, RangesAndConditionalRequests) {
  std::string large;
  // The numbered lines all differ, so a block that is lost, repeated or swapped changes the body.
  for (int line = 0; large.size() < 1'000'000; ++line) {
    large += fmt::format("{}\n", line);
  }
  home.write("spa/large.bin", large);
  // EXPECT_TRUE keeps a failure from printing both texts of a million bytes.
  EXPECT_TRUE(client.ask("GET /large.bin").body == large);

  // A fixed time in whole seconds, since HTTP dates have no fractions. The next check shows the
  // same moment as a date.
  fs::last_write_time(page,
                      std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(784111777))));
  const HttpResponse first = client.ask("GET /");
  EXPECT_EQ(first.header("last-modified"), "Sun, 06 Nov 1994 08:49:37 GMT");
  const std::string tag = first.header("etag");
  const std::string since = "If-Modified-Since: " + first.header("last-modified");
  // "the page" has 8 bytes, numbered 0 to 7. So 4-99 is cut to 4-7, -3 means the last three, 5-7,
  // and 8- starts past the end and gives 416. The range 2-1 runs backwards and is ignored, and an
  // If-Range that doesn't match yields the whole page. If-None-Match takes precedence over
  // If-Modified-Since, and a date one second too early counts as changed.
  const std::pair<std::string, std::string> cases[] = {
      {"If-None-Match: \"other\", W/" + tag, "304  (none)"},
      {since, "304  (none)"},
      {since + "\r\nIf-None-Match: \"other\"", "200 the page (none)"},
      {"If-Modified-Since: Sun, 06 Nov 1994 08:49:36 GMT", "200 the page (none)"},
      {"Range: bytes=1-2", "206 he bytes 1-2/8"},
      {"Range: bytes=4-99\r\nIf-Range: " + tag, "206 page bytes 4-7/8"},
      {"Range: bytes=-3", "206 age bytes 5-7/8"},
      {"Range: bytes=8-", "416  bytes */8"},
      {"Range: bytes=2-1", "200 the page (none)"},
      {"Range: bytes=4-\r\nIf-Range: \"other\"", "200 the page (none)"},
  };
  for (const auto& [headers, expected] : cases) {
    const HttpResponse response = client.ask("GET /", headers + "\r\n");
    EXPECT_EQ(response.summary() + ' ' + response.header("content-range"), expected) << headers;
  }
  // The new text has 8 bytes as well, so an entity tag made from the size alone would wrongly give
  // 304.
  home.write(page, "new page");
  EXPECT_EQ(client.ask("GET /", "If-None-Match: " + tag + "\r\n").body, "new page");
}

TEST_F(Api, AboutDefaultsAndCapabilities) {
  EXPECT_THAT(
      client.ask("GET /api/about").body,
      MatchesRegex(R"(\{"product":"Quivane","version":"6.1.0","version_display":"6.1","release_date":"2026-11-02",)"
                   R"("company":"Baltrine Software","website":"https://[^"]+","installed_at":"[-0-9T:]+\+00:00",)"
                   R"("projects":0,"downloaded":\{"files":0,"bytes":0\}\})"));
  // Both constants are patterns for fmt, in which doubled braces stand for single ones. {0} is the
  // home folder and appears twice.
  constexpr auto DEFAULTS =
      R"({{"downloads_dir":"{0}/{1}","project_subfolders":{2},"projects_dir":"{0}/install/projects",)"
      R"("max_runs":2}})";
  constexpr auto CAPABILITIES = R"({{"video_thumbnails":{},"walled_hosts":false,"browser_wire":true}})";
  EXPECT_EQ(client.ask("GET /api/defaults").body, fmt::format(DEFAULTS, home_path, "Downloads/Quivane", true));
  // The check comes before each tool is added: first there is none, then only ffmpeg, and both
  // times the answer is false. Only with both is it true, which the line after the loop expects.
  // The core must notice new tools without a restart.
  for (const std::string tool : {"ffmpeg", "ffprobe"}) {
    EXPECT_EQ(client.ask("GET /api/capabilities").body, fmt::format(CAPABILITIES, false));
    fs::permissions(home.write("tools/" + tool, ""), fs::perms::owner_all);
  }
  EXPECT_EQ(client.ask("GET /api/capabilities").body, fmt::format(CAPABILITIES, true));

  // The settings are written straight into the database of the running core, and the next request
  // must show them. Each value is JSON, so a text has double quotes inside the SQL quotes. The
  // path of ffmpeg leads nowhere, and the copy on PATH must not replace it.
  qv_core::storage::open_core_db(core.install_dir).execute(R"(INSERT INTO setting VALUES
      ('core', 'downloads_dir', '"~/Media"'), ('core', 'project_subfolders', 'false'),
      ('core', 'ffmpeg_path', '"~/gone/ffmpeg"'))");
  EXPECT_EQ(client.ask("GET /api/defaults").body, fmt::format(DEFAULTS, home_path, "Media", false));
  EXPECT_EQ(client.ask("GET /api/capabilities").body, fmt::format(CAPABILITIES, false));
}

TEST_F(Api, BrowseAndCreateFolders) {
  // Only folders are listed, so the files are here mainly to create them. The byte 0xff isn't
  // valid UTF-8 and tests a name that JSON can't hold as it is.
  for (const char* file : {"a b/file.txt", "a b/Zeta/x", "a b/alpha/x", "a b/.cache/x", "odd/\xff/x"}) {
    home.write(file, "");
  }
  fs::create_symlink("loop", home.path() / "a b/loop");
  // Builds the expected answer for a folder directly below the home folder. {3} is the comma,
  // which the first entry goes without.
  const auto listed = [&](const std::string& folder, const std::vector<std::string>& names) {
    std::string entries;
    for (const std::string& name : names) {
      entries += fmt::format(R"({3}{{"name":"{2}","path":"{0}/{1}/{2}"}})", home_path, folder, name,
                             entries.empty() ? "" : ",");
    }
    return fmt::format(R"(200 {{"path":"{0}/{1}","parent":"{0}","entries":[{2}],"root":false}})", home_path, folder,
                       entries);
  };
  const auto refused = [](const std::string& detail) { return R"(400 {"detail":")" + detail + "\"}"; };
  const std::string create = "POST /api/browse/create";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"GET /api/browse?path=", "",
       R"(200 {"path":null,"parent":null,"entries":[{"name":"/","path":"/"}],"root":true})"},
      {"GET /api/browse?path=~%2Fa+b/alpha/..", "", listed("a b", {".cache", "alpha", "Zeta"})},
      {"GET /api/browse?path=a+b/file.txt", "", refused("not a directory: a b/file.txt")},
      {"GET /api/browse?path=missing", "", refused("cannot open missing")},
      {"GET /api/browse?path=odd%00x", "", refused(R"(cannot open 'odd\\x00x')")},
      {create, R"({"path": "odd", "name": " Photos "})", fmt::format(R"(200 {{"path":"{}/odd/Photos"}})", home_path)},
      {create, R"({"path": "odd", "name": "Photos"})",
       refused("cannot create " + home_path + "/odd/Photos: File exists")},
      {create, R"({"path": "odd", "name": "../x"})", refused("not a folder name: '../x'")},
      {create, R"({"path": "odd", "name": "x\u0000y"})", refused(R"(not a folder name: 'x\\x00y')")},
      {create, R"({"path": "odd", "name": null})", refused("not a folder name: ''")},
      {create, R"({"path": "odd/missing", "name": "x"})", refused("cannot open odd/missing")},
      {create, R"({"name": "x"})", refused("cannot open ")},
      {create, "[]", R"(422 {"detail":"the body must be a JSON object"})"},
      {"GET /api/browse?path=odd", "", listed("odd", {"Photos", "\\udcff"})},
  };
  for (const auto& [request, body, expected] : cases) {
    EXPECT_EQ(client.ask(request, "", body).summary(), expected) << request << ' ' << body;
  }
  // What the root holds depends on the machine, so only the start is compared. The root has no
  // parent.
  EXPECT_THAT(client.ask("GET /api/browse?path=/").body, testing::StartsWith(R"({"path":"/","parent":null,)"));
}

TEST_F(Api, PingsInEventStream) {
  // The stream doesn't end by itself, so the answer is used for its headers only, and the body is
  // read piece by piece below.
  const HttpResponse head = client.ask("GET /api/events?locale=de");
  EXPECT_EQ(head.header("content-type"), "text/event-stream");
  EXPECT_EQ(head.header("cache-control"), "no-cache");
  EXPECT_EQ(head.header("x-accel-buffering"), "no");
  // Lines that begin with a colon are comments in an event stream, which clients skip. The first
  // comes on opening, and two pings show that they repeat.
  for (const char* expected : {": open\n\n", ": ping\n\n", ": ping\n\n"}) {
    // value() throws if no further chunk comes, so a stream that closes early fails the test.
    EXPECT_THAT(client.chunk().value(), testing::StartsWith(expected));
  }
}

}  // namespace
