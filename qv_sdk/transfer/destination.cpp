#include "qv_sdk/transfer/destination.hpp"

#include <algorithm>
#include <iterator>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/contents.hpp"
#include "qv_sdk/transfer/leftovers.hpp"
#include "qv_sdk/transfer/part_file.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;

/// Returns whether two files with such a name, one size and one beginning are the same. That holds for what is
/// compressed as far as it goes. Scans, archives and films with a fixed rate often have a size and a beginning in
/// common.
bool is_told_by_beginning(std::string_view name) {
  constexpr auto KINDS = std::to_array<std::string_view>(
      {"avif", "gif", "heic", "jpeg", "jpg", "m4v", "mkv", "mp4", "png", "webm", "webp"});
  return std::ranges::binary_search(KINDS, extension_of(name));
}

/// Returns whether the file `name` has this size and the bytes of the partial file. Without a `size`, that is whole.
bool holds(const fs::path& root, const std::string& name, const fs::path& part, std::optional<std::int64_t> size) {
  try {
    const fs::path path = real_path_of(root, name);
    const auto file = platform::status_of(path);
    const auto ours = platform::status_of(part);
    const bool has_size = file && ours && file->is_regular && std::cmp_equal(file->size, size.value_or(ours->size));
    return has_size && agree(part, path);
  } catch (const std::runtime_error&) {  // a link leads elsewhere by now, or the file can't be read
    return false;
  }
}

/// Judges an existing file by what is on record of it.
ExistingFile judged(const File::Status& file, Ownership ownership) {
  const bool is_as_left = ownership.knows(file);
  return {.file = file,
          .was_fetched = ownership.was_fetched,
          .is_changed = ownership.owner == Owner::ITSELF && !is_as_left,
          .version = is_as_left ? std::move(ownership.version) : std::nullopt};
}

/// Returns whether something else is in the folder of `file`, by the last name of a path. What can't be examined may be
/// there.
bool is_beside(const fs::path& file, std::string_view path) {
  try {
    return platform::status_of(fs::path(file).replace_filename(text::to_path(text::after_last(path, "/")))).has_value();
  } catch (const fs::filesystem_error&) {
    return true;
  }
}

/// Gives the partial file a name that no other can choose.
Place with_unique_part(Place place) {
  place.trace.part = unique_part_of(place.trace.name);
  place.part = fs::path(place.part).replace_filename(text::to_path(text::after_last(place.trace.part, "/")));
  return place;
}

/// Removes a file, and blocks until that is on the disk. Otherwise, a power cut could bring it back after its trace has
/// gone, and nobody would know it.
void remove_for_good(const fs::path& file) {
  const platform::Folder folder = platform::Folder::of(file);
  folder.remove(file.filename());
  folder.flush();
}

/// Removes a partial file. Returns false if the disk refuses that, but still takes the new file `next` beside it. A
/// disk that takes nothing more may only have been unplugged, and must lose no file.
bool remove_if_possible(const fs::path& part, const fs::path& next) {
  try {
    remove_for_good(part);
    return true;
  } catch (const fs::filesystem_error&) {
    platform::Folder::of(next).open(next.filename(), platform::File::Use::CREATE);
    platform::remove_at(next);
    return false;
  }
}

}  // namespace

Destination::Destination(fs::path root, Rules rules, std::shared_ptr<Ledger> ledger, ReserveName reserve_name,
                         loop::ThreadPool& pool)
    : root_(std::move(root)),
      rules_(std::move(rules)),
      ledger_(std::move(ledger)),
      reserve_name_(std::move(reserve_name)),
      pool_(pool),
      earlier_(root_, rules_.names, pool) {}

std::string Destination::fitted(std::string_view path) const { return rules_.names.stored_path(cut_to_fit(path)); }

