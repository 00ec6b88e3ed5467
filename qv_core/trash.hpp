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

/// What a deleted project can be made anew from.
struct DeletedProject {
  std::string id;           ///< the record's own: the project's is gone
  std::string destination;  ///< in its stored form
  bool files_removed = false;
  std::string deleted_at;
  std::optional<std::string> description;
  NewProject recipe;  ///< but for the settings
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

/// Deleted projects. A record is a recipe, which points at nothing and is used up by its restore. Secrets stay sealed
/// in it, whether or not their plug-in is still there.
class TrashRepository {
 public:
  /// Says how many records are kept; nothing when the person's choice can't be read.
  using Limit = std::function<std::optional<std::int64_t>()>;

  TrashRepository(storage::Database& core_db, ProjectRepository& projects, Limit limit)
      : db_(core_db), projects_(projects), limit_(std::move(limit)) {}

  /// For a project that is about to be deleted. The oldest records make room, unless the limit can't be read; at 0,
  /// nothing is kept.
  void remember(const Project& project, bool files_removed);

  /// Newest first. A row that can't be read is left out, with a warning.
  std::vector<DeletedProject> list() const;

  /// Makes the project again, under a new id, and drops the record. Throws UnknownRecord, or ProjectError, which leaves
  /// the record.
  Project restore(std::string_view id);

  /// Throws UnknownRecord.
  void forget(std::string_view id);
  void clear();

 private:
  template <class... Values>
  std::vector<DeletedProject> read(std::string_view which, const Values&... values) const;
  void evict(std::int64_t kept);

  storage::Database& db_;
  ProjectRepository& projects_;
  Limit limit_;
};

}  // namespace qv_core
