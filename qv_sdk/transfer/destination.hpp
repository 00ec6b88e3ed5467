#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/support/claims.hpp"
#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/ledger.hpp"

/// Which name a file gets in the destination folder, where others keep files too. Nothing of theirs is written to,
/// removed or replaced, but for a file that the person wants refreshed.
namespace qv_sdk::transfer {

/// What the person wants where a name is taken by a file that no item holds.
enum class OnExisting { RECOGNISE, REFRESH, BOTH };
constexpr auto texts_of(OnExisting) { return std::to_array<std::string_view>({"recognise", "refresh", "both"}); }

/// Whether there is anything to fetch.
enum class Arrival {
  AWAITED,
  LANDED,      ///< an earlier run has brought the file, and was ended before it could say so
  RECOGNISED,  ///< somebody else's file passes for it
};

/// A path as a mere text. To copy a std::filesystem::path takes an allocation for each folder in it, and thousands of
/// files may wait with one.
using PathText = std::filesystem::path::string_type;

/// Held by whoever is about to put a file there.
using Claim = Claims<PathText>::Claim;

/// Where a file will lie. No other transfer of the pump gets the same place for as long as this one is held.
struct Place {
  Trace trace;    ///< the same in names
  PathText part;  ///< the real paths, right for writing
  PathText target;
  std::optional<platform::File::Status> begun{};     ///< our own partial file, if there is one
  std::optional<platform::File::Status> standing{};  ///< what has the name: this file, or one that it may replace
  Arrival arrival = Arrival::AWAITED;
  Claim claim{};
};

/// What the partial file of a name is called. Long names are cut for it.
std::string part_of(std::string_view name);

/// The name in the destination folder of what is left of a file that the core doesn't have: a part, or all of it.
/// Nothing if neither is there, and if both are: the part may be a browser's by now, which gives such names too.
std::optional<std::string> leftover_of(const std::filesystem::path& root, const Trace& trace);

class PartFile;

/// Belongs to the loop's thread, and does its work on the disk in the pool.
class Destination {
 public:
  static constexpr std::int64_t MOST_NUMBERS = 100'000;  ///< that tell files of one name apart

  /// Answers whether a name belongs to another item than this one, as the core knows them. It may block, and fail.
  using IsHeldByAnother = std::function<bool(const std::string& key, const std::string& name)>;

  struct Rules {
    OnExisting on_existing = OnExisting::RECOGNISE;
    bool has_earlier_files = false;  ///< whether items may hold names that are missing from the disk
    bool is_shared = false;          ///< whether some of them may be other projects'
  };

  Destination(std::filesystem::path root, Rules rules, std::shared_ptr<Ledger> ledger,
              IsHeldByAnother is_held_by_another, loop::Pool& pool);

  const Rules& rules() const { return rules_; }

  /// Keeps the names of what an earlier run has left for the files that they belong to: the core may not have heard of
  /// them. If a file is whole and the core `knows` its key, there is nothing left to continue. This waits for the disk,
  /// and is called before any other file has a place.
  void keep_names(const std::function<bool(const std::string& key)>& knows);

  /// The place where an earlier attempt or run has left the file. It counts only if the same name was planned, when
  /// that is known by now; else what was left is removed.
  awaitable<std::optional<Place>> left_of(std::string key, std::optional<std::string> planned = {});

  /// That, or else a new place: the name itself, or "name (2).jpg" if it is taken. Throws work::PermanentError when the
  /// name leads out of the folder or no number is free.
  awaitable<Place> place_for(std::string key, std::string planned);

  /// The place of a file that the project has already, at exactly that name. Nothing when it isn't there. Throws
  /// work::PermanentError when somebody else's partial file stands beside it, or another project has it on record, too.
  awaitable<std::optional<Place>> place_of_own(std::string key, std::string name);

  /// Gives the file another name, since somebody has taken this one meanwhile. The partial file stays where it is.
  awaitable<void> rename(std::string key, Place& place);

  /// The real path of a name that nothing has, or an empty one. For any thread that may wait for the disk.
  PathText free_target(const std::string& name) const;

  /// The place of a new file at a name that was free a while ago. Nothing if another transfer has it by now, or has
  /// left something there. What else may have taken it will show when the file is begun, or gets its name.
  std::optional<Place> place_at(const std::string& planned, PathText target);

  /// For the file's bytes, after the first `kept` of what was begun there.
  std::shared_ptr<PartFile> open(std::string key, const Place& place, std::int64_t kept) const;

  /// Removes our partial file, if there is one.
  awaitable<void> discard(std::string key, Place place);

 private:
  awaitable<bool> is_held_by_another(std::string key, std::string name);
  awaitable<Place> next_place(std::string key, std::string planned, bool takes_standing);

  const std::filesystem::path root_;
  const Rules rules_;
  const std::shared_ptr<Ledger> ledger_;
  const IsHeldByAnother ask_core_;
  loop::Pool& pool_;
  CountingGate questions_{8};  ///< each takes a thread of the pool until the core has answered
  Claims<PathText> claims_;
  std::map<std::string, Claim, std::less<>> kept_;    ///< by the keys of their files
  std::map<std::string, std::int64_t> next_numbers_;  ///< of the names that were taken, so that none is tried again
};

}  // namespace qv_sdk::transfer
