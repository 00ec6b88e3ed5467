#include "qv_core/api/serving.hpp"

#include <gtest/gtest.h>

namespace qv_core::api {
namespace {

TEST(ServedDownloads, SecurityHeadersByFileType) {
  constexpr const char* FILM = "sandbox allow-same-origin; default-src 'none'; media-src 'self'";
  constexpr const char* OTHER = "sandbox; default-src 'none'";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"b.mp4", "inline", FILM},       {"b.mp3", "inline", FILM},          {"a/b.JPG", "inline", OTHER},
      {"b.pdf", "inline", OTHER},      {"b.txt", "inline", OTHER},         {"b.svg", "attachment", OTHER},
      {"b.html", "attachment", OTHER}, {"b.png.xyz", "attachment", OTHER}, {"a.png/b", "attachment", OTHER},
  };
  for (const auto& [path, kind, policy_in_tab] : cases) {
    for (const auto& [mode, policy] :
         {std::pair("navigate", policy_in_tab), std::pair("no-cors", std::string(OTHER))}) {
      const http::Headers headers = serving_headers(path, {"GET", http::Target("/"), {{"Sec-Fetch-Mode", mode}}});
      EXPECT_TRUE(headers.find("content-disposition")->starts_with(kind + ';')) << path;
      EXPECT_EQ(headers.find("content-security-policy"), policy) << path;
      EXPECT_EQ(headers.find("x-content-type-options"), "nosniff");
    }
  }
}

TEST(ServedDownloads, FileNamesInHeaders) {
  EXPECT_EQ(content_disposition("été (2)~.jpg", true),
            R"(inline; filename="?t? (2)~.jpg"; filename*=UTF-8''%C3%A9t%C3%A9%20%282%29~.jpg)");
  EXPECT_EQ(content_disposition("a\"b\r\n\\", false),
            R"(attachment; filename="a_b??_"; filename*=UTF-8''a%22b%0D%0A%5C)");
  EXPECT_THROW(thumb_response("picture", thumb_etag("1\r\nSet-Cookie: a=b")), std::invalid_argument);
}

}  // namespace
}  // namespace qv_core::api
