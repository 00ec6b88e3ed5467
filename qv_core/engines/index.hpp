#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/packaging/version.hpp"
#include "qv_sdk/text/dates.hpp"

/// What a Python package index offers of an engine (PEP 691 and 700), and which of it may be installed.
namespace qv_core::engines {

/// The environment variable that names another index than the public one.
inline constexpr const char* INDEX_URL_ENV = "QV_PYPI_URL";

struct WheelFile {
  std::string url;
  std::string sha256;  ///< in lowercase
  qv_sdk::packaging::Version version;
  qv_sdk::text::Instant uploaded_at;
  bool yanked = false;
  std::optional<std::string> requires_python{};
  bool pure = false;  ///< whether it runs on any Python 3 and any system
  std::optional<std::int64_t> size{};
};

/// The wheels that the index has of one package, in its order.
struct Listing {
  std::vector<WheelFile> files;
};

/// The index can't be reached, or its response can't be read. It may still have the package.
class IndexUnreachable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class PackageNotListed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the address of the index, without a "/" at its end.
std::string index_url();

/// Asks the index for a package's wheels. Leaves out those of which the index doesn't say enough. Throws
/// IndexUnreachable and PackageNotListed.
awaitable<Listing> fetch_listing(qv_sdk::http::Client& client, loop::ThreadPool& pool, std::string index,
                                 std::string package);

/// Parses the response of the index for a package. `url` is the address that it came from, to which its links may be
/// relative. Throws http::RequestError if it isn't a listing.
Listing read_listing(std::string body, std::string_view package, const std::string& url);

struct Wanted {
  qv_sdk::EngineChannel channel{};
  std::string floor;                    ///< the version that the plug-in ships; only newer ones are wanted
  std::optional<std::string> active{};  ///< the version in use, if it is another; only newer ones are wanted
  std::vector<std::string> rejected{};  ///< versions
  qv_sdk::text::Instant now{};
};

/// Returns the file of the newest version that is wanted, or `std::nullopt` if there is none. Files that were uploaded
/// less than a day ago don't count: a release that was a mistake, or somebody else's, is mostly found out by then.
/// Throws InvalidVersion if `floor` or `active` isn't a version.
std::optional<WheelFile> newest(const Listing& listing, const Wanted& wanted);

/// Returns whether the index still lists the file with this hash, and hasn't yanked it.
bool offered(const Listing& listing, std::string_view sha256);

}  // namespace qv_core::engines
