#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/protocol.hpp"

/// All that the core says to a worker, for both ends of the pipe; `requests.hpp` has the other direction. A command is
/// a control frame with an action. One that has fields is a record here, which writes them and reads them back:
///
///   session.send(commands::Viewers{2});                            // in the core
///   if (commands::action_of(frame) == commands::Viewers::ACTION)   // in the worker
///     viewers = commands::Viewers::read(frame).count;
///
/// Reading is tolerant: a field that is missing or of another shape is empty, unless the reader says otherwise.
namespace qv_sdk::commands {

using Folder = std::optional<std::filesystem::path>;

/// Null for a frame that names none.
const text::Json& action_of(const Message& command);

/// The answers to settings forms, an object for each section, in whatever has come in their place: shaped, rather than
/// trusted.
text::JsonObject sections_in(const text::Json& value);

// What the worker's main thread takes in turn.

/// Begins the one run of a worker. What is optional and absent is left out of the frame.
struct Start {
  static constexpr std::string_view ACTION = "start";

  std::string run_id;
  std::filesystem::path project_dir;
  Folder state_dir{};  ///< the plug-in's own in this project: see `state_dir_of`. The reader always fills it.
  std::filesystem::path destination_root;
  std::vector<std::string> sources{};
  text::JsonObject settings{};
  std::optional<text::JsonObject> section_settings{};  ///< an object for each section
  std::optional<text::JsonObject> transfer{};          ///< this and `hosts` are read by whoever fetches the files
  std::optional<text::JsonArray> hosts{};              ///< an object for each rule
  bool resume = false;
  std::string locale = "en";
  Folder home_dir{};
  Folder catalog_dir{};

  text::JsonObject fields() const;

  /// Throws MissingKey without a `project_dir` or a `destination_root`.
  static Start read(const Message& command);
};

/// Where a plug-in keeps what it needs to continue a project.
std::filesystem::path state_dir_of(const std::filesystem::path& project_dir, std::string_view plugin_id);

/// What every question brings beside its own fields. The worker gives each exactly one answer.
struct Question {
  std::string request_id;
  Folder home_dir{};
  Folder catalog_dir{};

  text::JsonObject fields_around(text::JsonObject own) const;
  static Question read(const Message& command);
};

/// The frame that answers a question with `params`.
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

/// Which tools the plug-in offers. This and the next are for its tool worker, which lives on.
struct Tools {
  static constexpr std::string_view ACTION = "tools";

  static text::JsonObject fields() { return {{"locale", "en"}}; }
};

/// One call of such a tool. Its `Question` must name a `home_dir`, which others may leave out.
struct ToolCall {
  static constexpr std::string_view ACTION = "tool_call";

  std::string name;
  text::JsonObject arguments{};
  std::string locale = "en";
  std::string client{};  ///< the name of the AI app that calls; empty for the interface and the core

  text::JsonObject fields() const;
  static ToolCall read(const Message& command);
};

// What the worker's reader applies at once, whatever the main thread is doing.

struct Stop {
  static constexpr std::string_view ACTION = "stop";

  static text::JsonObject fields() { return {}; }
};

/// The core's answer to a request of the worker's.
struct RpcResult {
  static constexpr std::string_view ACTION = "rpc_result";

  std::string request_id;
  text::Json result{};
  std::optional<std::string> error{};  ///< a refusal, which travels in place of the result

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

/// What somebody who watches the run has sent.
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

  /// Throws std::invalid_argument for a count that is no number.
  static Viewers read(const Message& command);
};

}  // namespace qv_sdk::commands
