#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/projects.hpp"

namespace qv_core {

/// The record of a deleted project, from which it can be made again.
struct DeletedProject {
  std::string id;           ///< of the record, not of the project
  std::string destination;  ///< in its stored form
  bool files_removed = false;
  std::string deleted_at;
  std::optional<std::string> description;
  NewProject project;  ///< without the settings
  StoredSettings settings;
};

/// There is no such record, or it can't be read.
class UnknownRecord : public std::runtime_error {
 public:
  explicit UnknownRecord(std::string_view id);

  const std::string& id() const { return id_; }

 private:
  std::string id_;
};

/// Keeps records of deleted projects. A record refers to nothing else in the database, and is removed when it is
/// restored. Its secrets stay sealed, whether or not their plug-in is still installed.
class TrashRepository {
 public:
  /// Returns how many records to keep, or `std::nullopt` if the person's choice can't be read.
  using Limit = std::function<std::optional<std::int64_t>()>;

  TrashRepository(storage::Database& core_db, ProjectRepository& projects, Limit limit)
      : db_(core_db), projects_(projects), limit_(std::move(limit)) {}

  /// Records a project that is about to be deleted. Removes the oldest records beyond the limit, but none if the limit
  /// can't be read. If it is 0, removes all of them and records nothing.
  void remember(const Project& project, bool files_removed);

  /// Returns the records, newest first. Leaves out a row that can't be read, with a warning.
  std::vector<DeletedProject> list() const;

  /// Creates the project again, under a new id, and removes the record. Throws UnknownRecord. Throws ProjectError if
  /// the project can't be created, and then keeps the record.
  Project restore(std::string_view id);

  /// Throws UnknownRecord.
  void forget(std::string_view id);
  void clear();

 private:
  template <class... Values>
  std::vector<DeletedProject> read(std::string_view condition, const Values&... values) const;
  void evict(std::int64_t limit);

  storage::Database& db_;
  ProjectRepository& projects_;
  Limit limit_;
};

}  // namespace qv_core
