#include "qv_sdk/transfer/folders.hpp"

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::transfer {

bool Folders::end_run_for(const std::filesystem::filesystem_error& failure) const {
  const std::filesystem::path& folder = failure.path1().parent_path() == state_ ? state_ : destination_;
  const std::string name = text::replace_invalid(folder.string());
  if (platform::is_want_of_room(failure.code())) {
    context_->give_up("transfer.no_room", {{"folder", name}});
    return true;
  }
  // A disk that has been unplugged, or is about to die, fails each write in one of these ways. The system makes such a
  // disk read-only to protect it, but may still call its folders writable, unlike those of a disk that was mounted
  // read-only.
  const bool is_dying =
      failure.code() == std::errc::io_error ||
      (failure.code() == std::errc::read_only_file_system && !platform::why_unwritable(failure.path1().parent_path()));
  const std::error_code reason = is_dying ? failure.code() : platform::why_unwritable(folder);
  if (reason) {
    context_->give_up("transfer.folder_unwritable", {{"folder", name}, {"detail", reason.message()}});
  }
  return static_cast<bool>(reason);
}

}  // namespace qv_sdk::transfer
