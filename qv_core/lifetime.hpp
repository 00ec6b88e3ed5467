#pragma once

#include <cstdint>
#include <string>

#include "qv_core/storage/database.hpp"

namespace qv_core {

struct Totals {
  std::string installed_at;
  std::int64_t files_downloaded;
  std::int64_t bytes_downloaded;
  std::int64_t projects;  ///< as there are now
};

/// How much this installation has downloaded in its life. It is history and no inventory: a file fetched twice counts
/// twice, and deleting a project takes nothing back.
class Lifetime {
 public:
  explicit Lifetime(storage::Database& core_db) : db_(core_db) {}

  /// Adds one run, however it ended. A negative amount throws std::invalid_argument.
  void add(std::int64_t files, std::int64_t downloaded);

  Totals read() const;

 private:
  storage::Database& db_;
};

}  // namespace qv_core
