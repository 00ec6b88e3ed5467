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

/// What a plug-in may decide about a file on its way. Each of these may block, and may be called on any thread.
/// `on_headers` is never called twice at the same time, nor are the other two. They don't fail: whoever makes them sees
/// to a plug-in's faults.
namespace qv_sdk::transfer {

/// An answer whose body isn't read yet.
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
  std::optional<std::string> relative_path;  ///< another than planned
};

/// Don't fetch the file, or don't keep it.
struct Abort {
  std::optional<std::string> reason_key;
};

/// A whole file on the disk, before it is reported.
struct BodyView {
  std::string key;
  std::string url;
  std::filesystem::path path;
  std::int64_t size = 0;
  text::JsonObject known;
};

/// A status that says no, for now.
struct RefusalView {
  std::string url;
  int status = 0;
  work::Headers headers;
  std::optional<double> retry_after;
  std::int64_t attempt = 1;
  bool last = true;
  bool answering = false;
  std::string key;
  text::JsonObject known;
};

/// Any of them may be empty.
struct Hooks {
  std::function<std::variant<Download, Abort>(const HeadersView&)> on_headers;
  std::function<std::optional<Abort>(const BodyView&)> on_body;
  std::function<RefusalVerdict(const RefusalView&)> on_refusal;
};

}  // namespace qv_sdk::transfer
