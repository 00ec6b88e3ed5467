#pragma once

#include <optional>
#include <stdexcept>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"

namespace qv_core::catalog {

/// The data that has arrived isn't what was asked for.
class DamagedDownload : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// A client of the service that publishes the catalogue. It doesn't check what the service sends. Every function throws
/// http::RequestError, and DamagedDownload for a response that is too large.
class CatalogClient {
 public:
  struct Envelope {
    std::string bytes{};
    std::optional<std::string> etag{};
  };

  CatalogClient(qv_sdk::http::Client& client, std::string base_url) : client_(client), base_url_(std::move(base_url)) {}

  /// Returns the index in its envelope, or `std::nullopt` if the service still has the one with this ETag.
  awaitable<std::optional<Envelope>> index(std::optional<std::string> etag) const;

  /// Returns the content of an entry's file. `name` is for messages only.
  awaitable<std::string> file(std::string entry, std::string sha256, std::string name) const;

 private:
  qv_sdk::http::Client& client_;
  std::string base_url_;
};

/// Returns the path of a file, such as "files/17/<hash>", both at the service and in the catalogue that ships with the
/// program.
std::string file_path(std::string_view entry, std::string_view sha256);

/// Returns the address of the service, which is empty if neither the environment nor the build names one.
std::string catalog_url();

}  // namespace qv_core::catalog
