#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/claims.hpp"
#include "qv_sdk/transfer/ledger.hpp"
#include "qv_sdk/transfer/ownership.hpp"
#include "qv_sdk/transfer/version.hpp"

namespace qv_sdk::transfer {

/// A path as plain text. Copying a std::filesystem::path allocates memory for each folder in it, and thousands of files
/// may wait with one.
using PathText = std::filesystem::path::string_type;

/// Reserves a path for one transfer until it is destroyed. Null if another transfer has it.
using Claim = Claims<PathText>::Claim;

/// Whether a file is there already.
enum class Presence {
  TO_FETCH,    ///< it isn't, or a newer version may replace it
  LANDED,      ///< an earlier run has fetched it, but ended before the core heard of it
  RECOGNISED,  ///< the existing file is taken for it
  LEFT_ALONE,  ///< the person has changed the existing file, so that stays
  UNDECIDED,   ///< the existing file may be this one, or another that is to get the same name
};

/// A file that has the name which an item is to get.
struct ExistingFile {
  platform::File::Status file;
  bool was_fetched = false;          ///< by some item, so it isn't the person's own
  bool is_changed = false;           ///< by the person, since a download has left it
  std::optional<Version> version{};  ///< that a download has left
  std::string url{};                 ///< the address that has this version

  std::int64_t size() const { return static_cast<std::int64_t>(file.size); }
};

/// Where a file will be. No other transfer of the pump gets the same place while this one exists.
struct Place {
  Trace trace;    ///< the same place, as names in the destination folder
  PathText part;  ///< the real paths, for writing
  PathText target;
  std::optional<std::int64_t> begun{};     ///< the size of our own partial file, if there is one
  std::optional<ExistingFile> existing{};  ///< this file, or one that it may replace
  Presence presence = Presence::TO_FETCH;
  bool is_on_record = false;  ///< the project has the file, at exactly that name
  Claim claim{};
  bool has_live_neighbours = false;  ///< as in `Ownership`

  // For `Destination::find_same_file`.
  std::int64_t number = 1;  ///< in "name (2).jpg"
  std::optional<SameKey> elsewhere{};
  std::string likely{};  ///< the name of a file that is this one if their sizes and beginnings agree
};

}  // namespace qv_sdk::transfer
