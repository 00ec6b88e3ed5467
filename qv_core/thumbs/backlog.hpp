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
    std::shared_ptr<const ThumbProject> project;
    std::string key;
    std::string path;  ///< relative to the destination folder
  };

  /// Adds a file. If it waits already, it keeps its position and gets this path.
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

  struct Id {
    std::string_view project_dir;
    std::string_view key;

    bool operator==(const Id&) const = default;
  };
  static Id id_of(const Id& name) { return name; }
  static Id id_of(Files::const_iterator file) { return {file->project->project_dir.native(), file->key}; }

  struct Hash {
    using is_transparent = void;
    std::size_t operator()(const auto& file) const { return std::hash<std::string_view>()(id_of(file).key); }
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(const auto& left, const auto& right) const { return id_of(left) == id_of(right); }
  };

  Files files_;
  std::unordered_set<Files::iterator, Hash, Equal> index_;
};

}  // namespace qv_core::thumbs