void Destination::reserve_leftovers(const std::function<bool(const std::string& key)>& knows) {
  platform::ensure_mounted(rules_.mount);  // or all that was begun would seem to be gone
  earlier_.begin();
  const Traces traces = ledger_->traces();
  std::unordered_map<std::string, int> owners;  // of each partial file
  for (const auto& [key, trace] : traces) {
    ++owners[rules_.names.fold(trace.part)];
  }
  std::vector<std::string> gone;
  for (const auto& [key, trace] : traces) {
    const bool is_in_doubt = owners.at(rules_.names.fold(trace.part)) > 1;
    try {
      const FilesOnDisk found = find_repaired(root_, trace);
      if (is_in_doubt) {
        remove_for_good(found.part);  // begun on a disk where these were two
      } else if ((found.partial || found.existing) && (trace.replaces || !found.is_whole(trace) || !knows(key))) {
        leftover_claims_.emplace(key, try_claim(found.target.native()));
        continue;
      }
    } catch (const work::PermanentError&) {  // the name leads elsewhere by now  NOLINT(bugprone-empty-catch)
    } catch (const fs::filesystem_error&) {
      if (!is_in_doubt) {
        leftover_claims_.emplace(key, try_claim(real_path_of(root_, trace.name).native()));
        continue;
      }
    }
    gone.push_back(key);
  }
  if (!gone.empty()) {
    ledger_->remove_traces(gone);
  }
}

/// Returns the place where an earlier attempt or run has left the file, or `std::nullopt` if there is none. Doesn't
/// judge an older file that this one was to replace: the person may have changed it since.
awaitable<std::optional<Place>> Destination::find_leftover(std::string key, std::optional<std::string> planned) {
  const std::optional<Trace> trace = ledger_->trace_of(key);
  if (!trace) {
    leftover_claims_.erase(key);
    co_return std::nullopt;
  }
  const FilesOnDisk found = co_await pool_.run([root = root_, trace = *trace] { return find_repaired(root, trace); });
  const auto kept = leftover_claims_.extract(key);
  const bool is_whole = found.is_whole(*trace);
  Place place{
      .trace = *trace, .part = found.part.native(), .target = found.target.native(), .begun = found.begun(*trace)};
  if (found.has_file() && (is_whole || trace->replaces)) {
    place.presence = is_whole ? Presence::LANDED : Presence::TO_FETCH;
    place.existing = {.file = *found.existing, .version = is_whole ? std::optional(trace->version()) : std::nullopt};
  }
  const bool is_wanted =
      planned.value_or(trace->planned) == trace->planned && (!trace->replaces || is_whole || rules_.refreshes());
  if (!is_wanted || (!place.begun && place.presence == Presence::TO_FETCH)) {
    co_await discard(std::move(key), place);
    co_return std::nullopt;
  }
  place.claim = kept ? kept.mapped() : try_claim(place.target);
  co_return place.claim ? std::optional(std::move(place)) : std::nullopt;
}

awaitable<std::optional<Place>> Destination::place_to_resume(std::string key, std::optional<std::string> planned) {
  auto place = co_await find_leftover(key, std::move(planned));
  if (!place || place->presence != Presence::TO_FETCH || !(place->existing || rules_.is_shared)) {
    co_return place;
  }
  auto [ownership, found] =
      co_await reserve_name({.key = key,
                             .name = place->trace.name,
                             .is_there = place->existing.has_value(),
                             .evidence = place->trace.replaces ? Evidence::NAME : Evidence::NONE});
  place->elsewhere = ownership.elsewhere;
  place->has_live_neighbours = ownership.has_live_neighbours;
  place->existing.reset();
  bool can_go_on = true;
  if (found.has_file() && place->trace.replaces) {
    const bool is_own = ownership.may_be_taken();
    place->existing = judged(*found.existing, std::move(ownership));
    can_go_on = is_own && !place->existing->is_changed;
  } else if (found.has_file()) {  // somebody has taken the name meanwhile
    can_go_on = ownership.owner != Owner::ITSELF || !rules_.may_use_existing();
  } else {
    place->trace.replaces = false;  // somebody has removed the older file
  }
  if (!can_go_on) {
    co_await discard(std::move(key), *place);
    co_return std::nullopt;
  }
  co_return place;
}

