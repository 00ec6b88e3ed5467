#include "qv_core/run/file_list.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv_core/isotime.hpp"
#include "qv_core/run/item_meta.hpp"
#include "qv_core/storage/gradual.hpp"
#include "qv_sdk/categories.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::run {
namespace {

using namespace qv_sdk::text;
using storage::ItemState;
using storage::Row;

constexpr std::string_view COLUMNS =
    "key, seq, landed_seq, state, path, size, name_hint, size_hint, mime_hint, url, source_page, description, "
    "group_id, position, seen_at, favorite, created_at, updated_at, category, width, height, duration, published_at";

constexpr std::string_view SHOWN_NAME = "COALESCE(NULLIF(path, ''), NULLIF(name_hint, ''), key)";

/// The most words of a search. No name holds more, and SQLite takes no condition that is much longer.
constexpr std::size_t MAX_WORDS = 400;

struct Order {
  std::string_view name;
  std::string_view column;  ///< {0} is the shown name
  bool may_be_missing = false;
};

constexpr Order ORDERS[] = {
    {ARRIVAL, "seq"},
    {"name", "replace({0}, rtrim({0}, replace({0}, '/', '')), '') COLLATE NOCASE"},  // what follows its last slash
    {"size", "size", true},
    {"created", "created_at"},
    {"state", "state"},
    {"published", "published_at", true},
    {"resolution", "width * height", true},
    {"duration", "duration", true},
};

/// Returns what follows ORDER BY. It ends in `seq`, which is unique. Without that, SQLite might order equal files
/// differently on the next page, which would show one file twice and another never.
std::string order_of(const Selection& selection) {
  const auto* const known = std::ranges::find(ORDERS, selection.order, &Order::name);
  const auto& [name, column, may_be_missing] = known == std::end(ORDERS) ? ORDERS[0] : *known;
  return fmt::format("{0} {1}{2}, seq {1}", fmt::format(fmt::runtime(column), SHOWN_NAME),
                     selection.descending ? "DESC" : "ASC", may_be_missing ? " NULLS LAST" : "");
}

std::vector<std::string> folded_words(std::string_view search) {
  std::vector<std::string> folded;
  std::ranges::transform(words(search), std::back_inserter(folded), search_form);
  return folded;
}

std::vector<std::string> categories_in(std::string_view names) {
  std::vector<std::string> categories;
  for (const std::string_view name : split(names, ",")) {
    if (!is_blank(name)) {
      categories.emplace_back(trim(name));
    }
  }
  return categories;
}

/// Returns the stored states that a person sees as the selected one.
std::vector<std::string> stored_states(const Selection& selection) {
  const std::string pending(text_of(ItemState::PENDING));
  const std::string active(text_of(ItemState::ACTIVE));
  const std::string wanted = selection.state.value_or(std::string(text_of(ItemState::DONE)));
  if (selection.is_running || (wanted != pending && wanted != active)) {
    return {wanted};
  }
  return wanted == pending ? std::vector{pending, active} : std::vector<std::string>();
}

/// Returns how many files are in the selected state, or `std::nullopt` if that isn't counted.
std::optional<std::int64_t> count_in_state(const Selection& selection, const Counts& counts) {
  std::int64_t files = 0;
  for (const std::string& state : stored_states(selection)) {
    const auto known = member_of<ItemState>(state);
    const auto counted = known ? counts.in(*known) : std::nullopt;
    if (!counted) {
      return std::nullopt;
    }
    files += *counted;
  }
  return files;
}

/// Which rows a list has, and in which order. `listing` and `locate` share this, so that a place in the list is the
/// same for both.
struct Query {
  /// If `is_read_in_order`, SQLite goes along the index of the order, up to the end of the page. Otherwise it takes all
  /// of the plug-in's files in that state, by their index, and sorts them.
  Query(std::string_view plugin_id, const Selection& selection, std::optional<std::int64_t> since = {},
        bool is_read_in_order = false)
      : plugin(plugin_id),
        states(stored_states(selection)),
        categories(categories_in(selection.category.value_or(""))),
        words(folded_words(selection.search.value_or(""))) {
    where = fmt::format(
        "WHERE {0}plugin_id = ? AND {0}state IN ({1}){2}{3}{4}",
        is_read_in_order ? "+" : "",  // SQLite uses no index for a column with "+"
        storage::placeholders(states.size()), selection.unseen ? " AND seen_at IS NULL" : "",
        selection.favorite ? " AND favorite = 1" : "",
        categories.empty() ? "" : fmt::format(" AND category IN ({})", storage::placeholders(categories.size())));
    if (words.size() > MAX_WORDS) {
      where += " AND FALSE";
      words.clear();
    }
    for (std::size_t i = 0; i < words.size(); ++i) {
      where += fmt::format(" AND instr(qv_search_form({}), ?) > 0", SHOWN_NAME);
    }
    if (since) {
      where += " AND landed_seq > ?";
      landed_after.push_back(*since);
    }
    order = since ? "landed_seq, seq" : order_of(selection);
  }

