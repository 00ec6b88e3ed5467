#pragma once

#include <array>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// What a plug-in says about a project that outlives the run.
///
/// Whoever builds a record calls its `check`, which throws RecordError for the first fault, and last of all for a
/// record that no frame could carry. A member of the type `Json` is taken as it was handed over, and null means that
/// it is absent. `to_record` leaves out what is absent and nothing else: zero and an empty text are values.
namespace qv_sdk {

enum class RecordKind { ITEM, GROUP, CHECKPOINT, OUTCOME, RESOLUTION };
constexpr auto texts_of(RecordKind) {
  return std::to_array<std::string_view>({"item", "group", "checkpoint", "outcome", "resolution"});
}

/// How the worker's half of a run ended.
enum class Result { COMPLETED, FAILED, STOPPED };
constexpr auto texts_of(Result) { return std::to_array<std::string_view>({"completed", "failed", "stopped"}); }

/// How a file ended that didn't end as a file.
enum class ItemResult { FAILED, FILTERED, CANCELLED };
constexpr auto texts_of(ItemResult) { return std::to_array<std::string_view>({"failed", "filtered", "cancelled"}); }

/// Where it restates another refusal, that one is nested in it.
class RecordError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// One final file: on the disk if it has a `path`, and else still to be fetched.
struct Item {
  std::string key;
  std::string url;
  std::optional<std::string> path{};
  std::optional<std::string> relative_path{};
  text::Json transport{};  ///< flattened
  text::Json name_hint{};
  text::Json size_hint{};
  text::Json mime_hint{};
  text::Json parent{};
  text::Json position{};
  text::Json source_ref{};
  text::Json source_page{};
  text::Json description{};
  text::Json published_at{};  ///< anything that `utc` reads; `check` puts its answer here
  text::Json meta{};
  bool outside = false;

  void check();
  text::JsonObject to_record() const;
};

/// A virtual folder, and never one on the disk.
struct Group {
  std::string id;
  text::Json name{};
  text::Json parent{};

  void check() const;
  text::JsonObject to_record() const;
};

/// The plug-in has saved its state, in its own folder and its own form.
struct Checkpoint {
  bool resumable = true;

  text::JsonObject to_record() const;
};

/// A file that will not arrive. Without one it would stay in flight, and hold the run open.
struct Resolution {
  std::string key;
  text::Json result{};  ///< an ItemResult
  text::Json reason_key{};
  text::Json params{};

  void check() const;
  text::JsonObject to_record() const;
};

/// The worker's last word. One that ends without it has crashed.
struct Outcome {
  text::Json result{};  ///< a Result
  text::Json error_key{};
  text::Json params{};

  void check() const;
  text::JsonObject to_record() const;
};

/// A publication date as the core stores it: "2023-11-14T22:13:20+00:00". It reads seconds since 1970, YYYYMMDD and
/// ISO 8601. A time without a zone is refused unless `assume_utc`: a guess would sort photographs into the wrong day.
std::string utc(const text::Json& value, bool assume_utc = false);

}  // namespace qv_sdk
