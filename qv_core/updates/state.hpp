#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "qv_core/updates/client.hpp"

namespace qv_core::updates {

/// What the checks for a newer version have learned.
struct UpdateState {
  std::string last_check{};            ///< when the latest one was made, whether or not the feed responded
  bool first_done = false;             ///< whether the feed has ever responded
  bool reachable = false;              ///< whether it has responded to the latest check
  std::optional<UpdateInfo> latest{};  ///< what it offered when it last responded, if that was newer
};

/// Keeps an UpdateState in the installation's "updates.json". No function fails because of the file: a state that can't
/// be read is learned again, and one that can't be written lasts for as long as the core runs.
class UpdateStateFile {
 public:
  explicit UpdateStateFile(const std::filesystem::path& install_dir);

  const UpdateState& state() const { return state_; }
  void set(UpdateState state);

 private:
  const std::filesystem::path path_;
  UpdateState state_;
};

}  // namespace qv_core::updates