  std::string where;
  std::string order;

  // The parameters of `where`.
  std::string_view plugin;
  std::vector<std::string> states;
  std::vector<std::string> categories;
  std::vector<std::string> words;
  std::vector<std::int64_t> landed_after{};
};

/// Returns the keys without repetitions. Otherwise a file that is named twice would count twice if a portion ends
/// between the two.
std::vector<std::string_view> unique_keys(std::span<const std::string> keys) {
  std::vector<std::string_view> unique(keys.begin(), keys.end());
  std::ranges::sort(unique);
  const auto repeated = std::ranges::unique(unique);
  unique.erase(repeated.begin(), repeated.end());
  return unique;
}

JsonObject to_item(const Row& row, bool is_running) {
  JsonObject item = row.to_json();
  item.set("favorite", is_true(item["favorite"]));
  if (!is_running && item["state"] == Json(ItemState::ACTIVE)) {
    item.set("state", ItemState::PENDING);
  }
  return item;
}

}  // namespace

/// The inner SELECT sorts only the numbers of rows. With their columns, the last page would take ten times as long.
Listing FileList::listing(const Selection& selection, const Page& page, const Counts& counts) const {
  Listing listing{.offset = std::max<std::int64_t>(page.offset, 0), .latest_landed = latest_landed()};
  const Query query(plugin_id_, selection, page.since, is_read_in_order(selection, page.since, counts));
  for (const Row& row : db_.query(fmt::format("SELECT {0} FROM item WHERE rowid IN "
                                              "(SELECT rowid FROM item {1} ORDER BY {2} LIMIT ? OFFSET ?) ORDER BY {2}",
                                              COLUMNS, query.where, query.order),
                                  query.plugin, query.states, query.categories, query.words, query.landed_after,
                                  std::clamp<std::int64_t>(page.limit, 1, MAX_PAGE_SIZE), listing.offset)) {
    listing.items.emplace_back(to_item(row, selection.is_running));
  }
  const bool is_whole_state = !page.since && !selection.unseen && !selection.favorite && query.categories.empty() &&
                              is_blank(selection.search.value_or(""));
  if (const auto counted = is_whole_state ? count_in_state(selection, counts) : std::nullopt) {
    const std::int64_t end = listing.items.empty() ? 0 : listing.offset + std::ssize(listing.items);
    listing.matched = std::max(*counted, end);  // some may have landed since they were counted
  } else {
    listing.matched = db_.value<std::int64_t>(fmt::format("SELECT COUNT(*) FROM item {}", query.where), query.plugin,
                                              query.states, query.categories, query.words, query.landed_after);
  }
  return listing;
}

/// Returns whether SQLite should go along the index of the order. That pays if at least half of the files on the way
/// are in the selected state, even if a search then finds none among them. Otherwise, to find a few failures, SQLite
/// would go through a million files that have landed.
bool FileList::is_read_in_order(const Selection& selection, std::optional<std::int64_t> since,
                                const Counts& counts) const {
  const bool is_by_arrival = order_of(selection).starts_with("seq ");
  if (!since && !is_by_arrival) {
    return false;
  }
  const auto highest =
      db_.value<std::optional<std::int64_t>>(since ? "SELECT MAX(landed_seq) FROM item" : "SELECT MAX(seq) FROM item");
  const std::int64_t rows_in_range = highest.value_or(0) - std::max<std::int64_t>(since.value_or(0), 0);
  return rows_in_range / 2 <= count_in_state(selection, counts).value_or(0);
}

/// The "+" has SQLite begin at the end of the index by `landed_seq`, where the latest is.
std::int64_t FileList::latest_landed() const {
  return db_
      .value<std::optional<std::int64_t>>(
          "SELECT landed_seq FROM item WHERE +plugin_id = ? AND landed_seq IS NOT NULL "
          "ORDER BY landed_seq DESC LIMIT 1",
          plugin_id_)
      .value_or(0);
}

/// SQLite numbers the rows in the list's own order. To count those that come before the file, by comparing with it,
/// would need SQLite's collation and its place for NULL all over again.
std::optional<std::int64_t> FileList::locate(std::string_view key, const Selection& selection) const {
  const Query query(plugin_id_, selection);
  return db_.value<std::optional<std::int64_t>>(
      fmt::format("SELECT at FROM (SELECT key, ROW_NUMBER() OVER (ORDER BY {}) - 1 AS at FROM item {}) WHERE key = ?",
                  query.order, query.where),
      query.plugin, query.states, query.categories, query.words, key);
}

