#include "qv_sdk/http/client.hpp"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <netdb.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <thread>

#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/descriptor.hpp"
#include "tests/certificate.hpp"
#include "tests/loopback_site.hpp"
#include "tests/temporary_folder.hpp"

/// Replaces the system's function for the whole program and its libraries. Resolves any name that ends in ".test" to
/// this machine, after 20 ms. One that ends in ".two.test" has the address 127.0.0.2 as well, before the usual one.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                                                          addrinfo** found) {
  static const auto look_up = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (name == nullptr || !std::string_view(name).ends_with(".test")) {
    return look_up(name, service, hints, found);
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const int result = look_up("127.0.0.1", service, hints, found);
  if (result != 0 || !std::string_view(name).ends_with(".two.test")) {
    return result;
  }
  addrinfo* const last = *found;
  const int first_result = look_up("127.0.0.2", service, hints, found);
  (*found)->ai_next = last;
  return first_result;
}

namespace qv_sdk::http {
namespace {

using namespace std::chrono_literals;
using platform::checked;
using platform::Descriptor;
using testing::ElementsAre;
using testing::Pair;
using Visit = LoopbackSite::Visit;

std::string name_of(ErrorKind kind) {
  constexpr const char* NAMES[] = {"ADDRESS", "REQUEST",   "CONNECTION", "CERTIFICATE",
                                   "TIMEOUT", "CUT_SHORT", "RESPONSE"};
  return NAMES[static_cast<int>(kind)];
}

awaitable<void> read_into(std::string& body, Response& response) {
  for (std::string some; !(some = co_await response.read()).empty();) {
    body += some;
  }
}

awaitable<std::string> body_of(Client& client, std::string url, RealSeconds read_timeout = 60s) {
  Response response = co_await client.open({.url = std::move(url), .read_timeout = read_timeout});
  std::string body;
  co_await read_into(body, response);
  co_return body;
}

RealSeconds cpu_time_of_thread() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

void run(const std::function<awaitable<void>(Client&)>& steps) {
  loop::EventLoop loop;
  Client client(loop.executor());
  loop.run(steps(client));
}

/// Returns the status and the body, as in "200 hello", and the kind of error, if any: "200 hel CUT_SHORT".
std::string outcome(Request request) {
  std::string result;
  run([&](Client& client) -> awaitable<void> {
    try {
      Response response = co_await client.open(std::move(request));
      result = std::to_string(response.status()) + ' ';
      co_await read_into(result, response);
    } catch (const RequestError& failure) {
      result += ' ' + name_of(failure.kind());
    }
  });
  return result;
}

class HttpClient : public testing::Test {
 protected:
  void SetUp() override { setenv("SSL_CERT_FILE", trusted.c_str(), 1); }
  void TearDown() override { unsetenv("SSL_CERT_FILE"); }