awaitable<std::optional<Place>> Destination::place_if_landed(std::string key) {
  auto place = co_await find_leftover(key);
  if (place && place->presence != Presence::LANDED) {
    co_await discard(std::move(key), *place);
    place.reset();
  }
  co_return place;
}

awaitable<Place> Destination::place_for(std::string key, std::string planned, CopyNumber copy) {
  planned = fitted(planned);
  planned_names_.add(key, rules_.names.fold(planned));
  if (auto place = co_await place_to_resume(key, planned)) {
    co_return *std::move(place);
  }
  co_return co_await next_place(std::move(key), std::move(planned), copy, rules_.may_use_existing());
}

awaitable<Place> Destination::place_for(const Wanted& file, std::string planned) {
  const CopyNumber copy = co_await copy_numbers_.of(file, folded(file.relative_path()), folded(planned));
  co_return co_await place_for(file.key(), std::move(planned), copy);
}

awaitable<std::optional<Place>> Destination::place_on_record(std::string key, RecordedFile file) {
  const std::string& name = file.name;
  auto place = co_await find_leftover(key, name);
  if (place && place->presence == Presence::LANDED) {
    // A run has brought it, and was killed before the core heard of that.
    if (place->existing->size() != file.size) {
      co_return place;
    }
    file = {.name = name, .url = place->trace.url, .size = place->existing->size(), .version = place->trace.version()};
    place->presence = Presence::TO_FETCH;
    place->trace.replaces = true;
  }
  if (!place) {
    const FilesOnDisk found = co_await pool_.run([root = root_, name] { return find(root, name, part_of(name)); });
    if (!found.has_file()) {
      co_return std::nullopt;
    }
    Place own{.trace = {.planned = name, .part = part_of(name), .name = name, .replaces = true},
              .part = found.part.native(),
              .target = found.target.native(),
              .existing = ExistingFile{.file = *found.existing},
              .claim = try_claim(found.target.native())};
    place = found.partial ? with_unique_part(std::move(own)) : with_safe_part(std::move(own));
  }
  place->is_on_record = true;
  Ownership ownership;
  if (rules_.is_shared) {
    FilesOnDisk found;
    std::tie(ownership, found) =
        co_await reserve_name({.key = std::move(key), .name = name, .is_there = place->existing.has_value()});
    if (place->existing && found.existing) {
      place->existing->file = *found.existing;  // another project may have refreshed it meanwhile
    }
  }
  if (ownership.owner == Owner::ANOTHER) {
    throw work::PermanentError("download.collision_unresolved", {{"path", name}});
  }
  if (place->existing) {
    const std::int64_t size = place->existing->size();
    const bool is_as_recorded = file.size.value_or(size) == size;
    if (is_as_recorded && (file.version || !rules_.is_shared)) {
      ownership.sizes.push_back(size);
    }
    ownership.owner = Owner::ITSELF;
    if (!is_as_recorded) {
      ownership.version = Version::unknown();
    } else if (file.version) {  // otherwise, whoever has fetched it may know
      ownership.version = std::move(file.version);
    }
    place->existing = judged(place->existing->file, std::move(ownership));
    place->existing->url = std::move(file.url);
  }
  co_return place;
}

/// What has a name, and whose it is.
struct Destination::Candidate {
  std::string name;
  FilesOnDisk found{};
  Claim claim{};
  Ownership ownership{};
  bool is_free = false;          ///< nothing was in the way, as far as this file is concerned
  std::exception_ptr failure{};  ///< why the name can't be examined

  bool is_held_by(Owner owner) const { return is_free && found.existing && ownership.owner == owner; }

  Place to_place(std::string planned, Presence presence) && {
    Place place{.trace = {.planned = std::move(planned),
                          .part = part_of(name),
                          .name = std::move(name),
                          .replaces = found.existing.has_value()},
                .part = found.part.native(),
                .target = found.target.native(),
                .presence = presence,
                .claim = std::move(claim),
                .has_live_neighbours = ownership.has_live_neighbours};
    if (found.existing) {
      place.existing = judged(*found.existing, std::move(ownership));
    }
    return place;
  }
};

