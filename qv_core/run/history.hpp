#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/run/status.hpp"
#include "qv_core/storage/database.hpp"

namespace qv_core::run {

/// The record of all runs in the core's database, with the lines about them in the core's own journal. If the core is
/// killed during a run, the run's row stays without an end.
class History {
 public:
  explicit History(storage::Database& core_db) : db_(core_db) {}

  void begin(const RunStatus& run, std::string_view trigger);

  /// Stores whether a run can be continued. To be called as soon as that changes, so that it is known even if the core
  /// is killed.
  void note_resumable(std::string_view run_id, bool resumable);

  /// Stores how a run has ended, with its counts.
  void finish(const RunStatus& run, std::string_view finished_at);

  /// Writes to the core's journal why a project couldn't start when its turn came. The project's own journal may not
  /// exist yet, and making it would make the project's folder.
  void write_refusal(std::string_view project_id, std::string_view reason);

  /// Returns the run of the project that has started last, or `std::nullopt` if there is none. It has counts if they
  /// were kept for that run, and were not dropped since.
  std::optional<RunStatus> last_of(std::string_view project_id) const;

  // What the projects had after their last runs, so that a list of thousands opens none of their own databases. It is a
  // cache: what is missing is counted again.

  void keep_counts(std::span<const std::shared_ptr<const RunStatus>> runs);

  void drop_counts(std::string_view project_id);

 private:
  void keep_counts(const RunStatus& run);
  void write_line(std::string_view project_id, std::string_view key, const qv_sdk::text::JsonObject& params);

  storage::Database& db_;
};

}  // namespace qv_core::run
