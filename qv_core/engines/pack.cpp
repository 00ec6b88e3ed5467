/*
 * Writes a packing request as JSON, reads it back with checks, and builds the command for the
 * process that takes it. Reading goes in a fixed order: the document is parsed, it must be an
 * object, its members are checked, and only then are they converted.
 */
#include "qv_core/engines/pack.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <stdexcept>

#include "qv_core/frozen.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

Json read_document(const fs::path& path) {
  // The handlers only note the reason, so that an unreadable file and malformed JSON leave through
  // the same std::invalid_argument below.
  std::string reason;
  try {
    return text::read_json(qv_sdk::read_file(path));
  } catch (const fs::filesystem_error& error) {
    reason = error.code().message();
  } catch (const text::JsonError& error) {
    reason = error.what();
  }
  throw std::invalid_argument(fmt::format("{}: not a request ({})", path.string(), reason));
}

bool is_text(const Json& value) { return value.is<std::string>(); }
bool is_nonempty_text(const Json& value) { return is_text(value) && !value.as<std::string>().empty(); }

// An absent `extras` passes and so does `[]`, but a present one that isn't an array, or holds
// anything but texts, fails. `replaced` isn't looked at.
bool is_complete(const JsonObject& request) {
  const auto* const extras = request["extras"].get_if<JsonArray>();
  return std::ranges::all_of(std::initializer_list<const char*>{"wheel", "out", "plugin_dir", "package", "version"},
                             [&](const char* name) { return is_nonempty_text(request[name]); }) &&
         (extras == nullptr ? !request.contains("extras") : std::ranges::all_of(*extras, is_text));
}

}  // namespace

void Request::write(const fs::path& path) const {
  const JsonObject request{
      {"wheel", wheel.string()}, {"out", out.string()},  {"plugin_dir", plugin_dir.string()}, {"package", package},
      {"version", version},      {"replaced", replaced}, {"extras", text::array_of(extras)}};
  qv_sdk::replace_without_flush(path, write_json(request, text::SPACED_ASCII));
}

Request Request::read(const fs::path& path) {
  const Json value = read_document(path);
  const auto* const request = value.get_if<JsonObject>();
  if (request == nullptr) {
    throw std::invalid_argument(path.string() + ": not a request");
  }
  if (!is_complete(*request)) {
    throw std::invalid_argument(path.string() +
                                ": a request needs wheel, out, plugin_dir, package, version and extras");
  }
  // Converts without a check of its own, so use it only for the five members that `is_complete`
  // has found to be texts. `replaced` has no such check and therefore goes through
  // `text_or_empty`.
  const auto text_of = [&](std::string_view name) { return (*request)[name].as<std::string>(); };
  return {.wheel = text::to_path(text_of("wheel")),
          .out = text::to_path(text_of("out")),
          .plugin_dir = text::to_path(text_of("plugin_dir")),
          .package = text_of("package"),
          .version = text_of("version"),
          .replaced = text::text_or_empty((*request)["replaced"]),
          .extras = text::texts_in((*request)["extras"])};
}

std::vector<std::string> pack_engine_command(const fs::path& request) {
  return {executable(), std::string(PACK_ENGINE), request};
}

}  // namespace qv_core::engines
