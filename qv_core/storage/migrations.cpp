#include "qv_core/storage/migrations.hpp"

#include <fmt/core.h>

#include <exception>

#include "qv_sdk/support/logger.hpp"

namespace qv_core::storage {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.storage.migrations");

/// Throws a MigrationError unless the steps are numbered 1, 2, 3 and so on. So the first start shows it if two branches
/// have each added the next step, and both were merged.
void validate(std::span<const Migration> migrations) {
  for (int expected = 1; const Migration& step : migrations) {
    if (step.version != expected) {
      throw MigrationError(
          fmt::format("migrations must be numbered 1..n without gaps; expected {}, found {}", expected, step.version));
    }
    ++expected;
  }
}

void apply(Database& db, const Migration& step) {
  try {
    db.transaction([&] {
      // Another connection may have applied it first. Its work must not be repeated, nor its version set back.
      if (current_version(db) >= step.version) {
        return;
      }
      LOG.info("applying migration {}: {}", step.version, step.description);
      // SQLite renames columns by its cached schema. A query makes it check that the cache is up to date.
      db.value<std::int64_t>("SELECT COUNT(*) FROM sqlite_schema");
      step.apply(db);
      if (!db.in_transaction()) {
        throw MigrationError(fmt::format(
            "migration {} ({}) ended its own transaction — executescript() commits; pass separate statements instead",
            step.version, step.description));
      }
      db.execute(fmt::format("PRAGMA user_version = {}", step.version));
    });
  } catch (const DatabaseError& error) {
    if (error.is_out_of_space()) {  // nothing is wrong with the step
      throw;
    }
    std::throw_with_nested(
        MigrationError(fmt::format("migration {} ({}) failed: {}", step.version, step.description, error.what())));
  }
}

}  // namespace

int current_version(Database& db) { return static_cast<int>(db.value<std::int64_t>("PRAGMA user_version")); }

int check_version(Database& db, std::span<const Migration> migrations) {
  validate(migrations);
  const int version = current_version(db);
  if (version > std::ssize(migrations)) {
    db.keep_log_on_close();
    throw MigrationError(
        fmt::format("database schema is version {}, this build only knows {} — it was written by a newer version of "
                    "the application",
                    version, migrations.size()));
  }
  return version;
}

int migrate(Database& db, std::span<const Migration> migrations) {
  int version = check_version(db, migrations);
  for (const Migration& step : migrations) {
    if (step.version > version) {
      apply(db, step);
      version = check_version(db, migrations);
    }
  }
  return version;
}

void apply_statements(Database& db, std::initializer_list<std::string_view> statements) {
  for (const std::string_view statement : statements) {
    db.execute(statement);
  }
}

}  // namespace qv_core::storage
