#pragma once

#include <filesystem>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::api {

/// Serves the interface's built files. The interface is one page that draws every screen itself, so a path without a
/// file gets that page. A path with an extension doesn't, otherwise a broken build would look like one that does
/// nothing.
class SpaFiles {
 public:
  /// Throws std::runtime_error unless `folder` is a folder: a core that shows nothing should not seem to have started.
  explicit SpaFiles(std::filesystem::path folder);

  awaitable<http::Response> answer(const http::Request& request, loop::Pool& pool) const;

 private:
  std::filesystem::path folder_;
};

}  // namespace qv_core::api
