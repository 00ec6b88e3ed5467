#pragma once

#include <functional>
#include <stdexcept>
#include <string>

#include "qv_core/settings/service.hpp"
#include "qv_core/support/loop.hpp"

namespace qv_core::messaging {

/// Thrown for a method that `CommonMethods` doesn't have, as opposed to one that fails. `what()` is the method's name.
class MethodNotFound : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Answers the requests that any worker may make, whatever it is for. Code that answers a worker looks at its own
/// methods first, and then hands the request on to this. A request that is refused throws, and the worker gets the
/// exception's text.
class CommonMethods {
 public:
  /// Stores settings of an owner. Returns the keys that have changed.
  using Write = std::function<awaitable<settings::Keys>(std::string owner, qv_sdk::text::JsonObject values)>;

  /// Installs an entry of the catalogue for a plug-in. The call is cancelled when the worker has stopped waiting for
  /// it, and what it has begun must go on by itself.
  using Install = std::function<awaitable<void>(std::string plugin_id, std::string entry)>;

  explicit CommonMethods(settings::SettingsService& settings) : settings_(settings) {}

  // Without these, workers may read settings, and change nothing.
  void writes_through(Write write) { write_ = std::move(write); }
  void installs_through(Install install) { install_ = std::move(install); }

  /// To be called when a worker has gone. It isn't told of changed settings any more.
  void forget(std::string_view address) { settings_.forget_reader(address); }

  static bool handles(std::string_view method);

  /// Answers a request. `address` is the worker's, and `owner` is the one whose settings it may change: the core must
  /// know both, and never take them from the worker. With an empty `owner`, the worker may change nothing. Throws
  /// MethodNotFound for a method that `handles` doesn't know.
  awaitable<qv_sdk::text::Json> dispatch(std::string method, qv_sdk::text::JsonObject params, std::string address,
                                         std::string owner = "");

  /// Like `dispatch`, for a caller that has no further methods to offer. An unknown method throws a std::runtime_error
  /// in words for the plug-in's author.
  awaitable<qv_sdk::text::Json> answer(std::string method, qv_sdk::text::JsonObject params, std::string address,
                                       std::string owner);

  /// Returns a function that calls `answer` for one worker. This object must outlive it.
  std::function<awaitable<qv_sdk::text::Json>(std::string method, qv_sdk::text::JsonObject params)> handler_for(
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
