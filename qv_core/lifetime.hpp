#pragma once

#include <cstdint>
#include <string>

#include "qv_core/storage/database.hpp"

namespace qv_core {

struct Totals {
  std::string installed_at;
  std::int64_t files_downloaded;
  std::int64_t bytes_downloaded;
  std::int64_t projects;  ///< how many there are now
};

/// Counts how much this installation has ever downloaded. A file that was fetched twice counts twice, and deleting a
/// project subtracts nothing.
class Lifetime {
 public:
  explicit Lifetime(storage::Database& core_db) : db_(core_db) {}

  /// Adds one run, however it ended. Throws std::invalid_argument if a number is negative.
  void add(std::int64_t files, std::int64_t downloaded);

  Totals read() const;

 private:
  storage::Database& db_;
};

}  // namespace qv_core
