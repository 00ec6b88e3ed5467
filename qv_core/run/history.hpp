#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qv_core/run/status.hpp"
#include "qv_core/storage/database.hpp"

namespace qv_core::run {

/// The runs of all projects as the core's database has them, with the lines about them in the core's own journal. A run
/// that the core doesn't outlive keeps a row without an end.
class History {
 public:
  explicit History(storage::Database& core_db) : db_(core_db) {}

  void begin(const RunStatus& run, std::string_view trigger);

  /// Written as soon as it changes, so that a run can be continued even if nothing is left of this process.
  void note_resumable(std::string_view run_id, bool resumable);

  /// `resumable` is nothing when the run has never said.
  void finish(const RunStatus& run, std::optional<bool> resumable, std::string_view finished_at);

  /// Says why a project couldn't start when its turn came. The project's own journal may not exist yet, and making it
  /// would make the project's folder.
  void refuse(std::string_view project_id, std::string_view reason);

  /// The run of the project that has started last. Its counts are left at zero: the row says how the run went, and not
  /// what the project holds.
  std::optional<RunStatus> last_of(std::string_view project_id) const;

 private:
  void write_line(std::string_view project_id, std::string_view key, const qv_sdk::text::JsonObject& params);

  storage::Database& db_;
};

}  // namespace qv_core::run
