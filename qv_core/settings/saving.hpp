#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "qv_core/paths.hpp"
#include "qv_core/settings/service.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::settings {

/// The one way in which settings change while the core runs, whoever asks for it. What is stored reaches all that goes
/// by it before the answer does; a trouble on that way is logged, since the save itself has succeeded.
class Saving {
 public:
  /// Whoever goes by the settings and doesn't read them at every use.
  struct Followers {
    /// Takes the core's own settings over.
    std::function<void()> adopt;

    /// Answers whether a live worker has this address.
    std::function<bool(std::string_view address, const qv_sdk::commands::SettingsChanged& change)> tell;

    /// Checks the plug-ins' requirements again, which may be about their settings.
    std::function<awaitable<void>()> judge_plugins;
  };

  Saving(SettingsService& settings, loop::Pool& pool, std::function<DownloadsRoot()> downloads, Followers followers)
      : settings_(settings), pool_(pool), downloads_(std::move(downloads)), followers_(std::move(followers)) {}

  /// Stores one owner's form whole, or refuses it whole with SettingsError. A downloads folder that a person has just
  /// picked is made. Answers with the keys whose value has changed.
  awaitable<Keys> apply_settings(std::string owner, qv_sdk::text::JsonObject values);

  /// Puts one setting back to its default. Workers aren't told of it. Throws SettingsError.
  awaitable<void> reset(std::string owner, std::string key);

 private:
  void tell_readers(const std::string& owner, const Keys& changed);
  void adopt(const std::string& owner);
  awaitable<void> judge(const std::string& owner);

  SettingsService& settings_;
  loop::Pool& pool_;
  std::function<DownloadsRoot()> downloads_;
  Followers followers_;
};

}  // namespace qv_core::settings
