/*
 * Runs a Server on a loopback port in a thread of its own and talks to it over sockets. `handle`
 * picks a behaviour by the request's path, and the counters `begun` and `ended` tell the test
 * thread how far the handlers have come. start() opens the server before the loop's thread exists.
 * stop() wakes run_until_stopped() on that thread, which stops the server and so lets the loop
 * end.
 */
#include "qv_core/http/server.hpp"

#include <gmock/gmock.h>

#include <atomic>
#include <boost/asio/post.hpp>
#include <thread>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::http {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const auto LOOPBACK = boost::asio::ip::address_v4::loopback();

class HttpServer : public testing::Test {
 protected:
  // Tests that have called stop() themselves pass here again. `thread` is empty by then, so there
  // is nothing left to join.
  void TearDown() override { stop(); }

  void start(Limits limits = {}) {
    // Port 0 lets the system choose a free port, which the tests read from server->port().
    server.emplace(event_loop.executor(), boost::asio::ip::tcp::endpoint(LOOPBACK, 0),
                   std::bind_front(&HttpServer::handle, this), limits);
    server->accept();
    thread = std::jthread([this] { event_loop.run(run_until_stopped()); });
  }

  void stop() {
    // `is_over` and `change` belong to the loop's thread, hence the post. Assigning an empty
    // jthread joins the old one, so the server has stopped when this method returns.
    boost::asio::post(event_loop.executor(), [this] {
      is_over = true;
      change.notify();
    });
    thread = {};
  }

  awaitable<void> run_until_stopped() {
    co_await change.wait([this] { return is_over; });
    co_await server->stop();
  }

  // `begun` counts every request, but `ended` only those that reach the last lines and the streams
  // of /endless. A test that waits for `ended` must use one of these paths.
  awaitable<Response> handle(const Request& request) {
    ++begun;
    const std::string& path = request.target.path();
    if (path == "/echo") {
      co_return Response{.body = co_await request.read_body(10)};
    }
    if (path == "/fail") {
      throw std::runtime_error("a secret of the core's");
    }
    if (path == "/short") {
      // The stream announces 8 bytes and sends 4, so the client must be able to tell that the body
      // is cut short.
      co_return Response{.stream = Stream{[](const Send& send) { return send("half"); }, 8}};
    }
    if (path == "/endless") {
      co_return Response{.stream = Stream{std::bind_front(&HttpServer::flood, this)}};
    }
    if (path == "/wanted") {
      // The answer is "did" if the 400 ms pass first, and "no" if the request is abandoned before
      // that.
      co_return Response{.body =
                             co_await loop::with_limit(loop::sleep(400ms), request.until_abandoned()) ? "did" : "no"};
    }
    if (path == "/slow" || path == "/stuck") {
      co_await loop::sleep(path == "/slow" ? 400ms : 1h);
    }
    ++ended;
    co_return Response{.body = path};
  }

  awaitable<void> flood(const Send& send) {
    // A shared_ptr calls its deleter even for a null pointer. The loop below has no exit, so this
    // counts the end of the stream whether send() throws or the coroutine is destroyed.
    const std::shared_ptr<void> at_end(nullptr, [this](void*) { ++ended; });
    for (const std::string piece(65536, 'x');;) {
      co_await send(piece);
    }
  }

  LogCapture logged;
  loop::EventLoop event_loop;
  std::optional<Server> server;
  bool is_over = false;
  loop::Condition change;
  std::atomic<int> begun = 0;
  std::atomic<int> ended = 0;
  // Declared last, so that it is joined before the members used by its loop are destroyed.
  std::jthread thread;
};

TEST_F(HttpServer, PipelinedRequests) {
  start();
  Client client(server->port());
  // The first body is exactly the 19 bytes of "GET /smuggled HTTP/". The handler doesn't read it,
  // and the server must skip it instead of taking it for the next request.
  client.send(
      "POST /unwanted HTTP/1.1\r\nContent-Length: 19\r\n\r\nGET /smuggled HTTP/"
      "POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\n\r\n"
      "GET /fail?token=secret HTTP/1.1\r\n\r\n"
      "POST /echo HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 10\r\n\r\n");
  EXPECT_EQ(client.receive().summary(), "200 /unwanted");
  EXPECT_EQ(client.receive().summary(), "200 abc");
  EXPECT_EQ(client.receive().summary(), R"(500 {"detail":"Internal Server Error"})");
  // The interim response has to come before the client sends any of the body.
  EXPECT_EQ(client.receive().summary(), "100 ");
  client.send("0123456789");
  EXPECT_EQ(client.receive().summary(), "200 0123456789");
  stop();
  // The client got only a general message, while the log has the exception. The query with its
  // token is left out there.
  EXPECT_THAT(logged.take(), HasSubstr("GET /fail failed\nstd::runtime_error: a secret of the core's\n"));
}