  TemporaryFolder folder;
  const std::string trusted = write_certificate(folder.path() / "trusted.pem");
};

TEST_F(HttpClient, ResponseBodiesAndErrors) {
  enum Then { WAIT, HANG_UP, CUT_WIRE };
  const std::string ok = "HTTP/1.1 200 OK\r\n";
  const struct {
    std::string sent;
    Then then;
    std::string outcome;
  } cases[] = {
      {"HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\ngone", WAIT, "404 gone"},
      {"HTTP/1.1 302 Found\r\nLocation: /other\r\nContent-Length: 0\r\n\r\n", WAIT, "302 "},
      {"HTTP/1.1 204 No Content\r\n\r\n", WAIT, "204 "},
      {"HTTP/1.1 100 Continue\r\n\r\n" + ok + "Content-Length: 2\r\n\r\nok", WAIT, "200 ok"},
      {ok + "Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\nX-Sum: 1\r\n\r\n", WAIT, "200 abc"},
      {ok + "Content-Encoding: gzip\r\nContent-Length: 2\r\n\r\n\x1f\x8b", WAIT, "200 \x1f\x8b"},
      {ok + "\r\nto the end", HANG_UP, "200 to the end"},
      {ok + "Content-Length: 9\r\n\r\nhalf", HANG_UP, "200 half CUT_SHORT"},
      {ok + "Transfer-Encoding: chunked\r\n\r\n9\r\nhalf", HANG_UP, "200 half CUT_SHORT"},
      {ok + "Transfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\nwhat", WAIT, "200 half CUT_SHORT"},
      {ok + "Content-Length: 9\r\n\r\nhalf", WAIT, "200 half TIMEOUT"},
      {ok + "Content-Le", WAIT, " TIMEOUT"},
      {ok + "Content-Le", HANG_UP, " CONNECTION"},
      {"", HANG_UP, " CONNECTION"},
      {"Good day\r\n\r\n", HANG_UP, " CONNECTION"},
  };
  for (const std::string& certificate : {std::string(), trusted}) {
    for (const auto& expected : cases) {
      const auto respond = [&](Visit& visit) {
        visit.send(expected.sent);
        expected.then == HANG_UP ? visit.hang_up() : visit.wait(1h);
      };
      const LoopbackSite site(respond, "127.0.0.1", certificate);
      EXPECT_EQ(outcome({.url = site.address(), .read_timeout = 300ms}), expected.outcome) << expected.sent;
    }
  }
}

TEST_F(HttpClient, TruncatedTlsResponse) {
  const auto cut = [](Visit& visit) {
    visit.send("HTTP/1.1 200 OK\r\n\r\nhalf");
    visit.abort_connection();
  };
  const LoopbackSite site(cut, "127.0.0.1", trusted);
  EXPECT_EQ(outcome({.url = site.address()}), "200 half CUT_SHORT");
}

TEST_F(HttpClient, InvalidCertificatesUrlsAndHeaders) {
  const auto greet = [](Visit& visit) { visit.respond("200 OK", "", "hello"); };
  const LoopbackSite site(greet);
  const LoopbackSite safe_site(greet, "127.0.0.1", trusted);
  const LoopbackSite other_name(greet, "127.0.0.2", trusted);
  const LoopbackSite untrusted(greet, "127.0.0.1", write_certificate(folder.path() / "untrusted.pem"));
  const struct {
    std::string url;
    std::string outcome;
    Header header{"X-Kind", "any"};
  } cases[] = {
      {safe_site.address(), "200 hello"},
      {untrusted.address(), " CERTIFICATE"},
      {other_name.address(), " CERTIFICATE"},
      {"http://127.0.0.1:1/", " CONNECTION"},
      {"file:///etc/hostname", " ADDRESS"},
      {"photo.jpg", " ADDRESS"},
      {"", " ADDRESS"},
      {site.address() + std::string("\0", 1), " ADDRESS"},
      {site.address(), " REQUEST", {"X-Kind", "any\r\nX-Other: 1"}},
      {site.address(), " REQUEST", {"X-Kind", std::string("\0", 1)}},
      {site.address(), " REQUEST", {"X-Kind: any\r\nX-Other", "1"}},
  };
  for (const auto& expected : cases) {
    EXPECT_EQ(outcome({.url = expected.url, .headers = {expected.header}}), expected.outcome) << expected.url;
  }
  EXPECT_TRUE(site.requests().empty());
}

TEST_F(HttpClient, RequestAndResponseHeaders) {
  const LoopbackSite site([](Visit& visit) {
    visit.respond("200 OK", "Set-Cookie: a=1\r\nETag:  \"x\" \r\nset-cookie: b=2\r\nX-None:\r\n", "hello");
  });
  run([&](Client& client) -> awaitable<void> {
    const Response response =
        co_await client.open({.url = site.address("/a b?\xc3\xbc#c d"), .headers = {{"X-None", ""}}});
    EXPECT_THAT(response.headers(), ElementsAre(Pair("content-length", "5"), Pair("etag", "\"x\""),
                                                Pair("set-cookie", "a=1, b=2"), Pair("x-none", "")));
    EXPECT_EQ(response.length(), 5);
  });
  const LoopbackSite::Request request = site.requests().at(0);
  EXPECT_EQ(request.target, "/a%20b?%c3%bc");
  EXPECT_THAT(request.headers, testing::UnorderedElementsAre(testing::Key("Host"), Pair("Accept", "*/*"),
                                                             Pair("X-None", ""), Pair("Accept-Encoding", "identity")));
}

TEST_F(HttpClient, ConnectRightAfterNameLookup) {
  const LoopbackSite site([](Visit& visit) { visit.respond("200 OK", "", "hello"); });
  run([&](Client& client) -> awaitable<void> {
    RealSeconds shortest = 1h;
    for (int i = 0; i < 10; ++i) {
      const loop::Deadline start = loop::now();
      EXPECT_EQ(co_await body_of(client, fmt::format("http://{}.test:{}/", i, site.port())), "hello");
      shortest = std::min<RealSeconds>(shortest, loop::now() - start);
    }
    EXPECT_LT(shortest, 150ms);  // a connection that the loop has missed is found by a timer of 200 ms, or much later
  });
}

/// A host that is gone, at a port of 127.0.0.2: no connection to it is ever accepted.
class UnresponsiveHost {
 public:
  explicit UnresponsiveHost(std::uint16_t port) {
    const sockaddr_in place{AF_INET, htons(port), {htonl(0x7F000002)}, {}};
    const auto* const there = reinterpret_cast<const sockaddr*>(&place);
    checked(bind(listening_.number(), there, sizeof place), "bind");
    checked(listen(listening_.number(), 0), "listen");
    checked(connect(first_.number(), there, sizeof place), "connect");  // the queue of connections is full
  }

