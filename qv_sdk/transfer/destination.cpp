#include "qv_sdk/transfer/destination.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <random>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/transfer/part_file.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using work::PART_SUFFIX;

/// The longest name that nearly every disk takes.
constexpr std::size_t LONGEST_NAME = 255;

/// Returns the name with `ending` after it. Cuts the name if it would get too long.
std::string name_with(std::string_view name, std::string_view ending) {
  while (name.size() + ending.size() > LONGEST_NAME && !name.empty()) {
    text::take_last(name);
  }
  return std::string(name).append(ending);
}

/// Like the above, for the last name of a path.
std::string with_ending(std::string_view path, std::string_view ending) {
  const std::string_view name = text::after_last(path, "/");
  return std::string(path.substr(0, path.size() - name.size())).append(name_with(name, ending));
}

/// Returns "album/photo.jpg" for 1, and "album/photo (2).jpg" for 2.
std::string numbered(std::string_view name, std::int64_t number) {
  const std::string_view last = text::after_last(name, "/");
  const std::size_t stem = name.size() - last.size() + extension_begin(last);
  const std::string mark = number == 1 ? "" : fmt::format(" ({})", number);
  return with_ending(name.substr(0, stem), mark + std::string(name.substr(stem)));
}

fs::path real_path_of(const fs::path& root, const std::string& name) {
  try {
    return resolve_for_write(root, name);
  } catch (const PathEscapeError&) {
    throw work::PermanentError("download.path_refused", {{"path", name}});
  }
}

/// What has a file's name on the disk, and what has that of its partial file.
struct Found {
  fs::path target;
  fs::path part;
  std::optional<platform::File::Status> standing{};
  std::optional<platform::File::Status> partial{};

  bool has_file() const { return standing && standing->is_regular; }

  /// Returns whether `target` is the file of this trace, with all its bytes.
  bool is_whole(const Trace& trace) const { return is_all_of(trace, standing) && !is_all_of(trace, partial); }

  /// Returns the partial file of this trace, if it is there. Others may use its name once the file has its own.
  std::optional<platform::File::Status> begun(const Trace& trace) const {
    return !trace.written || is_all_of(trace, partial) ? partial : std::nullopt;
  }

 private:
  static bool is_all_of(const Trace& trace, const std::optional<platform::File::Status>& file) {
    return file && file->is_regular && std::cmp_equal(trace.size.value_or(-1), file->size) && trace.written &&
           is_same(*trace.written, file->modified);
  }

  /// Some disks keep times to two seconds, and only once the file is no longer in memory.
  static bool is_same(FileTime written, FileTime found) {
    const bool is_coarse = std::chrono::floor<std::chrono::seconds>(found) == found;
    return written == found || (is_coarse && std::chrono::abs(written - found) <= std::chrono::seconds(2));
  }
};

Found find(const fs::path& root, const std::string& name, const std::string& part) {
  Found found{.target = real_path_of(root, name), .part = real_path_of(root, part)};
  found.standing = platform::status_of(found.target);
  found.partial = platform::status_of(found.part);
  return found;
}

/// Like `find`, but first completes or undoes the naming of a file that a kill has interrupted. Some disks need two
/// steps for that, and a kill in between leaves the file under both names, or an empty one under the new name.
Found find_mended(const fs::path& root, const Trace& trace) {
  Found found = find(root, trace.name, trace.part);
  const bool is_placeholder =
      trace.holds_name && found.has_file() && found.standing->size == 0 && (found.partial || trace.size != 0);
  if (is_placeholder) {
    platform::remove_at(found.target);
    found.standing.reset();
  } else if (found.partial && found.has_file() && fs::equivalent(found.part, found.target)) {
    platform::remove_at(found.part);
    found.partial.reset();
  }
  return found;
}

/// Returns whether two files with such a name, one size and one beginning are the same. That holds for what is
/// compressed as far as it goes. Scans, archives and films with a fixed rate often have a size and a beginning in
/// common.
bool is_told_by_beginning(std::string_view name) {
  constexpr auto KINDS = std::to_array<std::string_view>(
      {"avif", "gif", "heic", "jpeg", "jpg", "m4v", "mkv", "mp4", "png", "webm", "webp"});
  return std::ranges::binary_search(KINDS, extension_of(name));
}

