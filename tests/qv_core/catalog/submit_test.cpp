#include "qv_core/catalog/submit.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <functional>

#include "qv_sdk/loop/event_loop.hpp"
#include "tests/loopback_site.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::catalog {
namespace {

using testing::ElementsAre;
using testing::Key;

/// Returns an empty text if the service has accepted the message, and the error's text otherwise.
std::string outcome(const std::string& service, const std::function<awaitable<void>(Submitter&)>& steps) {
  loop::EventLoop loop;
  qv_sdk::http::Client client(loop.executor());
  Submitter submitter(client, service);
  try {
    loop.run(steps(submitter));
    return "";
  } catch (const SubmitFailed& failure) {
    return failure.what();
  } catch (const BadRequest& refusal) {
    return refusal.what();
  }
}

std::string send_request(const std::string& service, const std::string& url,
                         std::optional<std::string> description = {}) {
  return outcome(service, [&](Submitter& submitter) { return submitter.request(url, description); });
}

std::string send_signal(const std::string& service, std::optional<std::int64_t> landed = {}) {
  return outcome(service, [&](Submitter& submitter) { return submitter.signal("gallery", "12", 3, landed); });
}

/// The makers' service, which accepts every message and keeps its body.
class Makers {
 public:
  std::string address() const { return site_.address(""); }
  std::vector<LoopbackSite::Request> requests() const { return site_.requests(); }

  std::vector<std::string> bodies;

 private:
  const LoopbackSite site_{[this](LoopbackSite::Visit& visit) {
    bodies.push_back(visit.read_body());
    visit.respond("204 No Content");
  }};
};

TEST(CatalogSubmit, RequestStripsLoginAndQuery) {
  Makers makers;
  const struct {
    std::string typed;
    std::string url;  ///< empty if the address is refused
    std::string site{};
  } cases[] = {
      {" HTTPS://me:se@cret@WWW.Shop.Example.CO.UK:8443/A%20b/?token=1#c \n",
       "https://WWW.Shop.Example.CO.UK:8443/A%20b/", "example.co.uk"},
      {"https://example.org", "https://example.org", "example.org"},
      {"http://example.org:/?", "http://example.org:/", "example.org"},
      {"\x01 ht\ntp://exam\tple.org/a b", "http://example.org/a b", "example.org"},
      {"http://[::1]:80/a", "http://[::1]:80/a", "::1"},
      {"http://10.0.0.1/", "http://10.0.0.1/", "10.0.0.1"},
      {"ftp://example.org/", ""},
      {"mailto:me@example.org", ""},
      {"example.org/a", ""},
      {"//example.org/a", ""},
      {"http:example.org", ""},
      {"http://me@:80/", ""},
      {"http://.../", ""},
      {"http://example.org:65536/", ""},
      {"http://me:sec/ret@example.org/", ""},
      {"http://[::1/", ""},
      {"http://[127.0.0.1]/", ""},
      {"http://[me]@example.org/", ""},
      {"http://example.org\uff0f.example.net/", ""},
      {"", ""},
  };
  for (const auto& [typed, url, site] : cases) {
    makers.bodies.clear();
    const std::string refusal = send_request(makers.address(), typed);
    if (url.empty()) {
      EXPECT_THAT(refusal, testing::StartsWith("not a web address: '")) << typed;
      EXPECT_THAT(makers.bodies, ElementsAre());
    } else {
      EXPECT_EQ(refusal, "");
      EXPECT_THAT(makers.bodies, ElementsAre(fmt::format(R"({{"url":"{}","site":"{}"}})", url, site)));
    }
  }

  LogCapture log;
  EXPECT_EQ(send_request(makers.address(), " it's\n"), R"(not a web address: " it's\n")");
  EXPECT_EQ(send_request(makers.address(), "http://me:secret@www.example.org/token?token", "words"), "");
  EXPECT_EQ(log.take(), "catalogue request: a recipe for example.org sent\n");
}

TEST(CatalogSubmit, RequestDescription) {
  Makers makers;
  std::string longest;
  for (int i = 0; i < 2000; ++i) {
    longest += "\u00fc";
  }
  const std::string url = "http://a.example/";
  for (const std::string& words : {std::string(" "), std::string(), longest}) {
    EXPECT_EQ(send_request(makers.address(), url, words), "");
  }
  EXPECT_EQ(send_request(makers.address(), url, longest + "."), "the description is longer than 2000 characters");
  EXPECT_EQ(send_request(makers.address(), "a", longest + "."), "not a web address: 'a'");
  const std::string begin = R"({"url":"http://a.example/","site":"a.example")";
  EXPECT_THAT(makers.bodies, ElementsAre(begin + R"(,"description":" "})", begin + "}",
                                         begin + R"(,"description":")" + longest + R"("})"));
}

TEST(CatalogSubmit, SignalBodyAndHeaders) {
  Makers makers;
  EXPECT_EQ(send_signal(makers.address()), "");
  EXPECT_EQ(send_signal(makers.address(), 0), "");
  EXPECT_THAT(makers.bodies, ElementsAre(R"({"plugin":"gallery","entry":"12","version":3,"landed":null})",
                                         R"({"plugin":"gallery","entry":"12","version":3,"landed":0})"));
  const LoopbackSite::Request request = makers.requests().at(0);
  EXPECT_EQ(request.method + ' ' + request.target, "POST /api/signal");
  EXPECT_THAT(request.headers,
              testing::UnorderedElementsAre(Key("Host"), Key("Accept"), Key("Accept-Encoding"), Key("User-Agent"),
                                            Key("Content-Type"), Key("Content-Length")));
  EXPECT_EQ(request.header("Content-Type"), "application/json");
}

TEST(CatalogSubmit, ResponseStatus) {
  const LoopbackSite site([](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    visit.read_body();
    target == "/moved/api/signal"  ? visit.respond("307 Temporary Redirect", "Location: /taken/api/signal\r\n")
    : target.starts_with("/taken") ? visit.respond("204 No Content")
    : target.starts_with("/ok")    ? visit.respond("200 OK")
                                   : visit.respond("500 Internal Server Error");
  });
  LogCapture log;
  EXPECT_EQ(send_signal(site.address("/taken")), "");
  EXPECT_EQ(send_signal(site.address("/moved")), "");
  EXPECT_EQ(send_signal(site.address("/ok")), "signal: gallery entry 12 v3: HTTP 200");
  EXPECT_EQ(send_signal(site.address("/broken")), "signal: gallery entry 12 v3: HTTP 500");
  EXPECT_THAT(send_signal("http://127.0.0.1:1"), testing::StartsWith("signal: gallery entry 12 v3: Failed to connect"));
  EXPECT_EQ(send_signal(""), "signal: gallery entry 12 v3: this build doesn't know the address of the service");
  EXPECT_THAT(log.take(), testing::MatchesRegex("catalogue signal: gallery entry 12 v3 sent\n"
                                                "catalogue signal: gallery entry 12 v3 sent\n"
                                                "catalogue signal: gallery entry 12 v3 refused: HTTP 200\n"
                                                "catalogue signal: gallery entry 12 v3 refused: HTTP 500\n"
                                                "catalogue signal: gallery entry 12 v3 not sent: Failed [^\n]*\n"
                                                "catalogue signal: gallery entry 12 v3 not sent: this [^\n]*\n"));
}

}  // namespace
}  // namespace qv_core::catalog
