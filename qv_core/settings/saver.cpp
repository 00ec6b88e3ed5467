#include "qv_core/settings/saver.hpp"

#include <fmt/core.h>

#include "qv_core/disk_threads.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::settings {
namespace {

namespace fs = std::filesystem;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.settings.saver");

constexpr RealSeconds RESTORE_TIMEOUT{1.0};

/// Creates the downloads folder that a person has picked, since a run creates no folder whose parent is missing.
/// Creates nothing above it: a missing parent is a typing error, or a disk that isn't plugged in.
void make_picked_folder(const fs::path& folder) {
  std::error_code error;
  if (fs::is_directory(folder, error)) {
    return;
  }
  if (!fs::is_directory(folder.parent_path(), error)) {
    throw SettingsError(fmt::format("downloads_dir: the folder holding {} is not there", folder.string()));
  }
  try {
    create_folder(folder);
  } catch (const fs::filesystem_error& failure) {
    throw SettingsError(fmt::format("downloads_dir: could not make {}: {}", folder.string(), failure.code().message()));
  }
}

}  // namespace

awaitable<Keys> SettingsSaver::apply_settings(std::string owner, JsonObject values) {
  std::optional<fs::path> downloads_folder;  // empty for what isn't a full path, which `validated` refuses
  if (owner == CORE && !downloads_().read_only) {
    downloads_folder = picked_path(text_or_empty(values[DOWNLOADS_DIR]));
  }
  // Only changed values are checked. The others may have become invalid: a file may have moved, and an option may be
  // gone.
  values = changed_values(std::move(values), settings_.store().declared_for(owner).combined());
  if (downloads_folder && values.contains(DOWNLOADS_DIR)) {
    diskless_parent_ = co_await disks_.run(*downloads_folder, [folder = *downloads_folder] {
      make_picked_folder(folder);
      return qv_sdk::platform::is_mounted(folder.parent_path()) ? fs::path() : folder.parent_path();
    });
  } else if (downloads_folder) {
    co_await restore_downloads_folder(*downloads_folder);
  }
  const JsonObject valid = co_await pool_.run([schema = settings_.store().registry().schema_of(owner), owner, values] {
    return validated(schema, owner, values);
  });
  Keys changed = settings_.store().set(owner, valid);
  if (!changed.empty()) {
    apply_if_core(owner);
    notify_workers(owner, changed);
    co_await recheck_plugins(owner);
  }
  co_return changed;
}

/// Creates the folder again that a person has picked before, and may have deleted since. A failure is only logged, and
/// a slow disk isn't waited for, or no form could be saved while the disk is away.
///
/// An empty parent may be the folder in which that disk is usually mounted. Nothing is created there: downloads would
/// begin on another disk, and be out of sight once the right one is back. So after a restart, somebody who has deleted
/// the folder has to create it themselves if nothing else is in its parent.
awaitable<void> SettingsSaver::restore_downloads_folder(fs::path folder) {
  const auto restore = [folder, had_no_disk = folder.parent_path() == diskless_parent_] {
    const fs::path parent = folder.parent_path();
    std::error_code unknown;
    if (had_no_disk || !fs::is_empty(parent, unknown) || qv_sdk::platform::is_mounted(parent)) {
      make_picked_folder(folder);
    }
  };
  try {
    co_await loop::with_timeout(disks_.run(folder, restore), RESTORE_TIMEOUT);
  } catch (const std::exception& failure) {
    loop::rethrow_cancellation();
    LOG.info("the downloads folder is missing: {}", failure.what());
  }
}

awaitable<void> SettingsSaver::reset(std::string owner, std::string key) {
  if (settings_.store().reset(owner, key)) {
    apply_if_core(owner);
    co_await recheck_plugins(owner);
  }
}

void SettingsSaver::apply_if_core(const std::string& owner) {
  if (owner != CORE) {
    return;
  }
  try {
    observers_.apply_core_settings();
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).warning("the core's new settings could not be taken over");
  }
}

void SettingsSaver::notify_workers(const std::string& owner, const Keys& changed) {
  for (const std::string& address : settings_.recipients(owner, changed)) {
    try {
      const qv_sdk::commands::SettingsChanged change{owner, settings_.changes_for(address, owner, changed)};
      if (!change.values.empty() && !observers_.notify_worker(address, change)) {
        settings_.forget_reader(address);
      }
    } catch (const std::exception&) {
      LOG.because(std::current_exception()).warning("{} could not be told that settings have changed", address);
    }
  }
}

awaitable<void> SettingsSaver::recheck_plugins(const std::string& owner) {
  if (!owner.starts_with(qv_sdk::messages::PLUGIN_OWNER)) {
    co_return;
  }
  try {
    co_await observers_.check_plugins();
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("the plug-ins could not be judged by the new settings");
  }
}

}  // namespace qv_core::settings
