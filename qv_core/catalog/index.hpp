#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/catalog/signature.hpp"
#include "qv_sdk/text/json.hpp"

/// The signed list of the recipes that the core may install for its plug-ins.
namespace qv_core::catalog {

inline constexpr std::size_t MAX_ENVELOPE = 1 << 20;

/// The name of the core's own file beside an installed recipe's files, none of which may have it.
inline constexpr const char* RESERVED = "entry.json";

/// One recipe for one plug-in. Every text that becomes the name of a file or folder is safe as one.
struct Entry {
  std::string plugin;
  std::string entry;  ///< its number, as text; unique for the plug-in
  std::int64_t version = 0;
  std::string level;
  std::optional<std::string> author{};
  std::string required;                        ///< lowest version of the program that it runs on
  std::string id;                              ///< id of the recipe, which is the file "<id>.json"
  std::map<std::string, std::string> files{};  ///< SHA-256 by file name, in lowercase hexadecimal
  qv_sdk::text::JsonObject door{};             ///< what the plug-in is told: the whole entry but for its files
};

struct Index {
  std::int64_t number = 0;  ///< grows with each publication
  std::string published;
  std::vector<Entry> entries;

  /// Returns null if there is none.
  const Entry* find(std::string_view plugin, std::string_view entry) const;
};

/// The index is not accepted. `what()` says why, for the core's log.
class IndexRefused : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Returns the index inside an envelope that one of `keys` has signed. Doesn't parse the index before its signature is
/// verified. Throws IndexRefused. Takes some milliseconds, and more for an envelope that somebody has forged, so call
/// it on the pool.
Index open_index(std::string_view envelope, const std::vector<RsaPublicKey>& keys);

}  // namespace qv_core::catalog
