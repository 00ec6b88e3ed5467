#pragma once

#include <filesystem>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::api {

/// The interface's built files. It is one page that draws every screen itself, so a path with no file behind it is
/// answered with that page; but not one with an extension, or a broken build would look like one that does nothing.
class SpaFiles {
 public:
  /// Throws std::runtime_error unless it is a folder: a core that shows nothing should not seem to have started.
  explicit SpaFiles(std::filesystem::path folder);

  awaitable<http::Response> answer(const http::Request& request, loop::Pool& pool) const;

 private:
  std::filesystem::path folder_;
};

}  // namespace qv_core::api
