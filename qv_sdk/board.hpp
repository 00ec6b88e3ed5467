#pragma once

#include <array>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/support/fork_check.hpp"
#include "qv_sdk/support/ordered_map.hpp"
#include "qv_sdk/text/json.hpp"

/// The board: the rows by which a plug-in shows a person how its own work goes. It is always sent whole, since a frame
/// of progress may be dropped: if only changes were sent, a row whose removal was dropped would stay for ever.
namespace qv_sdk {

inline constexpr auto UNITS = std::to_array<std::string_view>({"bytes", "count", "percent", "seconds"});

class BoardError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

struct Row {
  std::string id;
  std::string label;  ///< an i18n key
  text::Json value{};
  std::string unit = "count";
  text::Json max{};  ///< null when there is no total
  text::Json params{};

  /// Throws BoardError if a field is invalid, or the row can't be encoded as a message.
  void check() const;
  text::JsonObject to_row() const;
};

/// The rows of one run, in the order in which they were first set. Thread-safe. All functions throw std::logic_error in
/// a forked child.
class Board {
 public:
  /// Adds a row, or replaces the one with its id. The caller has called `Row::check`.
  void set(Row row);

  /// Sets the fields that `changes` names, of "label", "value", "unit", "max" and "params"; other names are ignored.
  /// Throws BoardError for an unknown id or an invalid value, and then leaves the row as it was.
  void update(std::string_view row_id, const text::JsonObject& changes);

  void remove(std::string_view row_id);
  void clear();

  text::JsonArray snapshot() const;
  std::size_t size() const;

 private:
  mutable ForkCheckedMutex mutex_;
  OrderedMap<Row> rows_;
};

/// Returns `value` with null in place of each NaN and infinity, at any depth: browsers can't parse those.
text::Json with_finite_numbers(const text::Json& value);

}  // namespace qv_sdk
