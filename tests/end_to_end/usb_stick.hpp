#pragma once

#include <fcntl.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>
#include <utility>

/// A folder in which a disk is mounted, and which stays when that is unplugged. A program finds it mounted if it runs
/// with WITH_ODD_DISKS.
class UsbStick {
 public:
  explicit UsbStick(std::filesystem::path folder)
      : folder_(std::move(folder)), unplugged_(folder_.parent_path() / "unplugged") {
    std::filesystem::create_directory(folder_);
    std::filesystem::create_directory(unplugged_);
    std::filesystem::permissions(folder_, MOUNTED, std::filesystem::perm_options::add);
  }

  bool is_plugged_in() const {
    return (std::filesystem::status(folder_).permissions() & MOUNTED) != std::filesystem::perms::none;
  }

  void unplug() const { exchange_folders(); }

  /// Throws if anything was saved in the folder meanwhile.
  void plug_in() const {
    if (!std::filesystem::is_empty(folder_)) {
      throw std::runtime_error("something was saved below the mount point of the stick");
    }
    exchange_folders();
  }

 private:
  static constexpr auto MOUNTED = std::filesystem::perms::sticky_bit;

  /// The disk goes or comes with all its files in one step: a program may look at any moment.
  void exchange_folders() const {
    if (renameat2(AT_FDCWD, folder_.c_str(), AT_FDCWD, unplugged_.c_str(), RENAME_EXCHANGE) != 0) {
      throw std::system_error(errno, std::generic_category(), "the stick is stuck");
    }
  }

  std::filesystem::path folder_;
  std::filesystem::path unplugged_;
};
