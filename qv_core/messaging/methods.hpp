#pragma once

#include <functional>
#include <stdexcept>
#include <string>

#include "qv_core/settings/service.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::messaging {

/// Whoever asks has no such method, which is another thing than a method that fails. `what()` is its name.
class MethodNotFound : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The requests that a worker may make whatever it is for. Whoever answers a worker takes its own methods first, and
/// then these. Every refusal is an exception, whose text the worker gets.
class CommonMethods {
 public:
  /// Stores settings of an owner, and answers with the keys that have changed.
  using Write = std::function<awaitable<settings::Keys>(std::string owner, qv_sdk::text::JsonObject values)>;

  /// Installs an entry of the catalogue for a plug-in. It isn't awaited for longer than a worker does, and goes on.
  using Install = std::function<awaitable<void>(std::string plugin_id, std::string entry)>;

  explicit CommonMethods(settings::SettingsService& settings) : settings_(settings) {}

  // A worker whose caller gives it none of these may read settings, and change nothing.
  void writes_through(Write write) { write_ = std::move(write); }
  void installs_through(Install install) { install_ = std::move(install); }

  /// For a worker that has gone: it needn't hear of settings any more.
  void forget(std::string_view address) { settings_.forget_reader(address); }

  static bool handles(std::string_view method);

  /// `address` is the worker's, and `owner` whose settings it may change: both as the core knows them, never as the
  /// worker says. An empty owner is nobody. Throws MethodNotFound for what it doesn't handle.
  awaitable<qv_sdk::text::Json> dispatch(std::string method, qv_sdk::text::JsonObject params, std::string address,
                                         std::string owner = "");

  /// As `dispatch`, once the worker's caller has taken the methods that are its own: what is left over is refused in
  /// words for the plug-in's author.
  awaitable<qv_sdk::text::Json> answer(std::string method, qv_sdk::text::JsonObject params, std::string address,
                                       std::string owner);

  /// The same for one worker, which has no methods of its own.
  std::function<awaitable<qv_sdk::text::Json>(std::string method, qv_sdk::text::JsonObject params)> answers_for(
      std::string address, std::string owner);

 private:
  qv_sdk::text::Json read_settings(const qv_sdk::text::JsonObject& params, std::string_view address);
  awaitable<qv_sdk::text::Json> write_settings(qv_sdk::text::JsonObject params, std::string owner);
  awaitable<qv_sdk::text::Json> install(qv_sdk::text::JsonObject params, std::string owner);

  settings::SettingsService& settings_;
  Write write_;
  Install install_;
};

}  // namespace qv_core::messaging
