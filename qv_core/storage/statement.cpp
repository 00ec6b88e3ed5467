/*
 * Wraps one prepared SQLite statement and the row it stands on, and turns SQLite's result codes
 * into a `DatabaseError`. A run goes through `bind`, then `step` until it returns false, then
 * `reset`, and can start over with new values. `Statement` and its `Row` share the same SQLite
 * handle, which the `Statement` owns, so a row is of no use once its statement is gone or has
 * moved on. Column names are copied into the row and renewed when SQLite plans the statement
 * again.
 */
#include "qv_core/storage/statement.hpp"

#include <fmt/core.h>
#include <sqlite3.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <system_error>

#include "qv_core/platform/space.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::storage {

namespace text = qv_sdk::text;

namespace {

/// SQLite reports `SQLITE_FULL` only if the disk itself is full. If a quota is used up, or there is no space for one of
/// its side files, it reports an I/O error, and the reason is in `errno`.
bool is_disk_full(int code, int extended_code) {
  const std::error_code reason(errno, std::generic_category());
  // `errno` counts only together with an I/O error, since it may be left over from an unrelated
  // call.
  return code == SQLITE_FULL || extended_code == SQLITE_IOERR_SHMSIZE ||
         (code == SQLITE_IOERR && platform::is_out_of_space(reason));
}

// Reads the code and message of the connection's latest call, so it has to run before anything
// else uses that connection. A full disk is tested first, because it can come as a plain I/O error
// that would otherwise end as `OTHER`.
DatabaseError error_of(sqlite3* connection) {
  using enum DatabaseError::Cause;
  const int code = sqlite3_errcode(connection);
  if (is_disk_full(code, sqlite3_extended_errcode(connection))) {
    return DatabaseError(
        fmt::format("there is no room left on the disk for {}", sqlite3_db_filename(connection, "main")), NO_SPACE);
  }
  if (code == SQLITE_CORRUPT || code == SQLITE_NOTADB) {
    return DatabaseError(
        fmt::format("{} is damaged: {}", sqlite3_db_filename(connection, "main"), sqlite3_errmsg(connection)), DAMAGE);
  }
  return DatabaseError(sqlite3_errmsg(connection), code == SQLITE_BUSY ? BUSY : OTHER);
}

}  // namespace

text::JsonObject Row::to_json() const {
  std::vector<text::JsonMember> members;
  members.reserve(names_.size());
  for (int position = 0; const std::string& name : names_) {
    switch (type_of(position)) {
      case SQLITE_INTEGER:
        members.push_back({name, get<std::int64_t>(position)});
        break;
      case SQLITE_FLOAT:
        members.push_back({name, get<double>(position)});
        break;
      default:
        // Covers text and NULL, which becomes an empty optional. A blob lands here too, and `read`
        // refuses it as not being a text.
        members.push_back({name, get<std::optional<std::string>>(position)});
    }
    ++position;
  }
  return text::JsonObject(std::move(members));
}

// Copies the names, because SQLite's own pointers end when the statement is planned again or
// finalized. A null name means that memory ran out.
void Row::learn_names() {
  names_.clear();
  for (int position = 0; position < sqlite3_column_count(statement_); ++position) {
    const char* name = sqlite3_column_name(statement_, position);
    if (name == nullptr) {
      throw std::bad_alloc();
    }
    names_.emplace_back(name);
  }
}

// If two columns share a name, as in a join of two tables with a "key", the first one is found.
// The second can still be read by its position.
int Row::position_of(std::string_view name) const {
  const auto found = std::ranges::find(names_, name);
  if (found == names_.end()) {
    throw DatabaseError(fmt::format("the row has no column {}", text::quote(name)));
  }
  return static_cast<int>(found - names_.begin());
}

int Row::type_of(int position) const {
  // SQLite leaves a position outside the row undefined, so it's checked here. Before the first row
  // `names_` is empty, and every position is refused.
  if (position < 0 || std::cmp_greater_equal(position, names_.size())) {
    throw DatabaseError(fmt::format("the row has no column {}", position));
  }
  return sqlite3_column_type(statement_, position);
}

// The message doesn't show the value: it may be a person's cookie.
void Row::refuse(int position, std::string_view expected) const {
  throw DatabaseError(
      fmt::format("column {} does not hold {}", text::quote(names_[static_cast<std::size_t>(position)]), expected));
}

bool Row::is_null(int position) const { return type_of(position) == SQLITE_NULL; }

void Row::read(int position, std::int64_t& number) const {
  // SQLite would convert instead of failing: the text "abc" would be read as 0. Hence each `read`
  // checks the stored type before it fetches the value.
  if (type_of(position) != SQLITE_INTEGER) {
    refuse(position, "an integer");
  }
  number = sqlite3_column_int64(statement_, position);
}

void Row::read(int position, double& number) const {
  // Integers pass as well: a stored 3 is read as 3.0. The reverse isn't allowed, so a stored 3.0
  // can't be read as an integer.
  if (const int type = type_of(position); type != SQLITE_FLOAT && type != SQLITE_INTEGER) {
    refuse(position, "a number");
  }
  number = sqlite3_column_double(statement_, position);
}

