#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>

#include "qv_core/thumbs/request.hpp"

namespace qv_core::thumbs {

/// The landed files that wait for thumbnails which nobody has asked for, in the order in which they came. There may be
/// tens of thousands, so each costs little more than its key and its path.
class Backlog {
 public:
  struct File {
    std::shared_ptr<const ThumbProject> home;
    std::string key;
    std::string path;  ///< relative to the destination folder
  };

  /// Adds a file. If it waits already, it keeps its place and gets this path.
  void add(File file);

  /// Removes and returns the file that has waited longest. Undefined if the backlog is empty.
  ThumbRequest pop();

  bool has(const std::filesystem::path& project_dir, std::string_view key) const;
  bool empty() const { return files_.empty(); }
  std::size_t size() const { return files_.size(); }

  void remove(const std::filesystem::path& project_dir, std::string_view key);
  void remove_all(const std::filesystem::path& project_dir);
  void clear();

 private:
  using Files = std::list<File>;

  struct Name {
    std::string_view project_dir;
    std::string_view key;

    bool operator==(const Name&) const = default;
  };
  static Name name_of(const Name& name) { return name; }
  static Name name_of(Files::const_iterator place) { return {place->home->project_dir.native(), place->key}; }

  struct Hash {
    using is_transparent = void;
    std::size_t operator()(const auto& file) const { return std::hash<std::string_view>()(name_of(file).key); }
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(const auto& left, const auto& right) const { return name_of(left) == name_of(right); }
  };

  Files files_;
  std::unordered_set<Files::iterator, Hash, Equal> places_;
};

}  // namespace qv_core::thumbs
