#pragma once

#include <zlib.h>

#include <memory>
#include <string>

namespace qv_sdk::http {

/// Decodes a body with the Content-Encoding gzip while it arrives. Each step gives a piece of limited size, however
/// much a few bytes may stand for.
class Gunzip {
 public:
  Gunzip();

  /// Takes what has arrived next. All that came before must have been decoded.
  void add(std::string encoded);

  /// The next piece, or nothing until more is added. Throws Failure for what isn't gzip.
  std::string next();

  /// Whether all that was added has come to its proper end.
  bool is_complete() const { return is_complete_; }

 private:
  struct End {
    void operator()(z_stream* stream) const;
  };

  std::unique_ptr<z_stream, End> stream_;
  std::string encoded_;  ///< the stream reads from here
  bool is_complete_ = true;
};

}  // namespace qv_sdk::http
