/*
 * Turns the core's commands into JSON fields and back. Writers leave out optional members that are
 * absent, and readers put defaults in their place, so a frame that is read and written again may
 * gain fields. Reading throws where a default would mislead: for the two folders that a start
 * needs, and for a count of viewers that is no number. Questions share a request id, which
 * `answer_to` copies into the answer.
 */
#include "qv_sdk/commands.hpp"

#include <algorithm>
#include <iterator>

#include "qv_sdk/messages.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::commands {
namespace {

namespace fs = std::filesystem;
using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::or_empty;

// `Start::read` and `state_dir_of` both build on this name. If it changes, plug-ins no longer find
// what they have stored in existing projects.
constexpr std::string_view STATE_FOLDERS = "plugins";

// An absent folder becomes null, which `set_present` leaves out of the frame.
Json path_json(const Folder& folder) { return folder ? Json(folder->string()) : Json(); }

Folder read_folder(const Json& value) {
  const auto* const name = value.get_if<std::string>();
  // An empty name counts as absent, so that callers can fall back on a default instead of working
  // with an empty path.
  return name == nullptr || name->empty() ? Folder() : text::to_path(*name);
}

fs::path required_folder(const Message& command, const char* key) {
  return text::to_path(to_text(required(command, key)));
}

}  // namespace

JsonObject sections_in(const Json& value) {
  std::vector<text::JsonMember> sections;
  if (const auto* const members = value.get_if<JsonObject>()) {
    // From {"a": {"x": 1}, "b": 3} only "a" is kept. A value that is no object at all gives an
    // empty result.
    std::ranges::copy_if(*members, std::back_inserter(sections),
                         [](const text::JsonMember& section) { return section.value.is<JsonObject>(); });
  }
  return JsonObject(std::move(sections));
}

const Json& action_of(const Message& command) { return command[messages::ACTION_KEY]; }

JsonObject Start::fields() const {
  JsonObject json;
  json.set_present({{"run_id", run_id},
                    {"project_dir", project_dir.string()},
                    {"state_dir", path_json(state_dir)},
                    {"destination_root", destination_root.string()},
                    {"sources", text::array_of(sources)},
                    {"settings", settings},
                    {"section_settings", section_settings},
                    {"transfer", transfer},
                    {"hosts", hosts},
                    {"resume", resume},
                    {"locale", locale},
                    {"home_dir", path_json(home_dir)},
                    {"catalog_dir", path_json(catalog_dir)}});
  return json;
}

Start Start::read(const Message& command) {
  // Read first, because the default of `state_dir` is built from it too.
  const fs::path project = required_folder(command, "project_dir");
  // For the project "/p", a missing `state_dir` becomes "/p/plugins", without a subfolder, as
  // these fields don't name the plug-in. `section_settings`, `transfer` and `hosts` are set even
  // if the frame lacks them, to empty values.
  return {.run_id = optional_text(command["run_id"]).value_or(""),
          .project_dir = project,
          .state_dir = read_folder(command["state_dir"]).value_or(project / STATE_FOLDERS),
          .destination_root = required_folder(command, "destination_root"),
          .sources = texts_in(command["sources"]),
          .settings = or_empty<JsonObject>(command["settings"]),
          .section_settings = sections_in(command["section_settings"]),
          .transfer = or_empty<JsonObject>(command["transfer"]),
          .hosts = text::array_of(objects_in(command["hosts"])),
          .resume = is_true(command["resume"]),
          .locale = optional_text(command["locale"]).value_or("en"),
          .home_dir = read_folder(command["home_dir"]),
          .catalog_dir = read_folder(command["catalog_dir"])};
}

fs::path state_dir_of(const fs::path& project_dir, std::string_view plugin_id) {
  return project_dir / STATE_FOLDERS / plugin_id;
}

// The names `request_id`, `home_dir` and `catalog_dir` are taken by the shared fields, so a
// question's `own` fields must not use them.
JsonObject Question::all_fields(JsonObject own) const {
  JsonObject json{{"request_id", request_id}};
  json.update(std::move(own));
  json.set_present({{"home_dir", path_json(home_dir)}, {"catalog_dir", path_json(catalog_dir)}});
  return json;
}

Question Question::read(const Message& command) {
  return {to_text(command["request_id"]), read_folder(command["home_dir"]), read_folder(command["catalog_dir"])};
}

// A question with the action "probe" and the id "7" is answered by "probe.result" with the id "7",
// by which the asker can match the two.
Message answer_to(const Message& question, JsonObject params) {
  return messages::rpc(Question::read(question).request_id, to_text(action_of(question)) + ".result",
                       std::move(params));
}

JsonObject Probe::fields() const { return {{"urls", text::array_of(urls)}}; }

Probe Probe::read(const Message& command) { return {texts_in(command["urls"])}; }

JsonObject AskAbout::fields() const { return {{"url", url}, {"answers", answers}, {"wizard", wizard}}; }

AskAbout AskAbout::read(const Message& command) {
  return {optional_text(command["url"]).value_or(""), sections_in(command["answers"]), is_true(command["wizard"])};
}

JsonObject ToolCall::fields() const {
  return {{"name", name}, {"arguments", arguments}, {"locale", locale}, {"client", client}};
}

ToolCall ToolCall::read(const Message& command) {
  // A missing locale reads as empty here, so the one test below covers both cases.
  const std::string locale = text_or_empty(command["locale"]);
  return {text_or_empty(command["name"]), or_empty<JsonObject>(command["arguments"]), locale.empty() ? "en" : locale,
          text_or_empty(command["client"])};
}

JsonObject RpcResult::fields() const {
  JsonObject json{{"request_id", request_id}};
  // The frame has either an error or a result. Since a result may be null, a reader must look at
  // `error` to tell whether the request failed.
  error ? json.set("error", *error) : json.set("result", result);
  return json;
}

RpcResult RpcResult::read(const Message& command) {
  return {to_text(command["request_id"]), command["result"], optional_text(command["error"])};
}

JsonObject Relay::fields() const { return {{"payload", payload}}; }

Relay Relay::read(const Message& command) {
  const Json& payload = command["payload"];
  // A missing or null payload becomes an empty object.
  return {is_true(payload) ? payload : JsonObject()};
}

JsonObject Viewers::fields() const { return {{"count", count}}; }

Viewers Viewers::read(const Message& command) {
  const Json& count = command["count"];
  // `number` is an optional, and the condition asks whether it is set, not whether it differs from
  // zero. A count of 0 or a missing one therefore gives 0 viewers, and only a value that
  // `to_integer` can't convert gets to the exception.
  if (const auto number = is_true(count) ? to_integer(count) : 0) {
    return {*number};
  }
  throw std::invalid_argument("the count of viewers is no number: " + repr(count));
}

}  // namespace qv_sdk::commands
