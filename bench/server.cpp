// What a person and a script feel of the core's server: its start, its responses beside those of a server that does
// nothing else, and what open interfaces cost.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <list>
#include <thread>

#include "bench/measuring.hpp"
#include "tests/end_to_end/running_core.hpp"

namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::ip::tcp;

/// The least that a server can do: plain callbacks, no timeouts, and one response that is made once.
class BareConnection : public std::enable_shared_from_this<BareConnection> {
 public:
  explicit BareConnection(tcp::socket socket) : socket_(std::move(socket)) {
    socket_.set_option(tcp::no_delay(true));
    response_.set(http::field::content_type, "application/json");
    // Sets Content-Length, without which a client on a connection that stays open could not tell
    // where the body ends.
    response_.prepare_payload();
  }

  // Reading and writing take turns, so one request is in hand at a time. The handlers' shared
  // pointers keep the connection alive: after a failed read nothing new starts, the last pointer
  // goes, and the socket closes. The object must already belong to a shared_ptr.
  void read() {
    // Beast wants an empty message to read into. The buffer keeps its content, which may be the
    // start of the next request.
    request_ = {};
    http::async_read(socket_, buffer_, request_, [self = shared_from_this()](auto error, auto) {
      if (!error) {
        http::async_write(self->socket_, self->response_, [self](auto, auto) { self->read(); });
      }
    });
  }

 private:
  tcp::socket socket_;
  boost::beast::flat_buffer buffer_;
  http::request<http::empty_body> request_;
  http::response<http::string_body> response_{http::status::ok, 11, R"({"status":"ok"})"};
};

// Each accept asks for the next one. The handler holds the acceptor by reference, so the acceptor
// must outlive the loop's run.
void accept_all(tcp::acceptor& acceptor) {
  acceptor.async_accept([&](auto, tcp::socket socket) {
    std::make_shared<BareConnection>(std::move(socket))->read();
    accept_all(acceptor);
  });
}

double responses_per_second(std::uint16_t port) {
  constexpr std::string_view LABEL = "Requests/sec:";
  const std::string output =
      run_program({"/usr/bin/wrk", "-c32", "-t2", "-d5s", fmt::format("http://127.0.0.1:{}/api/health", port)}).out;
  // Converts what follows the label, skipping blanks: `Requests/sec:  51234.10` gives 51234.1. If
  // the output lacks the label, `substr` throws.
  return std::stod(output.substr(output.find(LABEL)).substr(LABEL.size()));
}

void first_response_of_a_new_installation(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder home;
    const auto spawned = std::chrono::steady_clock::now();
    const RunningCore core(home.path());
    core.client().ask("GET /api/health");
    state.SetIterationTime(seconds_since(spawned));
  }
}

void health_under_load(benchmark::State& state) {
  asio::io_context loop(1);
  tcp::acceptor bare(loop, {asio::ip::address_v4::loopback(), 0});
  // Has to come before the thread starts, as `run` returns at once when the loop has no work.
  accept_all(bare);
  const std::jthread serving([&] { loop.run(); });
  const TemporaryFolder home;
  const RunningCore core(home.path());
  for (auto _ : state) {
    state.counters["bare"] = responses_per_second(bare.local_endpoint().port());
    state.counters["core"] = responses_per_second(core.port);
    state.counters["ratio"] = state.counters["core"] / state.counters["bare"];
  }
  // An accept is always pending, so without this `run` would go on and the jthread's destructor
  // would wait for ever.
  loop.stop();
}

void five_hundred_idle_streams(benchmark::State& state) {
  for (auto _ : state) {
    const TemporaryFolder home;
    const RunningCore core(home.path());
    const double before = megabytes_of(core.process.id(), "VmRSS:");
    std::list<Client> streams;
    while (streams.size() < 500) {
      streams.emplace_back(core.client()).ask("GET /api/events");
      // Waits for the stream's first piece, so the core has begun to serve it before memory is
      // measured.
      streams.back().chunk();
    }
    // The list still holds every stream here. A growth of 20 MB would be 40 kB for each.
    state.counters["MB"] = megabytes_of(core.process.id(), "VmRSS:") - before;
  }
}

BENCHMARK(first_response_of_a_new_installation)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(health_under_load)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(five_hundred_idle_streams)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
