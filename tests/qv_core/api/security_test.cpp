#include "qv_core/api/security.hpp"

#include <gtest/gtest.h>

namespace qv_core::api {
namespace {

TEST(SecurityGuard, OriginsWithTokenOrCookie) {
  constexpr unsigned PASSES = 0;
  const std::tuple<const char*, std::uint16_t, unsigned> cases[] = {
      {"http://127.0.0.1:8765", 8765, PASSES},
      {"https://[::1]:8765", 8765, PASSES},
      {"http://quivane-1.LocalHost:8765", 8765, PASSES},
      {"app://localhost", 8765, PASSES},  // a desktop shell's own page
      {"http://localhost", 80, PASSES},
      {"https://x.localhost", 443, PASSES},
      // Pages of other programs on this machine, of which some may pass with the token, but never with its cookie:
      {"http://127.0.0.1", 8765, 401},
      {"https://[::1]", 8765, 401},
      {"https://localhost", 80, 401},
      {"http://x.localhost:1", 8765, 403},
      // And from elsewhere:
      {"http://xlocalhost:8765", 8765, 403},
      {"http://localhost.example.com:8765", 8765, 403},
      {"http://localhost:8765@example.com", 8765, 403},
      {"http://example.com:8765", 8765, 403},
      {"null", 8765, 403},
      {"", 8765, 403},
  };
  for (const auto& [origin, port, refusal] : cases) {
    const auto status_with = [&](const http::Header& proof) {
      const auto response = guard({"POST", http::Target("/api/runs"), {{"Origin", origin}, proof}}, "token", port);
      return response ? response->status : PASSES;
    };
    EXPECT_EQ(status_with({"Cookie", "qv_access_token=token"}), refusal) << origin;
    EXPECT_EQ(status_with({"Authorization", "Bearer token"}), refusal == 403 ? 403 : PASSES) << origin;
  }
}

}  // namespace
}  // namespace qv_core::api
