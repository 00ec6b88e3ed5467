#pragma once

#include <zlib.h>

#include <memory>
#include <string>

namespace qv_sdk::http {

/// Decodes a body with the Content-Encoding gzip while it arrives, in pieces of limited size: a few bytes may stand for
/// very many.
class Gunzip {
 public:
  Gunzip();

  /// Adds the bytes that have arrived next. `next` must have returned "" before.
  void add(std::string encoded);

  /// Returns the next decoded piece, or "" until more is added. Throws RequestError for what isn't gzip.
  std::string next();

  /// Returns whether all that was added has come to its proper end.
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
