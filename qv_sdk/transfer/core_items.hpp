#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "qv_sdk/context.hpp"

namespace qv_sdk::transfer {

/// What the core knows of the project's items. Every call asks it and waits, for 30 seconds at most, and throws
/// RpcError when no answer comes. All that was emitted before counts.
class CoreItems {
 public:
  explicit CoreItems(std::shared_ptr<RunContext> context) : context_(std::move(context)) {}

  /// The keys of the files that the project has, that the person has thrown away, and that a rule has filtered.
  std::unordered_set<std::string> not_to_fetch() const;

  /// Whether other projects put their files in the destination folder, or in one above or below it.
  bool share_folder() const;

  /// Whether a name in the destination folder belongs to another item than this one. One of another project, or of a
  /// plug-in that this project had before, may be the same file: it then has the same key, or the same address.
  bool is_held_by_another(const std::string& key, const std::string& name) const;

  /// The name of a file that the project has.
  std::optional<std::string> name_of(const std::string& key) const;

  /// Returns once the core has written down all that was emitted.
  void catch_up() const;

 private:
  std::vector<text::JsonObject> query(text::JsonObject filter) const;

  std::shared_ptr<RunContext> context_;
};

}  // namespace qv_sdk::transfer
