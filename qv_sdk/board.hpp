#pragma once

#include <array>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/support/ordered_map.hpp"
#include "qv_sdk/text/json.hpp"

/// What a plug-in shows a person of its own work. The board always travels whole: a frame of progress may be dropped,
/// and if that one had removed a row, nothing could ever clear it.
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

  /// Throws BoardError, also for a row that no frame could carry.
  void check() const;
  text::JsonObject to_row() const;
};

/// Rows in the order in which their ids came. Any thread may use it.
class Board {
 public:
  /// The row has passed its check.
  void set(Row row);

  /// Of `changes`, only "label", "value", "unit", "max" and "params" count. A BoardError leaves the row as it was.
  void update(std::string_view row_id, const text::JsonObject& changes);

  void remove(std::string_view row_id);
  void clear();

  text::JsonArray snapshot() const;
  std::size_t size() const;

 private:
  mutable std::mutex mutex_;
  OrderedMap<Row> rows_;
};

/// The value with null for each NaN and each infinity in it, which no browser would read.
text::Json with_finite_numbers(const text::Json& value);

}  // namespace qv_sdk
