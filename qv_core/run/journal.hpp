#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::run {

/// What a person reads about a project: keys with their parameters, which become words in the reader's language. It
/// belongs to the project, whichever plug-in runs it.
class Journal {
 public:
  explicit Journal(storage::Database& project_db) : db_(project_db) {}

  /// Adds a line, without the logins that addresses in `params` may have.
  void write(std::string_view key, const qv_sdk::text::JsonObject& params = {},
             std::optional<std::string_view> category = {});

  /// Removes the lines that say the same in no category, and were written at `since` or later.
  void remove_uncategorised(std::string_view key, const qv_sdk::text::JsonObject& params, std::string_view since);

  /// Removes all but the newest `limit` lines. Returns how many it has removed.
  std::int64_t trim(std::int64_t limit);

  /// Returns at most `limit` lines, the newest first, each with "at", "category", "key" and "params". With a negative
  /// `limit`, returns them all.
  qv_sdk::text::JsonArray entries(std::int64_t limit, const std::optional<std::string>& category = {}) const;

 private:
  storage::Database& db_;
};

}  // namespace qv_core::run
