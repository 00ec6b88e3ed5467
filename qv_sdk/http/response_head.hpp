#pragma once

#include <string_view>

#include "qv_sdk/http/client.hpp"

namespace qv_sdk::http {

/// The status and the headers of a response, parsed line by line as they come.
class ResponseHead {
 public:
  /// `line` may have its line break. Lines after the headers are trailers, and are ignored.
  void parse_line(std::string_view line);

  /// Returns whether all headers of the final response are here. Interim responses (1xx) don't count.
  bool is_whole() const { return is_whole_; }

  int status() const { return status_; }
  const Headers& headers() const { return headers_; }

  /// Returns whether only the end of the connection marks the end of the body.
  bool ends_with_connection() const;

 private:
  void begin(std::string_view status_line);
  void add(std::string_view header);

  bool is_http_1_ = false;
  int status_ = 0;
  Headers headers_;
  bool is_whole_ = false;
};

}  // namespace qv_sdk::http
