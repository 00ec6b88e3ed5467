#pragma once

#include <string_view>

#include "qv_sdk/http/client.hpp"

namespace qv_sdk::http {

/// The status and the headers of an answer, which are made of its lines as they come.
class AnswerHead {
 public:
  /// Takes a line with its end. Lines behind the last one of the headers are trailers, and change nothing.
  void parse_line(std::string_view line);

  /// Whether it is whole. One that only asks to wait for another doesn't count.
  bool is_whole() const { return is_whole_; }

  int status() const { return status_; }
  const Headers& headers() const { return headers_; }

  /// Whether nothing but the end of the connection tells the end of the body.
  bool leaves_end_open() const;

 private:
  void begin(std::string_view status_line);
  void add(std::string_view header);

  bool is_http_1_ = false;
  int status_ = 0;
  Headers headers_;
  bool is_whole_ = false;
};

}  // namespace qv_sdk::http