/// What a planned name tells of a file that has it.
struct Destination::NameClues {
  bool has_numbers = false;            ///< the folder had a "name (2).jpg", too
  bool is_alone = false;               ///< no other file is to get the name, as far as is known
  Evidence evidence = Evidence::NONE;  ///< that the file is the planned one
};

awaitable<Destination::NameClues> Destination::clues_of(std::string planned, CopyNumber copy) {
  const std::string name = rules_.names.fold(planned);
  NameClues clues{.has_numbers = co_await earlier_.are_numbered(std::move(planned))};
  const bool is_known = planned_names_.are_all_known();  // asked first, or another file may be named in between
  clues.is_alone = copy.last == 1 && !clues.has_numbers && !planned_names_.is_repeated(name);
  if (clues.is_alone && !copy.by_site && !planned_names_.are_some_missing()) {
    clues.evidence = is_known ? Evidence::NAME : Evidence::UNSURE_NAME;
  }
  co_return clues;
}

/// With `may_use_existing`, a file that has the name isn't in the way: it may be this one. Doesn't claim the name yet,
/// or others would pass over it while the core answers.
awaitable<Destination::Candidate> Destination::examine(std::string key, std::string name, bool may_use_existing,
                                                       Evidence evidence) {
  Candidate candidate = co_await pool_.run([root = root_, name] {
    Candidate here{.name = name};
    try {
      here.found = find(root, name, part_of(name));
    } catch (const fs::filesystem_error&) {
      here.failure = std::current_exception();
    }
    return here;
  });
  const auto is_free = [&candidate, may_use_existing] {
    const FilesOnDisk& found = candidate.found;
    return !found.partial && (!found.existing || (may_use_existing && found.has_file()));
  };
  if (candidate.failure || !is_free() || claims_.has(rules_.names.fold(candidate.found.target.native()))) {
    co_return candidate;
  }
  if (candidate.found.existing || rules_.has_earlier_files) {
    std::tie(candidate.ownership, candidate.found) = co_await reserve_name(
        {.key = std::move(key), .name = name, .is_there = candidate.found.existing.has_value(), .evidence = evidence});
  }
  const bool is_anothers =
      candidate.found.existing ? candidate.ownership.owner == Owner::ANOTHER : !candidate.ownership.may_be_taken();
  candidate.is_free = is_free() && !is_anothers;
  co_return candidate;
}

/// Claims the name. Returns false if it isn't free.
bool Destination::claim(Candidate& candidate) {
  candidate.claim = candidate.is_free ? try_claim(candidate.found.target.native()) : nullptr;
  return candidate.claim != nullptr;
}

std::int64_t Destination::next_number(const std::string& name) const {
  const auto known = numbers_.find(name);
  return known == numbers_.end() ? 1 : known->second.next;
}

/// Returns the number that the file is to get, and the one to try next if that is taken. Files whose numbers were taken
/// before the run stay in order.
awaitable<std::pair<std::int64_t, std::int64_t>> Destination::first_numbers(std::string planned, CopyNumber copy) {
  const std::string name = rules_.names.fold(planned);
  const std::pair in_turn(next_number(name), next_number(name) + 1);
  if (copy.last == 1 && !copy.by_site) {
    co_return in_turn;
  }
  const std::vector<std::int64_t>& taken = *co_await earlier_.numbers_of(std::move(planned));
  numbers_[name].may_exist |= !taken.empty();
  if (copy.last == 1) {
    co_return in_turn;
  }
  const std::int64_t beyond = std::max(copy.last, taken.empty() ? 0 : taken.back()) + 1;
  const auto own = std::ranges::lower_bound(taken, copy.number);
  const bool is_taken = own != taken.end() && *own == copy.number;
  co_return std::pair(copy.number, is_taken ? beyond + (own - taken.begin()) : std::max(beyond, next_number(name)));
}

