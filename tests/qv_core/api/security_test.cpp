#include "qv_core/api/security.hpp"

#include <gtest/gtest.h>

namespace qv_core::api {
namespace {

TEST(Guard, TakesOnlyTheInterfaceForItsOwnPage) {
  const std::tuple<const char*, std::uint16_t, bool> cases[] = {
      {"http://127.0.0.1:8765", 8765, true},
      {"https://[::1]:8765", 8765, true},
      {"http://quivane-1.LocalHost:8765", 8765, true},
      {"app://localhost", 8765, true},  // a desktop shell's own page
      {"http://localhost", 80, true},
      {"https://x.localhost", 443, true},
      // Pages of other programs on this machine:
      {"http://127.0.0.1", 8765, false},
      {"https://[::1]", 8765, false},
      {"https://localhost", 80, false},
      {"http://x.localhost:1", 8765, false},
      // And from elsewhere:
      {"http://xlocalhost:8765", 8765, false},
      {"http://localhost.example.com:8765", 8765, false},
      {"http://localhost:8765@example.com", 8765, false},
      {"http://example.com:8765", 8765, false},
      {"null", 8765, false},
      {"", 8765, false},
  };
  for (const auto& [origin, port, is_own] : cases) {
    const http::Request request{"POST", http::Target("/api/health"), {{"Origin", origin}}};
    EXPECT_EQ(!guard(request, "token", port), is_own) << origin;
  }
}

}  // namespace
}  // namespace qv_core::api
