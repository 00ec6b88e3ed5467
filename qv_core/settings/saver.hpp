#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "qv_core/paths.hpp"
#include "qv_core/settings/service.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core {
class DiskThreads;
}

namespace qv_core::settings {

/// The only way in which settings change while the core runs. Everything that depends on a changed setting is told
/// before `apply_settings` returns. If that fails, it is only logged, since the save itself has succeeded.
class SettingsSaver {
 public:
  /// Code that depends on settings, but doesn't read them at every use.
  struct Observers {
    /// Applies the core's own settings.
    std::function<void()> apply_core_settings;

    /// Tells the worker with this address. Returns false if there is no such worker any more.
    std::function<bool(std::string_view address, const qv_sdk::commands::SettingsChanged& change)> notify_worker;

    /// Checks the plug-ins' requirements again, which may depend on their settings.
    std::function<awaitable<void>()> check_plugins;
  };

  SettingsSaver(SettingsService& settings, loop::ThreadPool& pool, DiskThreads& disks,
                std::function<DownloadsRoot()> downloads, Observers observers)
      : settings_(settings),
        pool_(pool),
        disks_(disks),
        downloads_(std::move(downloads)),
        observers_(std::move(observers)) {}

  /// Stores values of one owner's form, all of them or none. Returns the keys whose value has changed. Throws
  /// SettingsError if a changed value is refused. Creates the downloads folder if it is missing.
  awaitable<Keys> apply_settings(std::string owner, qv_sdk::text::JsonObject values);

  /// Resets one setting to its default. Workers aren't told of it. Throws SettingsError if the owner has no such
  /// setting.
  awaitable<void> reset(std::string owner, std::string key);

 private:
  awaitable<void> restore_downloads_folder(std::filesystem::path folder);
  void notify_workers(const std::string& owner, const Keys& changed);
  void apply_if_core(const std::string& owner);
  awaitable<void> recheck_plugins(const std::string& owner);

  SettingsService& settings_;
  loop::ThreadPool& pool_;
  DiskThreads& disks_;
  std::function<DownloadsRoot()> downloads_;
  Observers observers_;
  std::filesystem::path diskless_parent_;  ///< that of the last picked downloads folder, if no disk was mounted in it
};

}  // namespace qv_core::settings
