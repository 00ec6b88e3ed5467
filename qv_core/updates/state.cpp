/*
 * Loads the update state from a JSON file once, on construction, and answers from memory after
 * that. `set` changes the memory first and then replaces the file, so a failed write leaves the
 * new state in force for this run. The member names in `read_state` and `set` must stay the same,
 * or a stored value is lost at the next start.
 */
#include "qv_core/updates/state.hpp"

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::updates {
namespace {

using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.updates.state");

UpdateState read_state(const std::filesystem::path& path) {
  try {
    // A missing file is read as null, which gives the default state without a line in the log.
    const Json document = qv_sdk::platform::status_of(path) ? read_json(qv_sdk::read_file(path)) : Json();
    return {.last_check = text_or_empty(document["last_check"]),
            .first_done = is_true(document["first_done"]),
            .reachable = is_true(document["reachable"]),
            .latest = UpdateInfo::from_dict(document["latest"])};
  } catch (const std::runtime_error& error) {
    LOG.info("the update state could not be read ({}); starting fresh", error.what());
    return {};
  }
}

}  // namespace

UpdateStateFile::UpdateStateFile(const std::filesystem::path& install_dir)
    : path_(install_dir / "updates.json"), state_(read_state(path_)) {}

void UpdateStateFile::set(UpdateState state) {
  state_ = std::move(state);
  // Built from `state_`, since the parameter has been moved from.
  const JsonObject dict{{"last_check", state_.last_check},
                        {"first_done", state_.first_done},
                        {"reachable", state_.reachable},
                        {"latest", state_.latest ? Json(state_.latest->as_dict()) : Json()}};
  try {
    qv_sdk::replace_without_flush(path_, write_json(dict, INDENTED_ASCII));
  } catch (const std::filesystem::filesystem_error& error) {
    LOG.info("the update state could not be written ({})", error.what());
  }
}

}  // namespace qv_core::updates
