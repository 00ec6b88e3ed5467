#include "qv_sdk/http/gunzip.hpp"

#include <new>

#include "qv_sdk/http/client.hpp"

namespace qv_sdk::http {
namespace {

constexpr std::size_t PIECE_SIZE = 256 << 10;

constexpr int GZIP_ONLY = 16;  // added to the size of the window, it allows no other format

}  // namespace

void Gunzip::End::operator()(z_stream* stream) const {
  inflateEnd(stream);
  delete stream;
}

Gunzip::Gunzip() : stream_(new z_stream{}) {
  if (inflateInit2(stream_.get(), MAX_WBITS + GZIP_ONLY) != Z_OK) {
    throw std::bad_alloc();
  }
}

void Gunzip::add(std::string encoded) {
  encoded_ = std::move(encoded);
  stream_->next_in = reinterpret_cast<Bytef*>(encoded_.data());
  stream_->avail_in = static_cast<uInt>(encoded_.size());
  is_complete_ = false;
}

std::string Gunzip::next() {
  std::string piece(PIECE_SIZE, '\0');
  stream_->next_out = reinterpret_cast<Bytef*>(piece.data());
  stream_->avail_out = PIECE_SIZE;
  int result = Z_OK;
  while (result != Z_BUF_ERROR && stream_->avail_out > 0) {  // that error only means that there is nothing left to do
    result = inflate(stream_.get(), Z_NO_FLUSH);
    if (result == Z_STREAM_END) {
      inflateReset(stream_.get());  // another part may follow
    } else if (result != Z_OK && result != Z_BUF_ERROR) {
      throw RequestError(ErrorKind::TRUNCATED, "its gzip encoding is damaged");
    }
    if (result != Z_BUF_ERROR) {
      is_complete_ = result == Z_STREAM_END;
    }
  }
  piece.resize(PIECE_SIZE - stream_->avail_out);
  return piece;
}

}  // namespace qv_sdk::http
