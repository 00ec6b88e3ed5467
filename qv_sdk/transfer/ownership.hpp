#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/transfer/version.hpp"

/// What a pump learns from the core about its destination folder, where other projects may put files, too. Both ends of
/// the pipe use these forms.
namespace qv_sdk::transfer {

/// What a pump has to know of the destination.
struct DestinationFacts {
  bool is_shared = false;  ///< other projects put their files in it, or in one above or below it
  NameRules rules{};       ///< of its disk
  std::string mount{};     ///< see `platform::mount_of`

  text::JsonObject to_json() const;
  static DestinationFacts from_json(const text::Json& form);
};

/// What speaks for a file being an item's, as far as nobody has it on record.
enum class Evidence {
  NONE,         ///< the item only looks for its file
  UNSURE_NAME,  ///< the file has the name that the item is to get, but another may be to get the same
  NAME,
  BYTES,
};
constexpr auto texts_of(Evidence) { return std::to_array<std::string_view>({"none", "unsure_name", "name", "bytes"}); }

/// What a pump asks about a name in the destination, for an item that wants it.
struct NameRequest {
  std::string key;
  std::string name;
  bool is_there = false;               ///< a file has the name
  bool is_whole = false;               ///< all of the item's file is here, and gets its name next
  Evidence evidence = Evidence::NAME;  ///< about the file that is there

  text::JsonObject to_json() const;
  static NameRequest from_json(const text::Json& form);
};

/// Whose a name in the destination is, for an item that wants it. If several items have it on record, the highest of
/// these values counts.
///
/// |          | if the name is free, a new file | a file that has the name is the item's                      |
/// |----------|---------------------------------|-------------------------------------------------------------|
/// | NOBODY   | gets it                         | if no other file is to get the name, or the bytes agree     |
/// | NAMESAKE | gets the next number            | if the bytes agree                                          |
/// | ITSELF   | gets it                         | unless it is to be refreshed, and the person has changed it |
/// | ANOTHER  | gets the next number            | never                                                       |
///
/// With `OnExisting::BOTH`, no file that was there is the item's.
enum class Owner {
  NOBODY,
  NAMESAKE,  ///< an item of another project, with the same key but another address: it may be the same file
  ITSELF,    ///< other projects may have the same file on record
  ANOTHER,
};
constexpr auto texts_of(Owner) { return std::to_array<std::string_view>({"nobody", "namesake", "itself", "another"}); }

/// A file that another project has under the same key as an item.
struct SameKey {
  std::string name;
  std::int64_t size = 0;          ///< on record
  bool has_same_address = false;  ///< so it is the same file
};

/// What the core says of a name in the destination.
struct Ownership {
  Owner owner = Owner::NOBODY;
  bool was_fetched = false;            ///< the file that has it was fetched by some item, and isn't the person's own
  std::vector<std::int64_t> sizes{};   ///< that downloads have left it with, as far as its owners have that on record
  std::optional<Version> version{};    ///< that it was then, if it has come from the item's address
  std::optional<SameKey> elsewhere{};  ///< not at that name
  bool has_live_neighbours = false;    ///< other projects may fetch the same file at this moment

  /// Returns whether the item may put a new file there, if the name is free or the person wants a newer version.
  bool may_be_taken() const { return owner == Owner::NOBODY || owner == Owner::ITSELF; }

  /// Returns whether the file is as any of its owners has left it.
  bool knows(const platform::File::Status& file) const;

  text::JsonObject to_json() const;

  /// What can't be read belongs to another: nobody loses a file then.
  static Ownership from_json(const text::Json& form);
};

}  // namespace qv_sdk::transfer
