#pragma once

#include <optional>
#include <stdexcept>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"

namespace qv_core::catalog {

/// What has come can't be what was asked for.
class Damaged : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The service that publishes the catalogue. Nothing here looks into what it sends. All of it throws http::Failure and
/// Damaged.
class CatalogService {
 public:
  struct Envelope {
    std::string bytes{};
    std::optional<std::string> etag{};
  };

  CatalogService(qv_sdk::http::Client& client, std::string base_url)
      : client_(client), base_url_(std::move(base_url)) {}

  /// The index in its envelope, or nothing while it is still the one with this tag.
  awaitable<std::optional<Envelope>> index(std::optional<std::string> etag) const;

  /// A file of an entry, which the service and the program's own copy of the catalogue keep at `file_path`.
  awaitable<std::string> file(std::string entry, std::string sha256, std::string name) const;

 private:
  qv_sdk::http::Client& client_;
  std::string base_url_;
};

/// "files/17/<hash>"
std::string file_path(std::string_view entry, std::string_view sha256);

/// The address of the service. Empty when neither the environment nor the build names one.
std::string catalog_url();

}  // namespace qv_core::catalog
