#pragma once

#include <cstddef>
#include <string>

#include "qv_sdk/http/client.hpp"

/// Answers that are taken wherever redirects lead. The headers of a request go along with these, so none may hold a
/// login.
namespace qv_sdk::http {

inline constexpr int MOST_REDIRECTS = 20;

struct Followed {
  Answer answer;
  std::string url;  ///< where it has come from in the end
};

enum class Redirects {
  ANYWHERE,
  STAY_SECURE,  ///< from https to https alone, where the certificate is all that vouches for the answer
};

/// The first answer that is no redirect, whatever its status. A body goes along where the redirect asks for the same
/// request again, and else what follows is a GET. Throws Failure as the client does, and with ANSWER for too many
/// redirects, or one that isn't allowed.
awaitable<Followed> follow(Client& client, Request request, Redirects redirects = Redirects::ANYWHERE);

/// The rest of a body. Throws Failure as the answer does, with ANSWER for more than `most` bytes, and with TIMEOUT for
/// one that trickles in.
awaitable<std::string> read_all(Answer answer, std::size_t most);

/// The same answer, if its status is a success. Any other is a Failure with ANSWER.
Answer successful(Answer answer);

/// The successful answer at the end of any redirects. Throws Failure as `follow` does.
awaitable<Answer> get(Client& client, Request request);

/// The whole body of such an answer, which is small.
awaitable<std::string> fetch(Client& client, Request request, std::size_t most);

}  // namespace qv_sdk::http