/// Returns a place at the first number whose name is free, or at that of `copy`. With `may_use_existing`, returns a
/// file that was there before instead, if that is known to be this one. Passes over a single name that can't be
/// examined. If the next one can't be either, the folder itself is in trouble.
awaitable<Place> Destination::next_place(std::string key, std::string planned, CopyNumber copy, bool may_use_existing) {
  const bool may_replace = rules_.refreshes();
  const Presence if_existing = may_replace ? Presence::TO_FETCH : Presence::RECOGNISED;
  const auto is_this = [&](const Candidate& file) {
    return file.is_held_by(Owner::ITSELF) && !(may_replace && judged(*file.found.existing, file.ownership).is_changed);
  };
  const std::string name = rules_.names.fold(planned);
  auto [number, next] = co_await first_numbers(planned, copy);
  std::optional<SameKey> elsewhere;
  std::string likely;
  bool has_passed = false;
  for (const std::int64_t most = next + MAX_NUMBERS; number <= most;
       number = next, next = std::max(next + 1, next_number(name))) {
    if (number == 2) {
      co_await earlier_.numbers_of(planned);  // before any file of this run gets a number, too
    }
    const NameClues clues = number == 1 && may_use_existing ? co_await clues_of(planned, copy) : NameClues();
    Candidate candidate = co_await examine(key, numbered(planned, number), may_use_existing, clues.evidence);
    if (std::exchange(has_passed, candidate.failure != nullptr) && candidate.failure) {
      std::rethrow_exception(candidate.failure);
    }
    if (may_use_existing && !elsewhere && candidate.ownership.elsewhere) {
      elsewhere = candidate.ownership.elsewhere;
      try {
        Candidate other =
            elsewhere->has_same_address ? co_await examine(key, elsewhere->name, true, Evidence::NONE) : Candidate();
        if (is_this(other) && claim(other)) {
          co_return with_safe_part(std::move(other).to_place(std::move(planned), if_existing));
        }
      } catch (const work::PermanentError&) {  // a link leads elsewhere by now  NOLINT(bugprone-empty-catch)
      }
    }
    if (is_this(candidate) && claim(candidate)) {
      co_return with_safe_part(std::move(candidate).to_place(std::move(planned), if_existing));
    }
    const bool may_be_this = clues.is_alone && candidate.is_held_by(Owner::NOBODY);
    if (may_be_this && clues.evidence == Evidence::NONE) {
      likely = candidate.name;
    } else if (may_be_this && claim(candidate)) {
      const bool is_known = clues.evidence == Evidence::NAME;
      co_return with_safe_part(
          std::move(candidate).to_place(std::move(planned), is_known ? if_existing : Presence::UNDECIDED));
    }
    if (may_use_existing && (clues.has_numbers || candidate.found.existing)) {
      numbers_[name].may_exist = true;
    }
    if (!candidate.found.existing && claim(candidate)) {
      if (number > copy.last) {
        numbers_[name].next = number + 1;
      }
      Place place = with_safe_part(std::move(candidate).to_place(std::move(planned), Presence::TO_FETCH));
      place.number = number;
      place.elsewhere = std::move(elsewhere);
      place.likely = std::move(likely);
      co_return place;
    }
  }
  throw work::PermanentError("download.collision_unresolved", {{"path", planned}});
}

bool Destination::may_exist(const Place& place) const {
  return rules_.may_use_existing() && (place.elsewhere || may_have_other_number(place));
}

bool Destination::may_have_other_number(const Place& place) const {
  const auto numbers = numbers_.find(rules_.names.fold(place.trace.planned));
  // Nobody has looked in this run if an earlier one has begun the file.
  return numbers == numbers_.end() ? place.trace.name != place.trace.planned : numbers->second.may_exist;
}