TEST_F(HttpServer, ErrorsAndConnectionClose) {
  start();
  const std::string much(4'000'000, 'x');
  const std::pair<std::string, int> cases[] = {
      {"\x16\x03\x01 no HTTP\r\n\r\n", 400},
      {"GET / HTTP/1.1\r\nCookie: " + much + "\r\n\r\n", 431},
      {"POST /echo HTTP/1.1\r\nContent-Length: 4000000\r\n\r\n" + much, 413},
      {"POST /echo HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 11\r\n\r\n", 413},
      {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n6\r\nabcdef\r\n5\r\nghijk\r\n0\r\n\r\n", 413},
      {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nno size\r\n", 400},
      {"POST /unwanted HTTP/1.1\r\nContent-Length: 4000000\r\n\r\n" + much, 200},
      {"GET / HTTP/1.1\r\nConnection: close\r\n\r\n", 200},
      {"GET / HTTP/1.0\r\n\r\n", 200},
  };
  // The echo handler accepts 10 bytes. The chunks of 6 and 5 each fit but make 11 together, so the
  // limit holds for their sum. A declared length of 11 is refused without a 100 first. The client
  // must get its response even when megabytes of its request are still unread.
  for (const auto& [request, status] : cases) {
    Client client(server->port());
    client.send(request);
    const HttpResponse response = client.receive();
    EXPECT_EQ(response.status, status) << request.substr(0, 80);
    EXPECT_EQ(response.header("connection"), "close");
    EXPECT_EQ(client.read_to_end(), "");
  }
  Client cheated(server->port());
  cheated.send("GET /short HTTP/1.1\r\n\r\n");
  EXPECT_THAT(cheated.read_to_end(), testing::EndsWith("Content-Length: 8\r\n\r\nhalf"));
}

TEST_F(HttpServer, TimeoutsOfClients) {
  start({.timeout = 200ms});
  // The client stalls before the first byte, within the headers and within the body. In each case
  // the connection closes without a response.
  for (const char* unfinished : {"", "GET / HTTP/1.1\r\n", "POST /echo HTTP/1.1\r\nContent-Length: 5\r\n\r\nab"}) {
    Client client(server->port());
    client.send(unfinished);
    EXPECT_EQ(client.read_to_end(), "");
  }
  Client not_reading(server->port());
  not_reading.send("GET /endless HTTP/1.1\r\n\r\n");
  wait_until([&] { return ended == 1; });
  // The handler takes 400 ms, twice the timeout, and still answers: the limit is on waiting for
  // the client, not on the handler.
  EXPECT_EQ(Client(server->port()).ask("GET /slow").summary(), "200 /slow");
}

TEST_F(HttpServer, DisconnectDoesNotCancelHandler) {
  start();
  // The temporary client disconnects at the end of this statement, while the handler is still
  // asleep.
  Client(server->port()).send("GET /slow HTTP/1.1\r\n\r\n");
  wait_until([&] { return ended == 1; });
}

TEST_F(HttpServer, DisconnectIsReportedToHandler) {
  start();
  Client impatient(server->port());
  // The second request arrives during the first. Such bytes mustn't be mistaken for a disconnect.
  impatient.send("GET /wanted HTTP/1.1\r\n\r\nGET /next HTTP/1.1\r\n\r\n");
  EXPECT_EQ(impatient.receive().summary(), "200 did");
  EXPECT_EQ(impatient.receive().summary(), "200 /next");

  Client half_gone(server->port());
  half_gone.send("GET /wanted HTTP/1.1\r\n\r\n");
  // Ending only the sending side already counts as abandoning the request, but the response can
  // still be received.
  half_gone.finish();
  EXPECT_EQ(half_gone.receive().summary(), "200 no");

  Client last(server->port());
  last.send("GET /wanted HTTP/1.1\r\n\r\n");
  // The fourth request is this one, after two to /wanted and one to /next. Stopping the server
  // must end its wait too.
  wait_until([&] { return begun == 4; });
  stop();
  EXPECT_EQ(last.receive().summary(), "200 no");
}

TEST_F(HttpServer, StopWithOpenConnections) {
  start({.grace = 1500ms});
  Client idle(server->port());
  Client not_reading(server->port());
  Client stuck(server->port());
  Client slow(server->port());
  not_reading.send("GET /endless HTTP/1.1\r\n\r\n");
  stuck.send("GET /stuck HTTP/1.1\r\n\r\n");
  slow.send("GET /slow HTTP/1.1\r\n\r\n");
  wait_until([&] { return begun == 3; });

  // /slow needs 400 ms and finishes within the grace of 1500 ms. /stuck would take an hour and is
  // cut off, as are the idle client and the one that doesn't read.
  stop();
  EXPECT_EQ(slow.receive().summary(), "200 /slow");
  EXPECT_EQ(idle.read_to_end(), "");
  EXPECT_EQ(stuck.read_to_end(), "");
  EXPECT_THAT(logged.take(), testing::Not(testing::ContainsRegex("failed|left behind")));
}

TEST_F(HttpServer, PortInUse) {
  start();
  const std::uint16_t used = server->port();
  Client lingering(used);
  lingering.ask("GET /");
  stop();

  loop::EventLoop next;
  for (const std::uint16_t port : {std::uint16_t{0}, used}) {
    // A rival that starts at the same moment has bound the port too. Both share it, because of lingering connections.
    boost::asio::ip::tcp::acceptor rival(next.executor(), boost::asio::ip::tcp::v4());
    rival.set_option(boost::asio::socket_base::reuse_address(true));
    rival.bind({LOOPBACK, port});
    // The constructor must already listen and not just bind. Binding succeeds for both sides here,
    // so only listening shows which of them has the port.
    const Server first(next.executor(), rival.local_endpoint(), nullptr);
    EXPECT_THROW(rival.listen(), boost::system::system_error);
    EXPECT_THROW(Server(next.executor(), {LOOPBACK, first.port()}, nullptr), std::system_error);
  }
}

TEST_F(HttpServer, ConnectionLimit) {
  start({.connections = 1});
  Client working(server->port());
  working.send("GET /slow HTTP/1.1\r\n\r\n");
  wait_until([&] { return begun == 1; });
  EXPECT_EQ(Client(server->port()).ask("GET /next").summary(), "200 /next");
  // /next was the second to end, so it had to wait for /slow. It was then served although the
  // first client hadn't closed its connection.
  EXPECT_EQ(ended, 2);
  EXPECT_EQ(working.receive().summary(), "200 /slow");
}

TEST(Authority, Ipv6Brackets) { EXPECT_EQ(authority("::1", 80), "[::1]:80"); }

}  // namespace
}  // namespace qv_core::http
