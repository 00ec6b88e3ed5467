#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

/// The one HTTP client, for the core and for transfers. It speaks http and https, checks every certificate, takes
/// proxies from the environment, and follows no redirect: each hop is its caller's decision.
///
///   Answer answer = co_await client.open({.url = address});
///   if (answer.status() == 200) {
///     for (std::string some; !(some = co_await answer.read()).empty();) file.write(some);
///   }
namespace qv_sdk::http {

enum class Trouble {
  ADDRESS,      ///< this is no address that can be asked
  REQUEST,      ///< refused before it was sent
  CONNECTION,   ///< none could be made, or it broke before the answer
  CERTIFICATE,  ///< the other side can't prove who it is
  TIMEOUT,
  CUT_SHORT,  ///< the body has ended before its time
  ANSWER,     ///< it isn't what was asked for; only `fetch` judges that
};

/// `what()` is the cause in a few words, for the end of a sentence.
class Failure : public std::runtime_error {
 public:
  Failure(Trouble trouble, const std::string& cause) : std::runtime_error(cause), trouble_(trouble) {}

  Trouble trouble() const { return trouble_; }

 private:
  Trouble trouble_;
};

/// Those of an answer, by their names in small letters. The values of a name that comes again are joined by ", ".
using Headers = std::map<std::string, std::string, std::less<>>;

std::optional<std::string_view> value_of(const Headers& headers, std::string_view name);

struct Header {
  std::string name;
  std::string value;
};

struct Request {
  std::string url;
  std::vector<Header> headers{};

  /// Sent by POST, once; its Content-Type is among the headers. A server that hangs up in the middle of a large one may
  /// have answered unheard. Without a body, the request is a GET.
  std::optional<std::string> body{};

  RealSeconds connect_timeout{15.0};
  RealSeconds read_timeout{60.0};  ///< to send the body and get the headers, then for each further piece that comes

  /// Whether a body with the Content-Encoding gzip is decoded. No server is asked for one, and some use it all
  /// the same. For a person's files this must stay off: some servers declare the compression of a .gz file this way.
  bool decodes = false;
};

class Exchange;
class Gunzip;

/// An answer whose headers are here and whose body is still coming. No more than `MOST_WAITING` bytes are taken before
/// they are read, so a slow disk slows the sender.
///
/// Letting go of it gives the connection back. What little is left of a body is taken for that; a long rest closes it.
class Answer {
 public:
  static constexpr std::size_t MOST_WAITING = 1 << 20;

  Answer(Answer&&) = default;
  Answer& operator=(Answer&&) = default;
  Answer(const Answer&) = delete;
  Answer& operator=(const Answer&) = delete;
  ~Answer() = default;

  int status() const;
  const Headers& headers() const;
  std::optional<std::string_view> header(std::string_view name) const;

  /// The bytes of the body as declared. Nothing when the server hasn't said, or when the body is decoded.
  std::optional<std::int64_t> length() const;

  /// What has come since the last look, after waiting for something; empty after the end.
  awaitable<std::string> read();

  /// Whether `read` would return at once that this is the end. A caller that asks needn't wait to learn it.
  bool is_read() const;

  /// Takes that little rest and waits for it, for whoever counts connections: this one is free when it returns. Nothing
  /// can be read afterwards, and a body that breaks off is no failure any more.
  awaitable<void> skip_rest();

 private:
  friend class Client;
  Answer(std::shared_ptr<Exchange> exchange, bool decodes);
  awaitable<std::string> read_decoded();

  std::shared_ptr<Exchange> exchange_;
  std::shared_ptr<Gunzip> gunzip_;  ///< for a body that is decoded
};

/// Keeps connections for further requests to the same hosts. It belongs to one loop and its thread; nobody counts or
/// limits connections here.
class Client {
 public:
  explicit Client(loop::Executor executor) : executor_(std::move(executor)) {}
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;
  ~Client();

  /// Waits for the headers of the final answer. Throws Failure, here and from `Answer::read`. A task that is cancelled
  /// leaves at once, and its connection is closed.
  awaitable<Answer> open(Request request);

 private:
  class Transfers;

  loop::Executor executor_;
  std::shared_ptr<Transfers> transfers_;  ///< made for the first request
};

/// Whether such an answer names another address in its Location.
bool is_redirect(int status);

/// The address that `link` names in an answer from `base`: a Location may be relative. Throws Failure for none.
std::string resolve(std::string_view base, std::string_view link);

/// Whether a login that was meant for the one address may go with a redirect to the other: only to the same host and
/// port, and never from https to http. That a site turns from http to https on their usual ports is no other port.
bool may_take_logins(std::string_view from, std::string_view to);

}  // namespace qv_sdk::http
