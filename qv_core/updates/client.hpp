#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::updates {

/// A version of the program that the feed offers, in the feed's own words. All but the version may be empty.
struct UpdateInfo {
  std::string version;
  std::string release_date{};
  std::string url{};  ///< where to get it
  std::string notes_url{};
  bool critical = false;

  /// Returns `std::nullopt` if no version is named.
  static std::optional<UpdateInfo> from_dict(const qv_sdk::text::Json& dict);
  qv_sdk::text::JsonObject as_dict() const;

  bool operator==(const UpdateInfo&) const = default;
};

struct CheckResult {
  bool reached = false;  ///< whether the feed has sent any response, even an error
  std::optional<UpdateInfo> info{};
};

/// Asks the makers' feed for the newest version. The address contains all that the feed is told: this version, the kind
/// of machine, and, until it has responded once, that the installation is new. So the feed can count installations, and
/// track none.
class UpdateClient {
 public:
  UpdateClient(qv_sdk::http::Client& client, std::string_view base_url);

  /// Never throws because of the network or the feed's response.
  awaitable<CheckResult> latest(bool is_new_installation) const;

 private:
  qv_sdk::http::Client& client_;
  const std::string address_;
};

/// Returns the address of the feed, or an empty text if neither the environment nor the build names one.
std::string feed_url();

}  // namespace qv_core::updates
