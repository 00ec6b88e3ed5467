#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "qv_sdk/refusals.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/work.hpp"

/// What a plug-in may decide about a file on its way. Hooks may block, and are called on any thread. At most one call
/// of `on_headers` runs at a time, and beside it at most one of the other two. Hooks throw nothing but Stopped, if a
/// stop comes before they have decided: the code that creates them deals with a plug-in's faults.
namespace qv_sdk::transfer {

/// What `on_headers` decides on: a response whose body isn't read yet.
struct HeadersView {
  std::string key;
  std::string url;
  std::string relative_path;
  int status = 0;
  work::Headers headers;
  std::optional<std::int64_t> content_length;  ///< of the whole file
  std::optional<std::string> content_type;
  text::JsonObject known;
};

struct Download {
  std::optional<std::string> relative_path;  ///< replaces the planned name
};

/// The file isn't fetched, or isn't kept.
struct Abort {
  std::optional<std::string> reason_key;
};

/// What `on_body` decides on: a whole file on the disk, before the core hears of it.
struct BodyView {
  std::string key;
  std::string url;
  std::filesystem::path path;
  std::int64_t size = 0;
  text::JsonObject known;
};

/// What `on_refusal` decides on: a failing status that may pass, such as 429 or 503.
struct RefusalView {
  std::string url;
  int status = 0;
  work::Headers headers;
  std::optional<double> retry_after;
  std::int64_t attempt = 1;
  bool last = true;        ///< whether the file has no address after this one
  bool answering = false;  ///< whether the host has answered other requests lately
  std::string key;
  text::JsonObject known;
};

/// Any of them may be empty: then the file is fetched and kept, and `standard` reads refusals.
struct Hooks {
  std::function<std::variant<Download, Abort>(const HeadersView&)> on_headers;
  std::function<std::optional<Abort>(const BodyView&)> on_body;
  std::function<RefusalVerdict(const RefusalView&)> on_refusal;
};

}  // namespace qv_sdk::transfer
