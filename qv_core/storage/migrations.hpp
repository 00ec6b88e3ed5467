#pragma once

#include <initializer_list>
#include <span>
#include <stdexcept>
#include <string_view>

#include "qv_core/storage/database.hpp"

/// A schema is a list of numbered steps, and a file's `user_version` says how many of them it has had. A step that has
/// been released is never edited: files that ran the old one would differ from those that run the new one. That
/// includes the comments in its SQL, which SQLite stores.
namespace qv_core::storage {

struct Migration {
  int version;                   ///< the steps of a list are numbered 1, 2, 3 and so on
  std::string_view description;  ///< the only clue when an upgrade fails on a person's machine
  void (*apply)(Database&);      ///< runs inside a transaction, which it must not end
};

/// The database cannot be brought to the expected schema.
class MigrationError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

int current_version(Database& db);

/// Returns the database's version. Throws a MigrationError if `migrations` is numbered wrongly, or if a newer build
/// wrote the database, which then stays as it is, byte for byte.
int check_version(Database& db, std::span<const Migration> migrations);

/// Applies the steps that the database hasn't had, each whole or not at all, and returns the version reached. If there
/// are none, this costs one read. Throws a MigrationError if a step fails, and a DatabaseError if the disk is full.
int migrate(Database& db, std::span<const Migration> migrations);

/// Runs each text as one statement. For use in a step.
void apply_statements(Database& db, std::initializer_list<std::string_view> statements);

}  // namespace qv_core::storage
