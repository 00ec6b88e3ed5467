#include "qv_core/lifetime.hpp"

#include <fmt/core.h>

#include <stdexcept>

namespace qv_core {

void Lifetime::add(std::int64_t files, std::int64_t downloaded) {
  if (files < 0 || downloaded < 0) {
    throw std::invalid_argument(
        fmt::format("a run cannot have fetched a negative amount: files={}, downloaded={}", files, downloaded));
  }
  if (files > 0 || downloaded > 0) {
    db_.execute(
        "UPDATE lifetime SET files_downloaded = files_downloaded + ?, bytes_downloaded = bytes_downloaded + ? "
        "WHERE id = 1",
        files, downloaded);
  }
}

Totals Lifetime::read() const {
  for (const storage::Row& row :
       db_.query("SELECT installed_at, files_downloaded, bytes_downloaded FROM lifetime WHERE id = 1")) {
    return {row.get<std::string>("installed_at"), row.get<std::int64_t>("files_downloaded"),
            row.get<std::int64_t>("bytes_downloaded"), db_.value<std::int64_t>("SELECT COUNT(*) FROM project")};
  }
  throw storage::DatabaseError("the table lifetime has lost its row");
}

}  // namespace qv_core
