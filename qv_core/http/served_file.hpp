#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_core::http {

/// An open file on its way to a client. Its length and its validators are those of the bytes that are sent, even if
/// another file has its name by then.
class ServedFile {
 public:
  /// Returns `std::nullopt` unless a regular file is there. Throws std::filesystem::filesystem_error if it can't be
  /// opened. Blocks on the disk, so call it in the pool.
  static std::optional<ServedFile> open(const std::filesystem::path& path);

  std::string etag() const;

  /// Returns the first bytes, at most `max_bytes`. Blocks.
  std::string read_beginning(std::size_t max_bytes) const { return file_->read(0, max_bytes); }

  /// Returns whether the request's validators say that the client has this very file.
  bool is_unchanged(const Request& request) const;

  /// Returns the file with its type and its validators, or the one range of its bytes that the request asks for, or
  /// status 416 if the file has no such bytes. `pool` reads the file, and must outlive the sending.
  Response response(const Request& request, std::string_view media_type, loop::ThreadPool& pool) const;

 private:
  explicit ServedFile(qv_sdk::platform::File file);

  std::chrono::sys_seconds modified() const;

  std::shared_ptr<const qv_sdk::platform::File> file_;
  qv_sdk::platform::File::Status status_;
};

/// Returns whether the request's If-None-Match names the entity tag.
bool matches_etag(const Request& request, std::string_view etag);

}  // namespace qv_core::http