awaitable<std::vector<std::string>> Destination::find_similar(const Place& place, std::int64_t size,
                                                              std::size_t beginning) {
  std::vector<std::string> names;
  if (place.elsewhere && place.elsewhere->size == size) {
    names.push_back(place.elsewhere->name);
  }
  if (may_have_other_number(place)) {
    std::vector<std::string> earlier = co_await earlier_.find_similar(place.trace.planned, size, beginning);
    if (!earlier.empty()) {  // hundreds may be alike, and each file that looks for its own begins with another one
      const auto first = place.number % std::ssize(earlier);
      std::ranges::rotate(earlier, earlier.begin() + first);
    }
    std::ranges::move(earlier, std::back_inserter(names));
  }
  co_return names;
}

awaitable<std::optional<Place>> Destination::find_same_file(std::string key, const Place& place,
                                                            std::vector<std::string> names, bool is_whole) {
  for (const std::string& name : names) {
    const bool is_proved = is_whole || is_told_by_beginning(place.trace.name) || name == place.likely;
    const bool is_same = co_await pool_.run(
        [root = root_, part = place.part, size = place.trace.size, name] { return holds(root, name, part, size); });
    Candidate candidate =
        is_same ? co_await examine(key, name, true, is_proved ? Evidence::BYTES : Evidence::NONE) : Candidate();
    const bool is_this = candidate.found.existing && (is_proved || candidate.ownership.owner == Owner::ITSELF);
    if (is_this && !earlier_.is_found(name) && claim(candidate)) {  // another file may have ended during the answer
      release_number(place);
      earlier_.mark_found(name);
      Place found = std::move(candidate).to_place(place.trace.planned, Presence::RECOGNISED);
      found.existing->version = place.trace.version();
      co_return found;
    }
  }
  co_return std::nullopt;
}

/// Gives the partial file a name that no other can choose, if one might choose the usual one. In a folder that projects
/// share, two of them may want the same name in the same moment, and after a kill neither could tell whose partial file
/// is there. Long names may differ only in what is cut.
Place Destination::with_safe_part(Place place) const {
  const bool is_cut = place.trace.part.size() < place.trace.name.size() + work::PART_SUFFIX.size();
  if (rules_.is_shared || is_cut) {
    return with_unique_part(std::move(place));
  }
  return place;
}

awaitable<std::optional<SameKey>> Destination::confirm_name(std::string key, Place& place) {
  const bool took_a_while = place.begun.has_value();  // small files are still in memory, unless they were compared
  const bool may_be_elsewhere = rules_.may_use_existing() && (place.has_live_neighbours || place.elsewhere);
  if (!rules_.is_shared || !(took_a_while || may_be_elsewhere)) {
    co_return std::nullopt;
  }
  auto [ownership, found] =
      co_await reserve_name({.key = key, .name = place.trace.name, .is_whole = true, .evidence = Evidence::NONE});
  if (!found.existing && !ownership.may_be_taken()) {
    co_await rename(std::move(key), place);
  }
  place.has_live_neighbours |= ownership.has_live_neighbours;
  co_return rules_.may_use_existing() ? std::move(ownership.elsewhere) : std::nullopt;
}

/// Compares the bytes only after the core has answered, since that may take seconds.
awaitable<bool> Destination::recognise(std::string key, Place& place, std::string name, bool by_bytes) {
  if (!rules_.may_use_existing()) {
    co_return false;
  }
  const auto [ownership, found] =
      co_await reserve_name({.key = std::move(key), .name = name, .is_there = true, .evidence = Evidence::BYTES});
  if (!found.has_file() || ownership.owner == Owner::ANOTHER) {
    co_return false;
  }
  ExistingFile existing = judged(*found.existing, ownership);
  const bool agrees =
      co_await pool_.run([root = root_, name, part = place.part] { return holds(root, name, part, std::nullopt); });
  if (!agrees && (by_bytes || ownership.owner != Owner::ITSELF || existing.is_changed)) {
    co_return false;
  }
  release_number(place);
  existing.version = agrees ? place.trace.version() : Version::unknown();
  place.existing = std::move(existing);
  place.presence = Presence::RECOGNISED;
  place.trace.name = std::move(name);
  place.target = found.target.native();
  co_return true;
}

