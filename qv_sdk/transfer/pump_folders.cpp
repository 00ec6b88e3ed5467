#include "qv_sdk/transfer/pump_folders.hpp"

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

bool PumpFolders::end_run_for(const fs::filesystem_error& failure) const {
  const bool is_ledgers = failure.path1().parent_path() == state_;  // which every file needs
  const bool is_certain =
      is_ledgers || platform::is_disk_full(failure.code()) || failure.code() == std::errc::no_such_device;
  const std::error_code reason = is_certain ? failure.code() : why_unwritable(failure.code());
  if (!reason) {
    return false;
  }
  const std::string name = text::replace_invalid((is_ledgers ? state_ : destination_).string());
  if (platform::is_disk_full(reason)) {
    context_->give_up("transfer.no_room", {{"folder", name}});
  } else {
    context_->give_up("transfer.folder_unwritable", {{"folder", name}, {"detail", reason.message()}});
  }
  return true;
}

/// Returns why nothing can be saved in the destination, or no error if `failure` is one file's own.
///
/// A disk that has been unplugged, or is about to die, fails each write in one of two ways, and so does a good one
/// where a single sector is bad. The system may call the folders of either writable, so only a new file tells. When a
/// disk goes, hundreds of files fail together. Those that had failed before an attempt began share its result.
std::error_code PumpFolders::why_unwritable(const std::error_code& failure) const {
  const std::error_code reason = platform::why_unwritable(destination_);
  const bool may_be_disks = failure == std::errc::io_error || failure == std::errc::read_only_file_system;
  if (reason || !may_be_disks) {
    return reason;
  }
  const auto failed_at = std::chrono::steady_clock::now();
  const std::lock_guard lock(write_probe_->mutex);
  if (write_probe_->begin <= failed_at) {
    write_probe_->begin = std::chrono::steady_clock::now();
    write_probe_->failure = save_new_file();
  }
  return write_probe_->failure;
}

/// Returns why that fails, or no error.
std::error_code PumpFolders::save_new_file() const {
  const fs::path project = state_.parent_path().parent_path();
  const std::string name = std::string(work::TRIAL_PREFIX).append(project.filename().string());
  try {
    const platform::Folder folder(platform::real_path(destination_));
    folder.remove(name);
    platform::File file = folder.open(name, platform::File::Use::CREATE);
    file.write(name);
    file.flush();
    folder.flush();
    folder.remove(name);
    return {};
  } catch (const fs::filesystem_error& error) {
    return error.code();
  }
}

}  // namespace qv_sdk::transfer
