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

/// The core's own file beside the files of an installed recipe, which none of those may be called.
inline constexpr const char* RESERVED = "entry.json";

/// One recipe for one plug-in. Whatever becomes the name of a file or folder is safe to use as one.
struct Entry {
  std::string plugin;
  std::string entry;  ///< its number, as text; unique for the plug-in
  std::int64_t version = 0;
  std::string level;
  std::optional<std::string> author{};
  std::string required;                        ///< the lowest version of the program that it runs on
  std::string id;                              ///< of the recipe, which is the file "<id>.json"
  std::map<std::string, std::string> files{};  ///< the SHA-256 of each, in small hexadecimal digits
  qv_sdk::text::JsonObject door{};             ///< what the plug-in is told: all of the entry but its files
};

struct Index {
  std::int64_t number = 0;  ///< grows with each publication
  std::string published;
  std::vector<Entry> entries;

  /// Null when there is none.
  const Entry* find(std::string_view plugin, std::string_view entry) const;
};

/// `what()` says why, for the core's log.
class IndexRefused : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The index inside an envelope that one of the keys has signed. Nothing of it is read before that is sure. Throws
/// IndexRefused. This takes some milliseconds, and more for what a stranger has made up: it is work for the pool.
Index open_index(std::string_view envelope, const std::vector<RsaPublicKey>& keys);

}  // namespace qv_core::catalog
