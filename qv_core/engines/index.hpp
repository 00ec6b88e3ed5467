#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/packaging/version.hpp"
#include "qv_sdk/text/dates.hpp"

/// What a Python package index offers of an engine (PEP 691 and 700), and which of it may be taken.
namespace qv_core::engines {

/// Names another index than the public one.
inline constexpr const char* INDEX_URL_ENV = "QV_PYPI_URL";

struct WheelFile {
  std::string url;
  std::string sha256;  ///< in small letters
  qv_sdk::packaging::Version version;
  qv_sdk::text::Instant uploaded_at;
  bool yanked = false;
  std::optional<std::string> requires_python{};
  bool pure = false;  ///< it is for any Python 3 on any system
  std::optional<std::int64_t> size{};
};

/// The wheels that the index has of one package, in its order.
struct Listing {
  std::vector<WheelFile> files;
};

/// It can't be asked, or its answer is none. That is another thing than an empty listing.
class IndexUnreachable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class PackageNotListed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The address of the index, without a "/" at its end.
std::string index_url();

/// Throws IndexUnreachable and PackageNotListed. A file of which the index doesn't say enough is left out.
awaitable<Listing> fetch_listing(qv_sdk::http::Client& client, loop::Pool& pool, std::string index,
                                 std::string package);

/// The answer from `url`, whose links may be relative to that. Throws http::Failure for what is no listing.
Listing read_listing(std::string body, std::string_view package, const std::string& url);

struct Wanted {
  qv_sdk::EngineChannel channel{};
  std::string floor;                    ///< only what is newer than this,
  std::optional<std::string> active{};  ///< and than this
  std::vector<std::string> rejected{};  ///< versions
  qv_sdk::text::Instant now{};
};

/// The file of the newest version that may be taken. It has been there for a day: a release that was a mistake, or
/// somebody else's, is mostly found out by then. Throws InvalidVersion.
std::optional<WheelFile> newest(const Listing& listing, const Wanted& wanted);

/// Whether the index still stands by the very file with this hash.
bool offered(const Listing& listing, std::string_view sha256);

}  // namespace qv_core::engines
