#include "qv_core/storage/connection.hpp"

#include <fmt/core.h>

#include "qv_core/platform/private_files.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::storage {

Database open_database(const std::filesystem::path& path, std::span<const Migration> migrations, OpenOptions options) {
  if (options.create_parents && path.has_parent_path()) {
    platform::create_private_folder(path.parent_path());
  }
  Database db(path);
  db.execute(fmt::format("PRAGMA busy_timeout = {}", BUSY_TIMEOUT_MS));  // first: all that follows may meet a lock
  check_version(db, migrations);  // before the journal mode, which is written into the file
  db.execute(fmt::format("PRAGMA journal_mode = {}", JOURNAL_MODE));
  db.execute("PRAGMA foreign_keys = ON");
  db.define_function("qv_fold", qv_sdk::text::casefold);
  migrate(db, migrations);
  return db;
}

}  // namespace qv_core::storage