void Row::read(int position, std::string_view& text) const {
  if (type_of(position) != SQLITE_TEXT) {
    refuse(position, "a text");
  }
  // The text is fetched before its length, since `sqlite3_column_bytes` then counts the bytes of
  // that same UTF-8 form. The view points into SQLite's memory, which the next `step` or `reset`
  // may free or overwrite. As the type is known to be text, a null pointer can only mean that
  // memory ran out.
  const auto* first = reinterpret_cast<const char*>(sqlite3_column_text(statement_, position));
  if (first == nullptr) {
    throw std::bad_alloc();
  }
  text = {first, static_cast<std::size_t>(sqlite3_column_bytes(statement_, position))};
}

void Row::read(int position, Blob& blob) const {
  if (type_of(position) != SQLITE_BLOB) {
    refuse(position, "a blob");
  }
  const auto* first = static_cast<const char*>(sqlite3_column_blob(statement_, position));
  // For an empty blob SQLite returns a null pointer and a length of 0, which gives an empty range.
  // The bytes are copied, so a `Blob` outlives the row.
  blob.bytes.assign(first, first + sqlite3_column_bytes(statement_, position));
}

void Statement::Finalize::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

Statement::Statement(sqlite3* connection, std::string_view sql) {
  sqlite3_stmt* prepared = nullptr;
  const char* tail = nullptr;
  if (sqlite3_prepare_v2(connection, sql.data(), static_cast<int>(sql.size()), &prepared, &tail) != SQLITE_OK) {
    throw error_of(connection);
  }
  // Takes ownership before the check below can throw, so that the statement is finalized in that
  // case too. For "SELECT 1; SELECT 2", `tail` is " SELECT 2", which isn't blank. A text with
  // nothing but spaces or a comment leaves `prepared` null.
  handle_.reset(prepared);
  // SQLite prepares the first statement of a text and ignores the rest, which would never run.
  if (prepared == nullptr || !text::is_blank({tail, sql.data() + sql.size()})) {
    throw DatabaseError("exactly one statement can be executed at a time");
  }
  row_ = Row(prepared);
}

bool Statement::step() {
  const int result = sqlite3_step(handle_.get());
  if (result != SQLITE_ROW) {
    // `check` throws for any other result, so false means that the run ended without an error.
    check(result == SQLITE_DONE ? SQLITE_OK : result);
    return false;
  }
  // SQLite plans a statement anew when the schema has changed, and "*" may then mean other columns.
  if (const int plan = sqlite3_stmt_status(handle_.get(), SQLITE_STMTSTATUS_REPREPARE, 0); plan != names_of_plan_) {
    row_.learn_names();
    names_of_plan_ = plan;
  }
  return true;
}

void Statement::finish() { check(sqlite3_reset(handle_.get())); }

void Statement::reset() noexcept {
  sqlite3_reset(handle_.get());  // its result only repeats the error that `step` threw
  // Sets every parameter to NULL, so that no pointer to a borrowed text or blob stays behind once
  // the caller's values are gone.
  sqlite3_clear_bindings(handle_.get());
}

// SQLite numbers parameters from 1, so `bound_` is raised before use and then equals the number of
// values bound so far. A value too many fails here with `SQLITE_RANGE`. Binding to a statement in
// the middle of a run fails as well, so `reset` or `finish` has to come first.
void Statement::put_null() { check(sqlite3_bind_null(handle_.get(), ++bound_)); }
void Statement::put_integer(std::int64_t number) { check(sqlite3_bind_int64(handle_.get(), ++bound_, number)); }
void Statement::put_real(double number) { check(sqlite3_bind_double(handle_.get(), ++bound_, number)); }

// An empty text may have a null pointer, which SQLite would store as NULL.
void Statement::put_text(std::string_view text) {
  check(sqlite3_bind_text64(handle_.get(), ++bound_, text.empty() ? "" : text.data(), text.size(),
                            bind_mode_ == BindMode::COPY ? SQLITE_TRANSIENT : SQLITE_STATIC, SQLITE_UTF8));
}

void Statement::put_blob(std::string_view bytes) {
  // As with an empty text, a null pointer would be stored as NULL, so an empty blob is bound as a
  // blob of zero bytes.
  check(bytes.empty() ? sqlite3_bind_zeroblob(handle_.get(), ++bound_, 0)
                      : sqlite3_bind_blob64(handle_.get(), ++bound_, bytes.data(), bytes.size(),
                                            bind_mode_ == BindMode::COPY ? SQLITE_TRANSIENT : SQLITE_STATIC));
}

void Statement::check_all_bound() const {
  // Finds missing values: three "?" and two values give 3 and 2. SQLite itself wouldn't complain,
  // and would run with NULL or an earlier value in the third.
  if (const int expected = sqlite3_bind_parameter_count(handle_.get()); expected != bound_) {
    throw DatabaseError(fmt::format("the statement takes {} parameters, and got {}", expected, bound_));
  }
}

void Statement::check(int result) const {
  if (result != SQLITE_OK) {
    throw error_of(sqlite3_db_handle(handle_.get()));
  }
}

std::string placeholders(std::size_t count) {
  std::string marks;
  for (std::size_t i = 0; i < count; ++i) {
    // A count of 0 gives an empty text.
    marks += i == 0 ? "?" : ",?";
  }
  return marks;
}

}  // namespace qv_core::storage
