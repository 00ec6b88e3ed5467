#pragma once

#include <string>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "tests/refusal.hpp"

/// Returns the rows of a query, each on a line such as "'text' 1 None".
inline std::string table(qv_core::storage::Database& db, std::string_view sql) {
  std::string lines;
  for (const qv_core::storage::Row& row : db.query(sql)) {
    for (const auto& column : row.to_json()) {
      lines += repr(column.value) + ' ';
    }
    lines.back() = '\n';
  }
  return lines;
}
