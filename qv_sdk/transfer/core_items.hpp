#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "qv_sdk/context.hpp"
#include "qv_sdk/transfer/destination.hpp"

namespace qv_sdk::transfer {

/// Asks the core about the project's items. Every call blocks until the answer comes, and throws as
/// `RunContext::call_without_timeout` does. The answers include all that was emitted before.
class CoreItems {
 public:
  explicit CoreItems(std::shared_ptr<RunContext> context) : context_(std::move(context)) {}

  using Keys = std::unordered_set<std::string>;

  /// Returns the keys of the files that the project has, that the person has thrown away, and that were filtered.
  Keys not_to_fetch() const;

  /// Returns the keys of the files that the person has thrown away.
  Keys thrown_away() const { return in_state("discarded"); }

  DestinationFacts destination() const;

  /// See `Destination::ReserveName`.
  Ownership reserve_name(const NameRequest& request) const;

  /// Returns `std::nullopt` if the project doesn't have the file.
  std::optional<RecordedFile> file_of(const std::string& key) const;

  /// Blocks until the core has all that was emitted on record.
  void catch_up() const;

 private:
  Keys in_state(std::string_view state) const;
  void read_all(std::string_view method, text::JsonObject params,
                const std::function<void(const text::Json& page)>& take) const;
  std::vector<text::JsonObject> query(text::JsonObject filter) const;

  std::shared_ptr<RunContext> context_;
};

}  // namespace qv_sdk::transfer