 private:
  static Descriptor open() { return Descriptor(checked(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket")); }

  const Descriptor listening_ = open();
  const Descriptor first_ = open();
};

TEST_F(HttpClient, NextAddressAfterConnectTimeout) {
  const LoopbackSite site([](Visit& visit) { visit.respond("200 OK", "", "hello"); });
  const UnresponsiveHost dead(site.port());
  EXPECT_EQ(outcome({.url = fmt::format("http://x.two.test:{}/", site.port()), .connect_timeout = 1s}), "200 hello");
}

TEST_F(HttpClient, DropsDeadConnection) {
  if (!LoopbackSite::can_lose_connections()) {
    GTEST_SKIP() << "only root can cut a connection here";
  }
  const LoopbackSite site([](Visit& visit) {
    visit.respond("200 OK", "", std::to_string(visit.request().connection));
    if (visit.request().target == "/last") {
      visit.lose_connection();
    }
  });
  run([&](Client& client) -> awaitable<void> {
    EXPECT_EQ(co_await body_of(client, site.address("/last"), 2s), "1");
    co_await loop::sleep(3s);  // the system probes a connection once a second at most
    EXPECT_EQ(co_await body_of(client, site.address(), 2s), "2");
  });
}

TEST_F(HttpClient, ProxyFromEnvironment) {
  const LoopbackSite proxy([](Visit& visit) {
    visit.request().method == "CONNECT" ? visit.respond("403 Forbidden") : visit.respond("200 OK", "", "passed on");
  });
  setenv("http_proxy", proxy.address().c_str(), 1);
  setenv("https_proxy", proxy.address().c_str(), 1);
  setenv("no_proxy", "127.0.0.1", 1);  // the shell's may have all sites
  EXPECT_EQ(outcome({.url = "http://site.example/"}), "200 passed on");
  EXPECT_EQ(outcome({.url = "https://site.example/"}), " CONNECTION");
  unsetenv("http_proxy");
  unsetenv("https_proxy");
  unsetenv("no_proxy");
}

TEST_F(HttpClient, BackpressureOfSlowReader) {
  constexpr std::size_t SIZE = 32 << 20;
  std::string file(SIZE, '\0');
  for (std::size_t i = 0; i < SIZE; ++i) {
    file[i] = static_cast<char>(i / 1000 + i);
  }
  for (const std::string& certificate : {std::string(), trusted}) {
    std::atomic<std::size_t> sent = 0;
    const auto send_all = [&](Visit& visit) {
      visit.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(SIZE) + "\r\n\r\n");
      for (constexpr std::size_t PIECE = 1 << 20; sent < SIZE; sent += PIECE) {
        visit.send(std::string_view(file).substr(sent, PIECE));
      }
    };
    const LoopbackSite site(send_all, "127.0.0.1", certificate);
    run([&](Client& client) -> awaitable<void> {
      Response response = co_await client.open({.url = site.address(), .read_timeout = 100ms});
      co_await loop::sleep(100ms);
      const RealSeconds busy = cpu_time_of_thread();
      co_await loop::sleep(200ms);
      EXPECT_LT(cpu_time_of_thread() - busy, 50ms);
      EXPECT_LT(sent, SIZE / 2);  // what the system's own buffers take is far less
      std::string body;
      co_await read_into(body, response);
      EXPECT_TRUE(body == file);
    });
  }
}

TEST_F(HttpClient, ConnectionReuse) {
  const std::string short_body(20'000, 's');
  const std::string long_body(8'000'000, 'l');
  int visits = 0;
  const LoopbackSite site([&](Visit& visit) {
    const std::string& target = visit.request().target;
    if (target == "/dead" && ++visits == 1) {  // as a server that has just stopped waiting for another request
      return visit.hang_up();
    }
    visit.respond("200 OK", "", target == "/long" ? long_body : short_body);
  });
  run([&](Client& client) -> awaitable<void> {
    EXPECT_EQ(co_await body_of(client, site.address("/read")), short_body);
    for (const char* target : {"/short", "/long", "/read"}) {
      co_await client.open({.url = site.address(target)});  // and the response is dropped
      co_await loop::sleep(50ms);
    }
    EXPECT_EQ(co_await body_of(client, site.address("/dead")), short_body);
  });
  std::vector<std::pair<std::string, int>> asked;
  for (const LoopbackSite::Request& request : site.requests()) {
    asked.emplace_back(request.target, request.connection);
  }
  EXPECT_THAT(asked, ElementsAre(Pair("/read", 1), Pair("/short", 1), Pair("/long", 1), Pair("/read", 2),
                                 Pair("/dead", 2), Pair("/dead", 3)));
}

TEST_F(HttpClient, CancelClosesConnection) {
  std::atomic<int> closed = 0;
  const LoopbackSite site([&](Visit& visit) {
    if (visit.request().target == "/read") {
      visit.send("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
    }
    try {
      visit.wait(1h);
    } catch (...) {
      ++closed;
      throw;
    }
  });
  for (const char* target : {"/open", "/read"}) {
    run([&](Client& client) -> awaitable<void> {
      const loop::Deadline start = loop::now();
      EXPECT_FALSE(co_await loop::with_timeout(body_of(client, site.address(target)), 50ms));
      EXPECT_LT(loop::now() - start, 1s);
      while (closed == 0 && loop::now() - start < 5s) {
        co_await loop::sleep(1ms);
      }
      EXPECT_EQ(closed.exchange(0), 1) << target;
    });
  }
}

TEST_F(HttpClient, DestructionBeforeResponse) {
  const LoopbackSite site([&](Visit& visit) {
    if (visit.request().target == "/open") {
      visit.wait(1h);
    }
    visit.send("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf");
    visit.wait(50ms);
    visit.send("-done");
    visit.wait(1h);
  });
  std::optional<Client> client;
  loop::EventLoop loop;
  client.emplace(loop.executor());
  // Both are still waiting when the loop ends.
  const loop::Task opening(loop.executor(), "opening", [](Client& open, std::string url) -> awaitable<void> {
    co_await body_of(open, std::move(url));
  }(*client, site.address("/open")));
  loop.run([&]() -> awaitable<void> {
    Response response = co_await client->open({.url = site.address("/read")});
    const Response dropped = co_await client->open({.url = site.address("/read")});
    client.reset();
    std::string body;
    co_await read_into(body, response);
    EXPECT_EQ(body, "half-done");
  }());
}

TEST_F(HttpClient, PostIsSentOnce) {
  const std::string large(3 << 20, 'l');
  std::vector<std::string> bodies;
  const LoopbackSite site([&](Visit& visit) {
    if (visit.request().method == "POST") {
      bodies.push_back(visit.read_body());
    }
    visit.request().target == "/dead" ? visit.hang_up() : visit.respond("200 OK", "", "hello");
  });
  run([&](Client& client) -> awaitable<void> {
    for (const std::string& body : {large, std::string(), std::string("a\0b", 3)}) {
      co_await client.open({.url = site.address(), .headers = {{"Content-Type", "text/x"}}, .body = body});
      EXPECT_EQ(co_await body_of(client, site.address()), "hello");
    }
    EXPECT_THROW(co_await client.open({.url = site.address("/dead"), .body = "once"}), RequestError);
  });
  EXPECT_TRUE(bodies == std::vector<std::string>({large, "", std::string("a\0b", 3), "once"}));
  const std::vector<LoopbackSite::Request> requests = site.requests();
  EXPECT_EQ(requests.at(0).connection, requests.at(1).connection);
  std::string asked;
  for (const LoopbackSite::Request& request : requests) {
    asked += fmt::format("{} {}{}{}, ", request.method, request.header("Content-Length"),
                         request.header("Content-Type"), request.header("Expect"));
  }
  EXPECT_EQ(asked, "POST 3145728text/x, GET , POST 0text/x, GET , POST 3text/x, GET , POST 4, ");
}

TEST_F(HttpClient, ResponseBeforePostIsRead) {
  const LoopbackSite site([](Visit& visit) {
    visit.send("HTTP/1.1 204 No Content\r\n\r\n");
    visit.hang_up();
  });
  EXPECT_EQ(outcome({.url = site.address(), .body = std::string(10'000, 'b')}), "204 ");
}

TEST_F(HttpClient, FetchWithRedirectsAndMaxSize) {
  const LoopbackSite site([](Visit& visit) {
    const std::string& target = visit.request().target;
    target == "/found"     ? visit.respond("201 Created", "", "0123456789")
    : target == "/large"   ? visit.respond("200 OK", "", "0123456789+")
    : target == "/missing" ? visit.respond("404 Not Found")
    : target == "/moved"   ? visit.respond("307 Temporary Redirect", "Location: found\r\n")
    : target == "/away"    ? visit.respond("302 Found", "Location: file:///etc/passwd\r\n")
                           : visit.respond("301 Moved Permanently", "Location: /circle\r\n");
  });
  const std::pair<std::string, std::string> cases[] = {{"/found", "0123456789"}, {"/moved", "0123456789"},
                                                       {"/large", "RESPONSE"},   {"/missing", "RESPONSE"},
                                                       {"/circle", "RESPONSE"},  {"/away", "ADDRESS"}};
  for (const auto& [target, expected] : cases) {
    run([&](Client& client) -> awaitable<void> {
      std::string outcome;
      try {
        outcome = co_await fetch(client, {.url = site.address(target)}, 10);
      } catch (const RequestError& failure) {
        outcome = name_of(failure.kind());
      }
      EXPECT_EQ(outcome, expected) << target;
    });
  }
}

TEST_F(HttpClient, GzipDecoding) {
  const std::string packed(
      "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xcbH\xcd\xc9\xc9\xcf\xa0-\x01\x00\xd1\x89\xd2"
      "Bd\x00\x00\x00",
      28);  // "hello", 20 times
  const LoopbackSite site([&](Visit& visit) {
    const std::string& target = visit.request().target;
    visit.respond("200 OK", "Content-Encoding: gzip\r\n",
                  target == "/twice"  ? packed + packed
                  : target == "/cut"  ? packed.substr(0, 20)
                  : target == "/none" ? ""
                  : target == "/else" ? "hello"
                                      : packed);
  });
  EXPECT_EQ(outcome({.url = site.address()}), "200 " + packed);
  const std::string decoded = outcome({.url = site.address(), .decodes = true});
  EXPECT_EQ(decoded.size(), 104);
  EXPECT_TRUE(decoded.starts_with("200 hellohello")) << decoded;
  EXPECT_EQ(outcome({.url = site.address("/twice"), .decodes = true}), decoded + decoded.substr(4));
  EXPECT_EQ(outcome({.url = site.address("/none"), .decodes = true}), "200 ");
  EXPECT_EQ(outcome({.url = site.address("/else"), .decodes = true}), "200  CUT_SHORT");
  EXPECT_TRUE(outcome({.url = site.address("/cut"), .decodes = true}).ends_with(" CUT_SHORT"));
  run([&](Client& client) -> awaitable<void> {
    std::string cause;
    try {
      co_await fetch(client, {.url = site.address(), .decodes = true}, 99);
    } catch (const RequestError& failure) {
      cause = failure.what();
    }
    EXPECT_EQ(cause, "there are more than 99 bytes");
  });
}

TEST_F(HttpClient, PostAfterRedirect) {
  std::string arrived;
  const LoopbackSite site([&](Visit& visit) {
    const LoopbackSite::Request& request = visit.request();
    const std::string body = request.method == "POST" ? visit.read_body() : "";
    if (request.target == "/end") {
      arrived = fmt::format("{} {} {}", request.method, request.header("Content-Type"), body);
      return visit.respond("204 No Content");
    }
    visit.respond(request.target.substr(1) + " Moved", "Location: /end\r\n");
  });
  for (const int status : {301, 302, 303, 307, 308}) {
    run([&](Client& client) -> awaitable<void> {
      co_await follow(
          client,
          {.url = site.address(fmt::format("/{}", status)), .headers = {{"content-type", "text/x"}}, .body = "words"});
    });
    EXPECT_EQ(arrived, status < 307 ? "GET  " : "POST text/x words") << status;
  }
}

TEST_F(HttpClient, RedirectFromHttpsToHttp) {
  const LoopbackSite open_site([](Visit& visit) { visit.respond("200 OK"); });
  const LoopbackSite site(
      [&](Visit& visit) { visit.respond("302 Found", "Location: " + open_site.address() + "\r\n"); }, "127.0.0.1",
      trusted);
  run([&](Client& client) -> awaitable<void> {
    EXPECT_EQ((co_await follow(client, {.url = site.address()})).response.status(), 200);
    try {
      co_await follow(client, {.url = site.address()}, Redirects::STAY_SECURE);
      ADD_FAILURE();
    } catch (const RequestError& failure) {
      EXPECT_STREQ(failure.what(), "it leads from https to http");
    }
  });
}

TEST(HttpAddress, ResolveLinks) {
  const std::string base = "https://example.org/a/b?c#d";
  EXPECT_EQ(resolve(base, "e f?g=%20"), "https://example.org/a/e%20f?g=%20");
  EXPECT_EQ(resolve(base, "/e"), "https://example.org/e");
  EXPECT_EQ(resolve(base, "//example.net"), "https://example.net/");
  EXPECT_EQ(resolve(base, "http://example.net/\xc3\xbc"), "http://example.net/%c3%bc");
  EXPECT_EQ(resolve(base, "http://фото.example/a"), "http://фото.example/a");
  EXPECT_THROW(resolve(base, "nonsense://"), RequestError);

  const std::string with_login = "http://anna:a%40b@nas/c";
  const std::pair<std::string, std::string> links[] = {
      {"d", "http://anna:a%40b@nas/d"},
      {"http://NAS/d", "http://anna:a%40b@NAS/d"},
      {"https://nas/d", "https://anna:a%40b@nas/d"},
      {"http://otto@nas/d", "http://otto@nas/d"},
      {"http://nas:81/d", "http://nas:81/d"},
      {"//elsewhere/d", "http://elsewhere/d"},
  };
  for (const auto& [link, address] : links) {
    EXPECT_EQ(resolve(with_login, link), address);
  }
}

TEST(HttpAddress, LoginsAfterRedirect) {
  const std::vector<std::tuple<std::string, std::string, bool>> hops = {
      {"http://a/x", "http://A:80/y", true},  {"https://a:9/", "https://a:9/", true},
      {"http://a/", "https://a/", true},      {"https://a/", "http://a/", false},
      {"https://a:9/", "http://a:9/", false}, {"http://a/", "https://a:9/", false},
      {"http://a/", "http://www.a/", false},  {"http://a@b/", "http://a/", false},
      {"http://ü/", "http://xn--tda/", true}, {"http://Ü/", "http://ü/", true},
  };
  for (const auto& [from, to, may] : hops) {
    EXPECT_EQ(may_take_logins(from, to), may) << from << " to " << to;
  }
}

}  // namespace
}  // namespace qv_sdk::http
