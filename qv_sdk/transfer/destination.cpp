#include "qv_sdk/transfer/destination.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <random>

#include "qv_sdk/paths.hpp"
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

/// With its dot. Anything longer is a part of the name, as in "Mr. Smith goes on a long journey".
constexpr std::size_t LONGEST_EXTENSION = 32;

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
  const std::size_t dot = last.rfind('.');
  const bool has_extension = dot != 0 && dot != std::string_view::npos && last.size() - dot <= LONGEST_EXTENSION;
  const std::size_t stem = has_extension ? name.size() - last.size() + dot : name.size();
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
  bool is_whole(const Trace& trace) const {
    return !trace.replaces && is_all_of(trace, standing) && !is_all_of(trace, partial);
  }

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

awaitable<Found> look(loop::Pool& pool, fs::path root, std::string name, std::string part) {
  co_return co_await pool.run([=] { return find(root, name, part); });
}

}  // namespace

std::string part_of(std::string_view name) { return with_ending(name, PART_SUFFIX); }

std::optional<std::string> leftover_of(const fs::path& root, const Trace& trace) {
  const Found found = find_mended(root, trace);
  if (found.is_whole(trace)) {
    return trace.name;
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
  const Traces traces = ledger_->traces();
  std::unordered_map<std::string, int> owners;  // of each partial file
  for (const auto& [key, trace] : traces) {
    ++owners[rules_.names.fold(trace.part)];
  }
  std::vector<std::string> gone;
  for (const auto& [key, trace] : traces) {
    try {
      const Found found = find_mended(root_, trace);
      if (owners.at(rules_.names.fold(trace.part)) > 1) {
        platform::remove_at(found.part);  // begun on a disk where these were two
      } else if ((found.partial || found.standing) && !(found.is_whole(trace) && knows(key))) {
        kept_.emplace(key, try_claim(found.target.native()));
        continue;
      }
    } catch (const work::PermanentError&) {  // the name leads elsewhere by now  NOLINT(bugprone-empty-catch)
    }
    gone.push_back(key);
  }
  if (!gone.empty()) {
    ledger_->forget(gone);
  }
}

awaitable<std::optional<Place>> Destination::left_of(std::string key, std::optional<std::string> planned) {
  const auto kept = kept_.extract(key);
  const std::optional<Trace> trace = ledger_->trace_of(key);
  if (!trace) {
    co_return std::nullopt;
  }
  const Found found = co_await pool_.run([root = root_, trace = *trace] { return find_mended(root, trace); });
  const bool is_whole = found.is_whole(*trace);
  Place place{
      .trace = *trace, .part = found.part.native(), .target = found.target.native(), .begun = found.begun(*trace)};
  if (found.has_file()) {
    place.arrival = is_whole ? Arrival::LANDED : Arrival::AWAITED;
    place.standing = is_whole || trace->replaces ? found.standing : std::nullopt;
  }
  const bool is_wanted = planned.value_or(trace->planned) == trace->planned &&
                         (!trace->replaces || rules_.on_existing == OnExisting::REFRESH);
  if (!is_wanted || (!place.begun && place.arrival == Arrival::AWAITED)) {
    co_await discard(std::move(key), std::move(place));
    co_return std::nullopt;
  }
  place.claim = kept ? kept.mapped() : try_claim(place.target);
  co_return place.claim ? std::optional(std::move(place)) : std::nullopt;
}

awaitable<Place> Destination::place_for(std::string key, std::string planned) {
  planned = fitted(planned);
  if (auto place = co_await left_of(key, planned)) {
    co_return *std::move(place);
  }
  co_return co_await next_place(std::move(key), std::move(planned), rules_.on_existing != OnExisting::BOTH);
}

awaitable<std::optional<Place>> Destination::place_of_own(std::string key, std::string name) {
  const auto refuse_if = [&](bool is_in_doubt) {
    if (is_in_doubt) {
      throw work::PermanentError("download.collision_unresolved", {{"path", name}});
    }
  };
  auto place = co_await left_of(key, name);
  if (!place || place->arrival != Arrival::AWAITED) {
    place.reset();
    const Found found = co_await look(pool_, root_, name, part_of(name));
    if (!found.has_file()) {
      co_return std::nullopt;
    }
    refuse_if(found.partial.has_value());
    place = set_apart({.trace = {.planned = name, .part = part_of(name), .name = name, .replaces = true},
                       .part = found.part.native(),
                       .target = found.target.native(),
                       .standing = found.standing,
                       .claim = try_claim(found.target.native())});
  }
  refuse_if(rules_.is_shared && (co_await owner_of(std::move(key), name)).is_held);
  co_return place;
}

/// Returns a place at the first number whose name is free. With `takes_standing`, the name of a file that no item holds
/// counts as free: that file is this one, or an older version of it.
awaitable<Place> Destination::next_place(std::string key, std::string planned, bool takes_standing) {
  const std::string folded = rules_.names.fold(planned);
  const auto known = next_numbers_.find(folded);
  for (std::int64_t number = known == next_numbers_.end() ? 1 : known->second; number <= MOST_NUMBERS; ++number) {
    const std::string name = numbered(planned, number);
    Found found = co_await look(pool_, root_, name, part_of(name));
    const auto claimed = try_claim(found.target.native());
    const auto is_free = [&] { return !found.partial && (!found.standing || (takes_standing && found.has_file())); };
    if (!claimed || !is_free()) {
      continue;
    }
    Ownership owner;
    if (found.standing || rules_.has_earlier_files) {
      owner = co_await owner_of(key, name);
    }
    if (found.standing && !owner.is_held) {  // look again, since a deletion may just have removed it
      found = co_await look(pool_, root_, name, part_of(name));
    }
    if (owner.is_held || !is_free()) {
      continue;
    }
    if (number > 1) {
      next_numbers_[folded] = number + 1;
    }
    co_return set_apart(
        {.trace = {.planned = planned, .part = part_of(name), .name = name, .replaces = found.standing.has_value()},
         .part = found.part.native(),
         .target = found.target.native(),
         .standing = found.standing,
         .arrival =
             found.standing && rules_.on_existing == OnExisting::RECOGNISE ? Arrival::RECOGNISED : Arrival::AWAITED,
         .was_fetched = found.standing && owner.was_fetched,
         .claim = claimed});
  }
  throw work::PermanentError("download.collision_unresolved", {{"path", planned}});
}

/// In a folder that projects share, gives the partial file a name that no other can choose. Two projects may want the
/// same name in the same moment, and after a kill neither could tell whose partial file is there.
Place Destination::set_apart(Place place) const {
  if (rules_.is_shared) {
    place.trace.part = with_ending(place.trace.name, fmt::format(".{:08x}{}", std::random_device()(), PART_SUFFIX));
    place.part = fs::path(place.part).replace_filename(text::to_path(text::after_last(place.trace.part, "/")));
  }
  return place;
}

awaitable<void> Destination::rename(std::string key, Place& place) {
  Place other = co_await next_place(std::move(key), place.trace.planned, false);
  place.trace.name = other.trace.name;
  place.target = std::move(other.target);
  place.claim = std::move(other.claim);
}

PathText Destination::free_target(const std::string& planned) const {
  try {
    const std::string name = fitted(planned);
    const Found found = find(root_, name, part_of(name));
    return found.standing || found.partial ? PathText() : found.target.native();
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
  const bool is_cut = part.size() < name.size() + PART_SUFFIX.size();
  PathText real_part = is_cut ? fs::path(target).replace_filename(text::to_path(text::after_last(part, "/"))).native()
                              : target + PathText(PART_SUFFIX);
  return Place{.trace = {.planned = name, .part = std::move(part), .name = name},
               .part = std::move(real_part),
               .target = std::move(target),
               .claim = std::move(claimed)};
}

std::shared_ptr<PartFile> Destination::open(std::string key, const Place& place, std::int64_t kept) const {
  return std::make_shared<PartFile>(ledger_, std::move(key), root_, place, kept);
}

awaitable<void> Destination::discard(std::string key, Place place) {
  co_await pool_.run(
      [ledger = ledger_, key = std::move(key), part = std::move(place.part), has_part = place.begun.has_value()] {
        if (has_part) {
          platform::remove_at(part);
        }
        ledger->forget({{key}});
      });
}

awaitable<Ownership> Destination::owner_of(std::string key, std::string name) {
  const CountingGate::Place turn = co_await questions_.enter();
  co_return co_await pool_.run(
      [ask = ask_core_, key = std::move(key), name = std::move(name)] { return ask(key, name); });
}

}  // namespace qv_sdk::transfer
