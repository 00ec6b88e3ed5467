#pragma once

#include <array>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// Records: what a plug-in tells the core about a project, to be kept after the run.
///
/// The code that builds a record calls its `check`, which throws RecordError for the first fault, or if the record
/// can't be encoded as a message. A member of type `Json` holds what the plug-in passed, and null means that it is
/// absent. `to_record` leaves out absent members only: zero and an empty text are values.
namespace qv_sdk {

enum class RecordKind { ITEM, GROUP, CHECKPOINT, OUTCOME, RESOLUTION };
constexpr auto texts_of(RecordKind) {
  return std::to_array<std::string_view>({"item", "group", "checkpoint", "outcome", "resolution"});
}

/// How the worker's half of a run ended.
enum class Result { COMPLETED, FAILED, STOPPED };
constexpr auto texts_of(Result) { return std::to_array<std::string_view>({"completed", "failed", "stopped"}); }

/// Why an item has ended without a file.
enum class ItemResult { FAILED, FILTERED, CANCELLED };
constexpr auto texts_of(ItemResult) { return std::to_array<std::string_view>({"failed", "filtered", "cancelled"}); }

/// A record, or a value for one, is invalid. If another exception is the cause, that one is nested in this.
class RecordError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// One final file: already on the disk if it has a `path`, otherwise still to be fetched.
struct Item {
  std::string key;
  std::string url;
  std::optional<std::string> path{};
  std::optional<std::string> relative_path{};
  text::Json transport{};  ///< what else it takes to fetch the file, in its stored form: see `transport.hpp`
  text::Json name_hint{};
  text::Json size_hint{};
  text::Json mime_hint{};
  text::Json parent{};
  text::Json position{};
  text::Json source_ref{};
  text::Json source_page{};
  text::Json description{};
  text::Json published_at{};  ///< any date that `utc` accepts; `check` replaces it with the result
  text::Json meta{};
  bool outside = false;  ///< beyond what the project is about; failures of such items are counted apart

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

/// Says that the plug-in has saved its state in its own folder.
struct Checkpoint {
  bool resumable = true;

  text::JsonObject to_record() const;
};

/// Says why an announced item will get no file. An item with neither a file nor this counts as failed when the run has
/// completed.
struct Resolution {
  std::string key;
  text::Json result{};  ///< an ItemResult
  text::Json reason_key{};
  text::Json params{};

  void check() const;
  text::JsonObject to_record() const;
};

/// The last record of a run. A worker that ends without one counts as crashed, unless the run was being stopped.
struct Outcome {
  text::Json result{};  ///< a Result
  text::Json error_key{};
  text::Json params{};

  void check() const;
  text::JsonObject to_record() const;
};

/// The `error_key` of a run that an error of the plug-in has ended. Its parameters are the "error", by the name of its
/// type, and the "detail". The worker also logs both, before the outcome.
inline constexpr std::string_view CRASH_KEY = "plugin.crashed";

/// Returns a publication date in the form that the core stores: "2023-11-14T22:13:20+00:00". Accepts seconds since
/// 1970, YYYYMMDD and ISO 8601, and throws RecordError for anything else. An ISO date without a time zone is only
/// accepted with `assume_utc`: a guess would sort photographs into the wrong day.
std::string utc(const text::Json& value, bool assume_utc = false);

}  // namespace qv_sdk
