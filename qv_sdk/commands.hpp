#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/protocol.hpp"

/// The commands that the core sends to a worker, for both ends of the pipe; `requests.hpp` has the other direction. A
/// command is a control frame with an action. Each is a struct here, which writes its fields and reads them back:
///
///   session.send(commands::Viewers{2});                            // in the core
///   if (commands::action_of(frame) == commands::Viewers::ACTION)   // in the worker
///     viewers = commands::Viewers::read(frame).count;
///
/// Reading is tolerant: a field that is missing or has the wrong type reads as empty, unless `read` says otherwise.
namespace qv_sdk::commands {

using Folder = std::optional<std::filesystem::path>;

/// Returns the action of a control frame, or null if it has none.
const text::Json& action_of(const Message& command);

/// Returns the answers to settings forms, an object for each section. Drops the members of `value` that aren't objects,
/// so that callers can rely on the shape.
text::JsonObject sections_in(const text::Json& value);

// Commands that wait in a queue until the worker's main thread handles them, one after the other.

/// Begins the one run of a worker. Optional members that are absent are left out of the frame.
struct Start {
  static constexpr std::string_view ACTION = "start";

  std::string run_id;
  std::filesystem::path project_dir;
  Folder state_dir{};  ///< the plug-in's own folder in this project, see `state_dir_of`; `read` always sets it
  std::filesystem::path destination_root;
  std::vector<std::string> sources{};
  text::JsonObject settings{};
  std::optional<text::JsonObject> section_settings{};  ///< an object for each section
  std::optional<text::JsonObject> transfer{};          ///< for the code that fetches files, as is `hosts`
  std::optional<text::JsonArray> hosts{};              ///< an object for each rule
  bool resume = false;
  std::string locale = "en";
  Folder home_dir{};
  Folder catalog_dir{};

  text::JsonObject fields() const;

  /// Throws MissingKey without a `project_dir` or a `destination_root`.
  static Start read(const Message& command);
};

/// Returns the folder in which a plug-in keeps what it needs to continue a project.
std::filesystem::path state_dir_of(const std::filesystem::path& project_dir, std::string_view plugin_id);

/// The fields that all questions share. A question is a command that the worker answers, exactly once.
struct Question {
  std::string request_id;
  Folder home_dir{};
  Folder catalog_dir{};

  /// Returns all fields of the command: these, and the question's `own`.
  text::JsonObject all_fields(text::JsonObject own) const;
  static Question read(const Message& command);
};

/// Returns the frame that answers `question` with `params`.
Message answer_to(const Message& question, text::JsonObject params);

struct Probe {
  static constexpr std::string_view ACTION = "probe";
  static constexpr std::string_view VERDICTS = "verdicts";  ///< the list in the answer

  std::vector<std::string> urls;

  text::JsonObject fields() const;
  static Probe read(const Message& command);
};

struct AskAbout {
  static constexpr std::string_view ACTION = "ask_about";

  std::string url;
  text::JsonObject answers{};  ///< an object for each section
  bool wizard = false;

  text::JsonObject fields() const;
  static AskAbout read(const Message& command);
};

struct Searches {
  static constexpr std::string_view ACTION = "searches";

  static text::JsonObject fields() { return {}; }
};

/// Asks which tools the plug-in offers. This and `ToolCall` go to the plug-in's tool worker, which lives on afterwards.
struct Tools {
  static constexpr std::string_view ACTION = "tools";

  static text::JsonObject fields() { return {{"locale", "en"}}; }
};

/// Calls a tool. Unlike those of other questions, its `Question` must have a `home_dir`.
struct ToolCall {
  static constexpr std::string_view ACTION = "tool_call";

  std::string name;
  text::JsonObject arguments{};
  std::string locale = "en";
  std::string client{};  ///< the name of the AI app that calls; empty for the interface and the core

  text::JsonObject fields() const;
  static ToolCall read(const Message& command);
};

// Commands that the worker's reader thread applies at once, whatever the main thread is doing. `SettingsChanged` is an
// exception: it waits in the queue, and the SDK's own `serve` ignores it.

struct Stop {
  static constexpr std::string_view ACTION = "stop";

  static text::JsonObject fields() { return {}; }
};

/// The core's reply to a worker's request.
struct RpcResult {
  static constexpr std::string_view ACTION = "rpc_result";

  std::string request_id;
  text::Json result{};
  std::optional<std::string> error{};  ///< why the core has refused; sent in place of the result

  text::JsonObject fields() const;
  static RpcResult read(const Message& command);
};

/// Installation-wide settings that this worker has read, and that have changed since.
struct SettingsChanged {
  static constexpr std::string_view ACTION = "settings_changed";

  std::string owner;
  text::JsonObject values;

  text::JsonObject fields() const { return {{"owner", owner}, {"values", values}}; }
};

/// What a viewer of the run has sent to the plug-in.
struct Relay {
  static constexpr std::string_view ACTION = "relay";

  text::Json payload;

  text::JsonObject fields() const;
  static Relay read(const Message& command);
};

/// How many people watch the run.
struct Viewers {
  static constexpr std::string_view ACTION = "viewers";

  std::int64_t count = 0;

  text::JsonObject fields() const;

  /// Throws std::invalid_argument if the count isn't a number.
  static Viewers read(const Message& command);
};

}  // namespace qv_sdk::commands