/// Returns whether two files hold the same bytes, as far as the shorter one goes. One that can't be read is no other's
/// equal.
bool agree(const fs::path& one, const fs::path& other) {
  constexpr std::size_t AT_ONCE = 256 << 10;
  const auto open = [](const fs::path& file) {
    return platform::Folder::of(file).open(file.filename(), platform::File::Use::READ);
  };
  try {
    const platform::File first = open(one);
    const platform::File second = open(other);
    for (std::uint64_t offset = 0;; offset += AT_ONCE) {
      const std::string ours = first.read(offset, AT_ONCE);
      const std::string theirs = second.read(offset, AT_ONCE);
      const std::size_t common = std::min(ours.size(), theirs.size());
      if (std::string_view(ours).substr(0, common) != std::string_view(theirs).substr(0, common)) {
        return false;
      }
      if (common < AT_ONCE) {
        return true;
      }
    }
  } catch (const fs::filesystem_error&) {
    return false;
  }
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

/// Returns the size of a file, or `std::nullopt` if there is none or it can't be examined.
std::optional<std::uint64_t> size_of(const fs::path& root, const std::string& name) {
  try {
    const auto file = platform::status_of(real_path_of(root, name));
    return file && file->is_regular ? std::optional(file->size) : std::nullopt;
  } catch (const std::runtime_error&) {  // a link leads elsewhere, or the folder can't be entered
    return std::nullopt;
  }
}

/// Leaves out numbers whose files aren't there.
Standing standing_of(const fs::path& root, const std::string& planned, const std::vector<std::int64_t>& numbers) {
  Standing standing;
  for (const std::int64_t number : numbers) {
    std::string name = numbered(planned, number);
    if (const auto size = size_of(root, name)) {
      standing.numbers.push_back(number);
      standing.names_by_size.emplace(*size, std::move(name));
    }
  }
  return standing;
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
Place with_part_of_its_own(Place place) {
  place.trace.part = with_ending(place.trace.name, fmt::format(".{:08x}{}", std::random_device()(), PART_SUFFIX));
  place.part = fs::path(place.part).replace_filename(text::to_path(text::after_last(place.trace.part, "/")));
  return place;
}

/// Removes a partial file. Returns false if the disk refuses that, but still takes the new file `next` beside it. A
/// disk that takes nothing more may only have been unplugged, and must lose no file.
bool remove_if_possible(const fs::path& part, const fs::path& next) {
  try {
    platform::remove_at(part);
    return true;
  } catch (const fs::filesystem_error&) {
    platform::Folder::of(next).open(next.filename(), platform::File::Use::CREATE);
    platform::remove_at(next);
    return false;
  }
}

awaitable<Found> look(loop::Pool& pool, fs::path root, std::string name, std::string part) {
  co_return co_await pool.run([=] { return find(root, name, part); });
}

}  // namespace

std::string part_of(std::string_view name) { return with_ending(name, PART_SUFFIX); }

std::optional<std::string> leftover_of(const fs::path& root, const Trace& trace) {
  const Found found = find_mended(root, trace);
  if (found.is_whole(trace)) {
    return trace.replaces ? std::nullopt : std::optional(trace.name);
  }
  return found.begun(trace) ? std::optional(trace.part) : std::nullopt;
}

Destination::Destination(fs::path root, Rules rules, std::shared_ptr<Ledger> ledger, AskCore ask_core, loop::Pool& pool)
    : root_(std::move(root)),
      rules_(std::move(rules)),
      ledger_(std::move(ledger)),
      ask_core_(std::move(ask_core)),
      pool_(pool) {}

std::string Destination::fitted(std::string_view path) const {
  if (path.size() <= LONGEST_NAME) {
    return rules_.names.kept(path);
  }
  std::string whole;
  const std::string_view name = text::after_last(path, "/");
  for (std::string_view folders = path.substr(0, path.size() - name.size()); !folders.empty();) {
    whole.append(name_with(text::cut_off(folders, "/"), "")).append("/");
  }
  return rules_.names.kept(whole.append(numbered(name, 1)));
}

void Destination::keep_names(const std::function<bool(const std::string& key)>& knows) {
  platform::ensure_mounted(rules_.mount);  // or all that was begun would seem to be gone
  std::error_code unknown;
  is_new_ = fs::is_empty(root_, unknown) && !unknown;
  const Traces traces = ledger_->traces();
  std::unordered_map<std::string, int> owners;  // of each partial file
  for (const auto& [key, trace] : traces) {
    ++owners[rules_.names.fold(trace.part)];
  }
  std::vector<std::string> gone;
  for (const auto& [key, trace] : traces) {
    const bool is_in_doubt = owners.at(rules_.names.fold(trace.part)) > 1;
    try {
      const Found found = find_mended(root_, trace);
      if (is_in_doubt) {
        platform::remove_at(found.part);  // begun on a disk where these were two
      } else if ((found.partial || found.standing) && (trace.replaces || !found.is_whole(trace) || !knows(key))) {
        kept_.emplace(key, try_claim(found.target.native()));
        continue;
      }
    } catch (const work::PermanentError&) {  // the name leads elsewhere by now  NOLINT(bugprone-empty-catch)
    } catch (const fs::filesystem_error&) {
      if (!is_in_doubt) {
        kept_.emplace(key, try_claim(real_path_of(root_, trace.name).native()));
        continue;
      }
    }
    gone.push_back(key);
  }
  if (!gone.empty()) {
    ledger_->forget(gone);
  }
}

awaitable<std::optional<Place>> Destination::left_of(std::string key, std::optional<std::string> planned) {
  const std::optional<Trace> trace = ledger_->trace_of(key);
  if (!trace) {
    kept_.erase(key);
    co_return std::nullopt;
  }
  const Found found = co_await pool_.run([root = root_, trace = *trace] { return find_mended(root, trace); });
  const auto kept = kept_.extract(key);
  const bool is_whole = found.is_whole(*trace);
  Place place{
      .trace = *trace, .part = found.part.native(), .target = found.target.native(), .begun = found.begun(*trace)};
  if (found.has_file()) {
    place.arrival = is_whole ? Arrival::LANDED : Arrival::AWAITED;
    place.standing = is_whole || trace->replaces ? found.standing : std::nullopt;
  }
  const bool is_wanted = planned.value_or(trace->planned) == trace->planned &&
                         (!trace->replaces || is_whole || rules_.on_existing == OnExisting::REFRESH);
  if (!is_wanted || (!place.begun && place.arrival == Arrival::AWAITED)) {
    co_await discard(std::move(key), place);
    co_return std::nullopt;
  }
  if (place.standing && place.arrival == Arrival::AWAITED) {
    place.was_fetched = (co_await owner_of(std::move(key), trace->name)).was_fetched;
  }
  place.claim = kept ? kept.mapped() : try_claim(place.target);
  co_return place.claim ? std::optional(std::move(place)) : std::nullopt;
}

awaitable<Place> Destination::place_for(std::string key, std::string planned, Rank rank) {
  planned = fitted(planned);
  planned_names_.add(key, rules_.names.fold(planned));
  if (auto place = co_await left_of(key, planned)) {
    co_return *std::move(place);
  }
  co_return co_await next_place(std::move(key), std::move(planned), rank, rules_.takes_standing());
}

awaitable<Place> Destination::place_for(const Wanted& file, std::string planned) {
  const Rank rank = co_await ranks_.of(file, folded(file.relative_path()), folded(planned));
  co_return co_await place_for(file.key(), std::move(planned), rank);
}

awaitable<std::optional<Place>> Destination::place_of_own(std::string key, OnRecord file) {
  const std::string& name = file.name;
  auto place = co_await left_of(key, name);
  if (place && place->arrival == Arrival::LANDED) {
    // A run has refreshed it, and was killed before the core heard of that.
    file.size = static_cast<std::int64_t>(place->standing->size);
    file.version = place->trace.version();
    file.url = place->trace.url;
    place->arrival = Arrival::AWAITED;
  }
  if (!place) {
    const Found found = co_await look(pool_, root_, name, part_of(name));
    if (!found.has_file()) {
      co_return std::nullopt;
    }
    Place own{.trace = {.planned = name, .part = part_of(name), .name = name, .replaces = true},
              .part = found.part.native(),
              .target = found.target.native(),
              .standing = found.standing,
              .claim = try_claim(found.target.native())};
    place = found.partial ? with_part_of_its_own(std::move(own)) : set_apart(std::move(own));
  }
  const Ownership ownership = rules_.is_shared ? co_await owner_of(std::move(key), name) : Ownership();
  if (ownership.owner == Owner::ANOTHER) {
    throw work::PermanentError("download.collision_unresolved", {{"path", name}});
  }
  place->is_own = true;
  place->version = std::move(file.version);
  place->version_url = std::move(file.url);
  if (place->standing && file.size) {
    const bool is_as_recorded = std::cmp_equal(*file.size, place->standing->size);
    const bool is_ours = is_as_recorded && (place->version || !rules_.is_shared);
    place->is_changed = !is_ours && !ownership.knows(*place->standing);
    if (!is_as_recorded) {
      place->version = Version::unknown();
    }
  }
  co_return place;
}

/// What has a name, and whose it is.
struct Destination::Named {
  std::string name;
  Found found{};
  Claim claim{};
  Ownership ownership{};
  bool has_number = false;       ///< "name (2).jpg" exists, too
  bool is_free = false;          ///< nothing was in the way, as far as this file is concerned
  std::exception_ptr failure{};  ///< why the name can't be examined

  bool is_standing(Owner owner) const { return is_free && found.standing && ownership.owner == owner; }

  Place to_place(std::string planned, Arrival arrival) && {
    const bool is_as_downloaded = found.standing && ownership.knows(*found.standing);
    return {.trace = {.planned = std::move(planned),
                      .part = part_of(name),
                      .name = std::move(name),
                      .replaces = found.standing.has_value()},
            .part = found.part.native(),
            .target = found.target.native(),
            .standing = found.standing,
            .arrival = arrival,
            .was_fetched = found.standing && ownership.was_fetched,
            .claim = std::move(claim),
            .version = is_as_downloaded ? std::move(ownership.version) : std::nullopt};
  }
};

/// With `takes_standing`, a file that has the name isn't in the way: it may be this one. Doesn't claim the name yet, or
/// others would pass over it while the core answers.
awaitable<Destination::Named> Destination::look_at(std::string key, std::string name, bool takes_standing) {
  Named named = co_await pool_.run([root = root_, name] {
    Named here{.name = name};
    try {
      here.found = find(root, name, part_of(name));
      here.has_number = is_beside(here.found.target, numbered(name, 2));
    } catch (const fs::filesystem_error&) {
      here.failure = std::current_exception();
    }
    return here;
  });
  const auto is_free = [&named, takes_standing] {
    const Found& found = named.found;
    return !found.partial && (!found.standing || (takes_standing && found.has_file()));
  };
  if (named.failure || !is_free() || claims_.has(rules_.names.fold(named.found.target.native()))) {
    co_return named;
  }
  if (named.found.standing || rules_.has_earlier_files) {
    const CountingGate::Place turn = co_await questions_.enter();
    std::tie(named.ownership, named.found) =
        co_await pool_.run([root = root_, ask = ask_core_, key = std::move(key), name, before = named.found.standing] {
          const auto ask_and_look = [&] {
            Ownership ownership = ask(key, name);
            return std::pair(std::move(ownership), find(root, name, part_of(name)));
          };
          // A deletion may just have removed the file, or another project fetched one, which the answer isn't about.
          auto answer = ask_and_look();
          return answer.second.standing && !before ? ask_and_look() : std::move(answer);
        });
  }
  named.is_free = is_free() && named.ownership.owner != Owner::ANOTHER &&
                  (named.found.standing || named.ownership.owner != Owner::NAMESAKE);
  co_return named;
}

/// Claims the name. Returns false if it isn't free.
bool Destination::take(Named& named) {
  named.claim = named.is_free ? try_claim(named.found.target.native()) : nullptr;
  return named.claim != nullptr;
}

awaitable<const NumberedNames*> Destination::names_in(std::string folder) {
  const CountingGate::Place turn = co_await listing_.enter();
  auto known = folders_.find(folder);
  if (known == folders_.end()) {
    NumberedNames names = co_await pool_.run(
        [place = root_ / text::to_path(folder), rules = rules_.names] { return NumberedNames(place, rules); });
    known = folders_.emplace(std::move(folder), std::move(names)).first;
  }
  co_return &known->second;
}

awaitable<const Standing*> Destination::standing_at(std::string planned) {
  std::optional<Standing>& standing = numbers_[rules_.names.fold(planned)].standing;
  if (!standing) {
    Standing found;
    if (!is_new_) {
      const std::string_view name = text::after_last(planned, "/");
      const NumberedNames* const names = co_await names_in(planned.substr(0, planned.size() - name.size()));
      found = co_await pool_.run([root = root_, planned, numbers = names->numbers_of(name, rules_.names)] {
        return standing_of(root, planned, numbers);
      });
    }
    if (!standing) {
      standing = std::move(found);
    }
  }
  co_return &*standing;
}

std::int64_t Destination::next_number(const std::string& name) const {
  const auto known = numbers_.find(name);
  return known == numbers_.end() ? 1 : known->second.next;
}

/// Returns the number that the file is to get, and the one to try next if that is taken. Files whose numbers were taken
/// before the run stay in order.
awaitable<std::pair<std::int64_t, std::int64_t>> Destination::first_numbers(std::string planned, Rank rank) {
  const std::string name = rules_.names.fold(planned);
  const std::pair in_turn(next_number(name), next_number(name) + 1);
  if (rank.last == 1 && !rank.by_site) {
    co_return in_turn;
  }
  const std::vector<std::int64_t>& taken = (co_await standing_at(std::move(planned)))->numbers;
  numbers_[name].may_be_there |= !taken.empty();
  if (rank.last == 1) {
    co_return in_turn;
  }
  const std::int64_t beyond = std::max(rank.last, taken.empty() ? 0 : taken.back()) + 1;
  const auto own = std::ranges::lower_bound(taken, rank.number);
  const bool is_taken = own != taken.end() && *own == rank.number;
  co_return std::pair(rank.number, is_taken ? beyond + (own - taken.begin()) : std::max(beyond, next_number(name)));
}

/// Returns a place at the first number whose name is free, or at that of the rank. With `takes_standing`, returns a
/// file that was there before instead, if that is known to be this one. Passes over a single name that can't be
/// examined. If the next one can't be either, the folder itself is in trouble.
awaitable<Place> Destination::next_place(std::string key, std::string planned, Rank rank, bool takes_standing) {
  const bool may_replace = rules_.on_existing == OnExisting::REFRESH;
  const Arrival if_standing = may_replace ? Arrival::AWAITED : Arrival::RECOGNISED;
  const auto is_this = [&](const Named& file) {
    return file.is_standing(Owner::ITSELF) && (!may_replace || file.ownership.knows(*file.found.standing));
  };
  const std::string name = rules_.names.fold(planned);
  auto [number, next] = co_await first_numbers(planned, rank);
  std::optional<SameKey> elsewhere;
  std::string likely;
  bool has_passed = false;
  for (const std::int64_t most = next + MOST_NUMBERS; number <= most;
       number = next, next = std::max(next + 1, next_number(name))) {
    if (number == 2) {
      co_await standing_at(planned);  // before any file of this run gets a number, too
    }
    Named named = co_await look_at(key, numbered(planned, number), takes_standing);
    if (std::exchange(has_passed, named.failure != nullptr) && named.failure) {
      std::rethrow_exception(named.failure);
    }
    if (takes_standing && !elsewhere && named.ownership.elsewhere) {
      elsewhere = named.ownership.elsewhere;
      try {
        Named other = elsewhere->has_same_address ? co_await look_at(key, elsewhere->name, true) : Named();
        if (is_this(other) && take(other)) {
          co_return set_apart(std::move(other).to_place(std::move(planned), if_standing));
        }
      } catch (const work::PermanentError&) {  // a link leads elsewhere by now  NOLINT(bugprone-empty-catch)
      }
    }
    if (is_this(named) && take(named)) {
      co_return set_apart(std::move(named).to_place(std::move(planned), if_standing));
    }
    const bool is_alone = number == 1 && rank.last == 1 && !named.has_number && !planned_names_.is_repeated(name);
    if (named.is_standing(Owner::NOBODY) && is_alone && rank.by_site) {
      likely = named.name;
    } else if (named.is_standing(Owner::NOBODY) && is_alone && take(named)) {
      const bool is_known = planned_names_.are_all_known();
      co_return set_apart(std::move(named).to_place(std::move(planned), is_known ? if_standing : Arrival::UNDECIDED));
    }
    if (takes_standing && named.is_free && (named.found.standing || (number == 1 && named.has_number))) {
      numbers_[name].may_be_there = true;
    }
    if (!named.found.standing && take(named)) {
      if (number > rank.last) {
        numbers_[name].next = number + 1;
      }
      Place place = set_apart(std::move(named).to_place(std::move(planned), Arrival::AWAITED));
      place.number = number;
      place.elsewhere = std::move(elsewhere);
      place.likely = std::move(likely);
      co_return place;
    }
  }
  throw work::PermanentError("download.collision_unresolved", {{"path", planned}});
}

awaitable<std::vector<std::string>> Destination::files_like(const Place& place, std::int64_t size) {
  std::vector<std::string> names;
  if (place.trace.replaces || !rules_.takes_standing()) {
    co_return names;
  }
  if (place.elsewhere && place.elsewhere->size == size) {
    names.push_back(place.elsewhere->name);
  }
  const std::string name = rules_.names.fold(place.trace.planned);
  if (!numbers_.contains(name) && place.trace.name != place.trace.planned) {
    numbers_[name].may_be_there = true;  // an earlier run has begun the file, and nobody has looked in this one
  }
  if (const auto numbers = numbers_.find(name); numbers != numbers_.end() && numbers->second.may_be_there) {
    const auto [first, last] = (co_await standing_at(place.trace.planned))->names_by_size.equal_range(size);
    std::transform(first, last, std::back_inserter(names), [](const auto& entry) { return entry.second; });
  }
  co_return names;
}

awaitable<bool> Destination::agrees(const Place& place) const {
  co_return co_await pool_.run([part = place.part, target = place.target] { return agree(part, target); });
}

awaitable<std::optional<Place>> Destination::find_again(std::string key, const Place& place,
                                                        std::vector<std::string> names, bool is_whole) {
  const bool is_proved = is_whole || is_told_by_beginning(place.trace.name);
  for (const std::string& name : names) {
    const bool is_same = co_await pool_.run(
        [root = root_, part = place.part, size = place.trace.size, name] { return holds(root, name, part, size); });
    Named named = is_same ? co_await look_at(key, name, true) : Named();
    if (named.found.standing && (is_proved || name == place.likely || named.ownership.owner == Owner::ITSELF) &&
        take(named)) {
      if (const auto numbers = numbers_.find(rules_.names.fold(place.trace.planned)); numbers != numbers_.end()) {
        numbers->second.next = std::min(numbers->second.next, place.number);
      }
      co_return std::move(named).to_place(place.trace.planned, Arrival::RECOGNISED);
    }
  }
  co_return std::nullopt;
}

/// Gives the partial file a name that no other can choose, if one might choose the usual one. In a folder that projects
/// share, two of them may want the same name in the same moment, and after a kill neither could tell whose partial file
/// is there. Long names may differ only in what is cut.
Place Destination::set_apart(Place place) const {
  const bool is_cut = place.trace.part.size() < place.trace.name.size() + PART_SUFFIX.size();
  return rules_.is_shared || is_cut ? with_part_of_its_own(std::move(place)) : place;
}

awaitable<void> Destination::rename(std::string key, Place& place) {
  Place other = co_await next_place(std::move(key), place.trace.planned, {}, false);
  place.trace.name = other.trace.name;
  place.target = std::move(other.target);
  place.claim = std::move(other.claim);
  place.number = other.number;
}

Destination::Sight Destination::look_ahead(const std::string& planned) const {
  try {
    const std::string name = fitted(planned);
    const fs::path target = real_path_of(root_, name);
    const auto standing = platform::status_of(target);
    const bool has_number = rules_.takes_standing() && is_beside(target, numbered(name, 2));
    const bool is_free = !standing && !has_number && !is_beside(target, part_of(name));
    return {.free_target = is_free ? target.native() : PathText(),
            .is_undecided = standing && standing->is_regular && !has_number && rules_.takes_standing()};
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
  return set_apart({.trace = {.planned = name, .part = std::move(part), .name = name},
                    .part = target + PathText(PART_SUFFIX),
                    .target = std::move(target),
                    .claim = std::move(claimed)});
}

std::shared_ptr<PartFile> Destination::open(std::string key, const Place& place, std::int64_t kept) const {
  return std::make_shared<PartFile>(ledger_, std::move(key), Root{root_.native(), rules_.mount}, place, kept);
}

awaitable<void> Destination::discard(std::string key, Place& place) {
  Place next = with_part_of_its_own(place);
  next.begun.reset();
  const bool is_gone = co_await pool_.run([ledger = ledger_, key = std::move(key), part = place.part, other = next.part,
                                           has_part = place.begun.has_value()] {
    const bool is_removed = !has_part || remove_if_possible(part, other);
    ledger->forget({{key}});
    return is_removed;
  });
  if (is_gone) {
    place.begun.reset();
  } else {
    place = std::move(next);
  }
}

awaitable<Ownership> Destination::owner_of(std::string key, std::string name) {
  const CountingGate::Place turn = co_await questions_.enter();
  co_return co_await pool_.run(
      [ask = ask_core_, key = std::move(key), name = std::move(name)] { return ask(key, name); });
}

}  // namespace qv_sdk::transfer
