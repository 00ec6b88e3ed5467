#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/transfer/copy_numbers.hpp"
#include "qv_sdk/transfer/earlier_files.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/leftovers.hpp"
#include "qv_sdk/transfer/place.hpp"
#include "qv_sdk/transfer/planned_names.hpp"

/// Which name a file gets in the destination folder, where others keep files, too. Their files are never changed,
/// removed or replaced, except for one that the person wants refreshed.
namespace qv_sdk::transfer {

/// What to do if a file that no item holds has the name: take it for the wanted one, fetch a newer one in its place, or
/// keep both. The person chooses.
enum class OnExisting { RECOGNISE, REFRESH, BOTH };
constexpr auto texts_of(OnExisting) { return std::to_array<std::string_view>({"recognise", "refresh", "both"}); }

/// What the core has on record of a file that the project has.
struct RecordedFile {
  std::string name;
  std::string url{};  ///< from which its latest version has come
  std::optional<std::int64_t> size{};
  std::optional<Version> version{};
};

class PartFile;

/// Finds the places of a pump's files, and keeps them apart. Belongs to the loop's thread, and does its work on the
/// disk in the pool.
class Destination {
 public:
  static constexpr std::int64_t MAX_NUMBERS = 100'000;  ///< that are tried in "name (2).jpg"

  /// Returns whose the name is. Unless it is another's, no deletion of another project removes that file from then on,
  /// nor one that is to replace a file which another project misses. A deletion may have done so a moment ago. May
  /// block, and throw.
  using ReserveName = std::function<Ownership(const NameRequest& request)>;

  struct Rules {
    OnExisting on_existing = OnExisting::RECOGNISE;
    bool has_earlier_files = false;  ///< whether items may hold names that are missing from the disk
    bool is_shared = false;          ///< whether other projects put files into the folder, too
    NameRules names{};               ///< of the folder's disk
    PathText mount{};                ///< see `platform::mount_of`

    /// Whether a file that was there before may be taken for the wanted one, or replaced by it.
    bool may_use_existing() const {
      switch (on_existing) {
        case OnExisting::RECOGNISE:
        case OnExisting::REFRESH:
          return true;
        case OnExisting::BOTH:
          return false;
      }
    }

    /// Whether a newer version replaces a file that is there, also one that the project has fetched itself.
    bool refreshes() const {
      switch (on_existing) {
        case OnExisting::REFRESH:
          return true;
        case OnExisting::RECOGNISE:
        case OnExisting::BOTH:
          return false;
      }
    }
  };

  Destination(std::filesystem::path root, Rules rules, std::shared_ptr<Ledger> ledger, ReserveName reserve_name,
              loop::ThreadPool& pool);

  const Rules& rules() const { return rules_; }

  /// Returns the path as the disk will keep it, with each name cut to the length that it takes.
  std::string fitted(std::string_view path) const;

  /// Returns the same text for all planned paths that lead to one file.
  std::string folded(std::string_view path) const { return rules_.names.fold(fitted(path)); }

  /// By what `folded` returns. Also knows the names from `place_for`.
  PlannedNames& planned_names() { return planned_names_; }

  /// Reserves the names of what earlier runs have left for the files that they belong to: the core may not have heard
  /// of them. Forgets the traces of files that are gone, and of whole ones whose keys the core `knows`. Blocks on the
  /// disk. What can't be examined keeps its trace, and fails when its turn comes. Must be called before any file gets a
  /// place.
  void reserve_leftovers(const std::function<bool(const std::string& key)>& knows);

  // Every place that these functions return has been judged: its `ExistingFile` says whether the person has changed it.

  /// Returns the place where an earlier attempt or run has left the file, if it can go on there. Otherwise removes what
  /// was begun of it, which must never replace the work of the person, and returns `std::nullopt`. What was left under
  /// another planned name doesn't count, and is removed, too.
  awaitable<std::optional<Place>> place_to_resume(std::string key, std::optional<std::string> planned = {});

  /// Returns the place of a file that an earlier run has landed before it was killed, so that the core hasn't heard of
  /// it. Otherwise removes what was begun of it, and returns `std::nullopt`.
  awaitable<std::optional<Place>> place_if_landed(std::string key);

  /// Returns what `place_to_resume` does, or the place of a file that was there before and is known to be this one.
  /// Else returns a new place: the planned name, or "name (2).jpg" if that is taken or the `CopyNumber` says so. Throws
  /// work::PermanentError if the name leads out of the folder or no number is free.
  ///
  /// A file that nobody has on record is known by its name, if no other file is to get that and none stands beside it
  /// that has the name with a number. As long as this isn't clear, the place is UNDECIDED. If it never will be, since
  /// the plug-in has failed before it had named all files, size and beginning have to agree, too.
  awaitable<Place> place_for(std::string key, std::string planned, CopyNumber copy = {});

  /// Does the same with the file's own `CopyNumber`, whose planned name may have changed since it was submitted.
  awaitable<Place> place_for(const Wanted& file, std::string planned);