awaitable<void> Destination::rename(std::string key, Place& place) {
  Place other = co_await next_place(std::move(key), place.trace.planned, {}, false);
  place.trace.name = other.trace.name;
  place.target = std::move(other.target);
  place.claim = std::move(other.claim);
  place.number = other.number;
}

awaitable<void> Destination::remove_landed(std::string key, const Place& place) {
  const bool may_be_shared = rules_.is_shared && place.presence == Presence::LANDED;
  return pool_.run([=, ask = reserve_name_, key = std::move(key), name = place.trace.name, path = place.target] {
    if (!may_be_shared || ask({.key = key, .name = name}).owner == Owner::NOBODY) {
      remove_for_good(path);
    }
  });
}

void Destination::release_number(const Place& place) {
  if (const auto numbers = numbers_.find(rules_.names.fold(place.trace.planned)); numbers != numbers_.end()) {
    numbers->second.next = std::min(numbers->second.next, place.number);
  }
}

Destination::NamePreview Destination::preview(const std::string& planned) const {
  try {
    const std::string name = fitted(planned);
    const fs::path target = real_path_of(root_, name);
    if (earlier_.is_empty()) {
      return {.free_target = target.native()};
    }
    const auto existing = platform::status_of(target);
    const bool has_number = rules_.may_use_existing() && is_beside(target, numbered(name, 2));
    const bool is_free = !existing && !has_number && !is_beside(target, part_of(name));
    return {.free_target = is_free ? target.native() : PathText(),
            .is_undecided = existing && existing->is_regular && !has_number && rules_.may_use_existing()};
  } catch (const std::exception&) {
    return {};  // the file itself will fail with this when its turn comes
  }
}

std::optional<Place> Destination::place_at(std::string_view planned, PathText target) {
  const std::string name = fitted(planned);
  std::string part = part_of(name);
  Claim claimed = try_claim(target);
  if (!claimed || ledger_->has_part(part)) {
    return std::nullopt;
  }
  return with_safe_part({.trace = {.planned = name, .part = std::move(part), .name = name},
                         .part = target + PathText(work::PART_SUFFIX),
                         .target = std::move(target),
                         .claim = std::move(claimed)});
}

std::shared_ptr<PartFile> Destination::open(std::string key, const Place& place, std::int64_t kept) const {
  return std::make_shared<PartFile>(ledger_, std::move(key), DestinationRoot{root_.native(), rules_.mount}, place,
                                    kept);
}

awaitable<void> Destination::discard(std::string key, Place& place) {
  Place next = with_unique_part(place);
  next.begun.reset();
  const bool is_gone = co_await pool_.run([ledger = ledger_, key = std::move(key), part = place.part, other = next.part,
                                           has_part = place.begun.has_value(), mount = rules_.mount] {
    platform::ensure_mounted(mount);  // or the partial file would seem to be gone
    const bool is_removed = !has_part || remove_if_possible(part, other);
    ledger->remove_traces({{key}});
    return is_removed;
  });
  if (is_gone) {
    place.begun.reset();
  } else {
    place = std::move(next);
  }
}

/// Asks the core whose the name is, and returns the answer with what has the name then.
awaitable<std::pair<Ownership, FilesOnDisk>> Destination::reserve_name(NameRequest request) {
  const CountingGate::Permit permit = co_await reserve_limit_.acquire();
  co_return co_await pool_.run([root = root_, ask = reserve_name_, request = std::move(request)]() mutable {
    const auto ask_and_look = [&] {
      Ownership ownership = ask(request);
      return std::pair(std::move(ownership), find(root, request.name, part_of(request.name)));
    };
    // A deletion may just have removed the file, or another project fetched one, which the answer isn't about.
    auto answer = ask_and_look();
    const bool was_there = std::exchange(request.is_there, answer.second.existing.has_value());
    return request.is_there == was_there ? std::move(answer) : ask_and_look();
  });
}

}  // namespace qv_sdk::transfer
