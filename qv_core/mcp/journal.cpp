/*
 * Appends JSON objects as lines to files in the journal's folder. Calls given to `record` go to a
 * file named after the day, and reports that an agent makes through the tool go to one file for
 * all days. Both paths meet in `append`, which adds the time, hides logins and turns a file error
 * into a warning, so that a full disk, say, doesn't fail the tool call.
 */
#include "qv_core/mcp/journal.hpp"

#include "qv_core/isotime.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::platform::File;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.mcp.journal");

std::string now() { return iso_now<std::chrono::microseconds>(); }

// The schema requires both members and admits no others, and the handler in `tool` reads `kind`
// and `text` without checks of its own. A new kind of report needs an entry in the enum here.
qv_sdk::tools::ToolDeclaration declaration() {
  return qv_sdk::tools::ToolDeclaration({
      .name = "report_issue",
      .description =
          "Tell the developers of Quivane what got in your way: a guide that was unclear, a tool you needed and did "
          "not have, a tool that answered wrongly. Only in a development build. Say it plainly, with the tool and the "
          "arguments involved; it is read by people improving the tools.",
      .input_schema =
          JsonObject{
              {"type", "object"},
              {"properties", JsonObject{{"kind", JsonObject{{"type", "string"},
                                                            {"enum", JsonArray{"guide_unclear", "tool_missing",
                                                                               "tool_failed", "other"}},
                                                            {"description", "What sort of problem."}}},
                                        {"text", JsonObject{{"type", "string"},
                                                            {"minLength", 1},
                                                            {"description", "What happened and what you expected."}}}}},
              {"required", JsonArray{"kind", "text"}},
              {"additionalProperties", false}},
      .hints = {{}},
  });
}

}  // namespace

void DevJournal::record(const JsonObject& call) const {
  // Taken once, so that the file's name and the line's `at` can't fall on different days around
  // midnight.
  const std::string at = now();
  append(std::string(text::before_first(at, "T")) + ".jsonl", at, call);
}

CoreTool DevJournal::tool() const {
  // `this` is kept in the closure, not in the coroutine's frame, so the stored closure must
  // outlive a running call. `arguments` is taken by value, which keeps the reference `kind` valid
  // until the result is built.
  const auto report = [this](JsonObject arguments) -> awaitable<qv_sdk::tools::ToolResult> {
    const auto& kind = arguments["kind"];
    append("issues.jsonl", now(), {{"kind", kind}, {"text", arguments["text"]}});
    // The activity carries just the kind; the report's text goes into the journal.
    co_return qv_sdk::tools::ToolResult{
        .result = JsonObject{{"recorded", true}},
        .activity = {{.key = "agent.report_issue", .params = JsonObject{{"kind", kind}}}}};
  };
  return {declaration(), report};
}

void DevJournal::append(const std::string& name, const std::string& at, const JsonObject& members) const {
  JsonObject line{{"at", at}};
  // Members pass through `hide_logins` before they reach the disk, so anything new that is
  // journalled should come through here as well.
  line.update(hide_logins(members));
  try {
    std::filesystem::create_directories(folder_);  // each time, since people clear it out while the core runs
    File(folder_ / name, File::Use::APPEND).write(write_any_json(line, text::SPACED) + '\n');
  } catch (const std::filesystem::filesystem_error& error) {
    LOG.warning("the agent's journal could not be written in {}: {}", folder_.string(), error.what());
  }
}

}  // namespace qv_core::mcp