  /// Returns whether there may be a file that is this one, though its name tells too little: it was there before, and
  /// has the planned name with another number, or another project has it under the same key.
  bool may_exist(const Place& place) const;

  /// Returns the names of those that have this size, and begin with the same bytes by their `hash_of_beginning`.
  awaitable<std::vector<std::string>> find_similar(const Place& place, std::int64_t size, std::size_t beginning);

  /// Returns the place of the first of these files that has the size and bytes of this one, and that the item can have.
  /// Until the partial file `is_whole`, only returns one that its beginning proves to be the same, or that has the name
  /// which the site has chosen, too.
  awaitable<std::optional<Place>> find_same_file(std::string key, const Place& place, std::vector<std::string> names,
                                                 bool is_whole);

  /// Returns the place of a file that the project has already, at exactly that name, or `std::nullopt` if it isn't
  /// there. Throws work::PermanentError if another project has that name on record for another file.
  awaitable<std::optional<Place>> place_on_record(std::string key, RecordedFile file);

  // For a file that is whole, and still under the name of its partial file.

  /// Asks once more whose the name is, if other projects may have fetched something meanwhile. Changes `place` to
  /// another name if one of them has got this one on record, even if its file is gone by now. Returns the same file if
  /// one has it under another name. Waits if one is just giving that its name. From then on, others wait for this one.
  awaitable<std::optional<SameKey>> confirm_name(std::string key, Place& place);

  /// Returns whether the existing file `name` is this one: the bytes agree, or another project has fetched it. Then
  /// `place` is that of the existing file, which is RECOGNISED. Another version of it only counts without `by_bytes`.
  awaitable<bool> recognise(std::string key, Place& place, std::string name, bool by_bytes);

  /// Changes `place` to another name, since somebody has taken this one meanwhile.
  awaitable<void> rename(std::string key, Place& place);

  /// Removes a file that the plug-in drops. If an earlier run has landed it, another project may have it on record by
  /// now, and it stays.
  awaitable<void> remove_landed(std::string key, const Place& place);

  /// Gives back a place in which nothing was begun. Another file may get its number.
  void release_number(const Place& place);

  /// What can be seen of a planned name while no item has a file on record.
  struct NamePreview {
    PathText free_target{};     ///< the real path, if nothing has the name or the next number of it
    bool is_undecided = false;  ///< the place would be UNDECIDED, unless another file is to get the name
  };

  /// Thread-safe. Blocks on the disk.
  NamePreview preview(const std::string& planned) const;

  /// Returns the place of a new file at a name that was free a while ago, or `std::nullopt` if another transfer has it
  /// by now or has left something there. If somebody else has taken it, that shows when the file is begun or gets its
  /// name.
  std::optional<Place> place_at(std::string_view planned, PathText target);

  /// Returns the writer of the file's bytes, which goes on after the first `kept` bytes of the partial file.
  std::shared_ptr<PartFile> open(std::string key, const Place& place, std::int64_t kept) const;

  /// Removes the partial file, if there is one, and its trace. If the disk refuses that, though it takes new files, the
  /// old one stays, and the place gets another name for the next.
  awaitable<void> discard(std::string key, Place& place);

 private:
  struct Candidate;
  struct NameClues;

  /// What is known of the names that came of one planned name.
  struct Numbers {
    std::int64_t next = 1;   ///< to try, unless a `CopyNumber` says otherwise
    bool may_exist = false;  ///< files that were there before may belong to any item with this name
  };

  awaitable<std::optional<Place>> find_leftover(std::string key, std::optional<std::string> planned = {});
  awaitable<std::pair<Ownership, FilesOnDisk>> reserve_name(NameRequest request);
  awaitable<Candidate> examine(std::string key, std::string name, bool may_use_existing, Evidence evidence);
  awaitable<NameClues> clues_of(std::string planned, CopyNumber copy);
  bool claim(Candidate& candidate);
  Claim try_claim(const PathText& target) { return claims_.try_claim(rules_.names.fold(target)); }
  Place with_safe_part(Place place) const;
  bool may_have_other_number(const Place& place) const;
  std::int64_t next_number(const std::string& name) const;
  awaitable<std::pair<std::int64_t, std::int64_t>> first_numbers(std::string planned, CopyNumber copy);
  awaitable<Place> next_place(std::string key, std::string planned, CopyNumber copy, bool may_use_existing);

  const std::filesystem::path root_;
  const Rules rules_;
  const std::shared_ptr<Ledger> ledger_;
  const ReserveName reserve_name_;
  loop::ThreadPool& pool_;
  CountingGate reserve_limit_{32};  ///< each takes a thread of the pool until the core has answered
  Claims<PathText> claims_;
  std::map<std::string, Claim, std::less<>> leftover_claims_;  ///< of `reserve_leftovers`, by the keys of the files
  EarlierFiles earlier_;
  std::map<std::string, Numbers> numbers_;  ///< by planned names that were taken, or that several files have
  PlannedNames planned_names_;
  CopyNumbers copy_numbers_{planned_names_};
};

}  // namespace qv_sdk::transfer
