#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <ranges>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_sdk/text/enumeration.hpp"
#include "qv_sdk/text/json.hpp"

struct sqlite3;
struct sqlite3_stmt;

/// How values are bound to an SQL statement and read from its rows. A `Database` runs the statements.
namespace qv_core::storage {

/// A failure that SQLite reports, in its own words, or a statement or column that is used wrongly.
class DatabaseError : public std::runtime_error {
 public:
  enum class Cause { OTHER, BUSY, DAMAGE, NO_SPACE };

  explicit DatabaseError(const std::string& what, Cause cause = Cause::OTHER)
      : std::runtime_error(what), cause_(cause) {}

  /// Returns whether another connection's lock was in the way, so that a later try may succeed.
  bool is_busy() const { return cause_ == Cause::BUSY; }

  /// Returns whether the file is damaged, or no SQLite database at all. `what()` then names the file.
  bool is_damage() const { return cause_ == Cause::DAMAGE; }

  /// Returns whether the disk was full. `what()` then says so in words, and names the file.
  bool is_out_of_space() const { return cause_ == Cause::NO_SPACE; }

 private:
  Cause cause_;
};

/// Binary data, stored as a BLOB.
struct Blob {
  std::string bytes;
  bool operator==(const Blob&) const = default;
};

/// The current row of a running statement. A column can only be read as the type that SQLite stores in it:
///
/// | stored  | read as                                                                  |
/// |---------|--------------------------------------------------------------------------|
/// | integer | `std::int64_t`, `bool`, `double`                                         |
/// | real    | `double`                                                                 |
/// | text    | `std::string`, an enumeration, a `std::string_view` until the next row   |
/// | blob    | `Blob`                                                                   |
/// | NULL    | an empty `std::optional` of any of these                                 |
///
/// Any other type throws a DatabaseError, so that an unexpected NULL never passes for a zero.
class Row {
 public:
  template <class T>
  T get(int position) const {
    T value{};
    read(position, value);
    return value;
  }
  template <class T>
  T get(std::string_view name) const {
    return get<T>(position_of(name));
  }

  /// Returns every column under its name. Throws a DatabaseError for a blob, which JSON can't hold.
  qv_sdk::text::JsonObject to_json() const;

 private:
  friend class Statement;

  explicit Row(sqlite3_stmt* statement) : statement_(statement) {}

  void learn_names();
  int position_of(std::string_view name) const;
  int type_of(int position) const;
  [[noreturn]] void refuse(int position, std::string_view expected) const;

  bool is_null(int position) const;
  void read(int position, std::int64_t& number) const;
  void read(int position, double& number) const;
  void read(int position, std::string_view& text) const;
  void read(int position, Blob& blob) const;
  void read(int position, bool& flag) const { flag = get<std::int64_t>(position) != 0; }
  void read(int position, std::string& text) const { text = get<std::string_view>(position); }

  template <qv_sdk::text::Enumeration E>
  void read(int position, E& member) const {
    const auto found = qv_sdk::text::member_of<E>(get<std::string_view>(position));
    if (!found) {
      refuse(position, "a word that this build knows");
    }
    member = *found;
  }

  template <class T>
  void read(int position, std::optional<T>& value) const {
    if (!is_null(position)) {
      value = get<T>(position);
    }
  }

  sqlite3_stmt* statement_;
  std::vector<std::string> names_;
};

/// A prepared statement, which can be run many times.
class Statement {
 public:
  /// Throws a DatabaseError unless `sql` is exactly one valid statement.
  Statement(sqlite3* connection, std::string_view sql);

  /// Whether SQLite copies the bound texts and blobs. `COPY` is needed if the run outlasts the parameters.
  enum class BindMode { BORROW, COPY };

  /// Binds a value to every "?", in order: a number, a flag, a text, an enumeration, a `Blob`, `nullptr` or an optional
  /// of these. A list is bound to as many "?" as it has elements. Throws a DatabaseError if there are more or fewer
  /// values than "?".
  template <class... Values>
  void bind(BindMode bind_mode, const Values&... values) {
    bind_mode_ = bind_mode;
    bound_ = 0;
    (put(values), ...);
    check_all_bound();
  }

  /// Moves to the next row. Returns false if there is none.
  bool step();
  const Row& row() const { return row_; }

  /// Ends the run before its last row. Outside a transaction, this commits what the statement has written, so it can
  /// throw.
  void finish();

  /// Releases the run's locks and parameters, however far it came.
  void reset() noexcept;

 private:
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const;
  };

  template <class T>
  void put(const T& value) {
    if constexpr (std::is_null_pointer_v<T>) {
      put_null();
    } else if constexpr (std::integral<T>) {
      put_integer(static_cast<std::int64_t>(value));
    } else if constexpr (std::floating_point<T>) {
      put_real(value);
    } else if constexpr (qv_sdk::text::Enumeration<T>) {
      put_text(qv_sdk::text::text_of(value));
    } else if constexpr (std::convertible_to<T, std::string_view>) {
      put_text(value);
    } else if constexpr (std::same_as<T, Blob>) {
      put_blob(value.bytes);
    } else if constexpr (std::ranges::contiguous_range<T>) {
      for (const auto& element : value) {
        put(element);
      }
    } else {
      value.has_value() ? put(*value) : put_null();
    }
  }
  void put_null();
  void put_integer(std::int64_t number);
  void put_real(double number);
  void put_text(std::string_view text);
  void put_blob(std::string_view bytes);
  void check_all_bound() const;
  void check(int result) const;

  std::unique_ptr<sqlite3_stmt, Finalize> handle_;
  Row row_{nullptr};
  int names_of_plan_ = -1;
  BindMode bind_mode_ = BindMode::COPY;
  int bound_ = 0;
};

/// The most parameters that every build of SQLite takes in one statement. A `Database` allows no more anywhere, so that
/// what works on one machine works on all.
inline constexpr std::size_t MAX_PARAMETERS = 32'766;

/// Returns `count` question marks, as in "?,?,?", for a list of parameters.
std::string placeholders(std::size_t count);

/// Splits a list of any length into portions that each fit into one statement, with room for its other parameters. The
/// portions are views: `list` must outlive them.
///
///   for (const auto some : portions(keys)) {
///     db.execute(fmt::format("DELETE FROM item WHERE key IN ({})", placeholders(some.size())), some);
///   }
template <std::ranges::contiguous_range List>
  requires std::ranges::borrowed_range<List>
auto portions(List&& list) {
  constexpr std::size_t MAX_SIZE = 500;
  std::vector<std::span<const std::ranges::range_value_t<List>>> pieces;
  for (std::span<const std::ranges::range_value_t<List>> rest = list; !rest.empty();) {
    pieces.push_back(rest.first(rest.size() < MAX_SIZE ? rest.size() : MAX_SIZE));
    rest = rest.subspan(pieces.back().size());
  }
  return pieces;
}

}  // namespace qv_core::storage