std::optional<std::string> FileList::path_of(std::string_view key) const {
  return db_.value<std::optional<std::string>>("SELECT path FROM item WHERE key = ? AND plugin_id = ?", key,
                                               plugin_id_);
}

std::vector<std::string> FileList::paths_of(std::span<const std::string> keys) const {
  const auto unique = unique_keys(keys);
  std::vector<std::string> paths;
  for (const auto portion : storage::portions(unique)) {
    read_paths(portion, paths);
  }
  return paths;
}

void FileList::read_paths(const auto& keys, std::vector<std::string>& paths) const {
  for (const Row& row :
       db_.query(fmt::format("SELECT path FROM item WHERE +plugin_id = ? AND path IS NOT NULL AND key IN ({})",
                             storage::placeholders(keys.size())),
                 plugin_id_, keys)) {
    paths.push_back(row.get<std::string>(0));
  }
}

std::optional<JsonObject> FileList::meta_of(std::string_view key) const { return run::meta_of(db_, plugin_id_, key); }

// These changes move `updated_at`, the version of the file, except for marks. If marks did too, each file would count
// as changed since it was seen.

namespace {

constexpr std::string_view SET_MARKS = "seen_at = iif(?1 IS NULL, seen_at, ?2), favorite = COALESCE(?3, favorite)";

/// Whether a row has other marks than those that are wanted. A file that was fetched anew since the person looked at it
/// counts as unseen.
constexpr std::string_view MARKS_DIFFER =
    "(favorite != ?3 OR CASE ?1 WHEN TRUE THEN seen_at IS NULL OR seen_at < updated_at "
    "WHEN FALSE THEN seen_at IS NOT NULL END)";

std::optional<std::string> seen_at(const Marks& marks) {
  return marks.seen.value_or(false) ? std::optional(iso_now_to_the_millisecond()) : std::nullopt;
}

}  // namespace

std::int64_t FileList::mark(std::span<const std::string> keys, const Marks& marks) {
  return storage::change_gradually(db_, unique_keys(keys), [&, at = seen_at(marks)](const auto& portion) {
    return update(portion, SET_MARKS, marks.seen, at, marks.favorite);
  });
}

std::int64_t FileList::mark_everything(const Marks& marks) {
  storage::change_gradually(db_,
                            {.table = "item",
                             .what = fmt::format("UPDATE item SET {}", SET_MARKS),
                             .where = fmt::format("+plugin_id = ?4 AND {}", MARKS_DIFFER)},
                            marks.seen, seen_at(marks), marks.favorite, plugin_id_);
  return db_.value<std::int64_t>("SELECT COUNT(*) FROM item WHERE plugin_id = ?", plugin_id_);
}

FileList::DiscardedItems FileList::discard(std::span<const std::string> keys) {
  DiscardedItems discarded;
  discarded.items = storage::change_gradually(db_, unique_keys(keys), [&](const auto& portion) {
    constexpr std::string_view SET = "state = ?, path = NULL, part_path = NULL, resume = NULL, updated_at = ?";
    const std::size_t before = discarded.paths.size();
    read_paths(portion, discarded.paths);
    const std::string now = iso_now_to_the_millisecond();
    for (const auto files : storage::portions(std::span(discarded.paths).subspan(before))) {
      db_.execute(fmt::format("UPDATE item SET {} WHERE +plugin_id != ? AND path != '' AND path IN ({})", SET,
                              storage::placeholders(files.size())),
                  ItemState::DISCARDED, now, plugin_id_, files);
    }
    return update(portion, SET, ItemState::DISCARDED, now);
  });
  return discarded;
}

/// The column for the name of a partial file is free once the file has landed.
void FileList::note_rename(std::string_view key, const std::optional<std::string>& path) {
  db_.execute("UPDATE item SET part_path = ? WHERE path = ?", path, path_of(key));
}

void FileList::rename(std::string_view key, const std::string& path) {
  db_.execute("UPDATE item SET path = ?, part_path = NULL, category = ?, updated_at = ? WHERE path = ?", path,
              qv_sdk::category_of_name(path), iso_now_to_the_millisecond(), path_of(key));
}

/// With "+", SQLite looks for the files by the key, and not through all that the plug-in has.
template <class... Values>
std::int64_t FileList::update(const auto& keys, std::string_view set, const Values&... values) {
  return db_.execute(
      fmt::format("UPDATE item SET {} WHERE +plugin_id = ? AND key IN ({})", set, storage::placeholders(keys.size())),
      values..., plugin_id_, keys);
}

}  // namespace qv_core::run
