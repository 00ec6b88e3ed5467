#pragma once

#include <atomic>
#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/thumbs/drawing_pool.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/support/claims.hpp"

/// The one picture that stands for a project on its card. It is a file in the project's own folder.
namespace qv_core::thumbs {

std::filesystem::path cover_path(const std::filesystem::path& project_dir);

// These wait for the disk.

bool has_cover(const std::filesystem::path& project_dir);

/// Another text for each new cover. Nothing when there is none.
std::optional<std::string> cover_stamp(const std::filesystem::path& project_dir);

/// Makes covers, two at a time. Belongs to the loop's thread.
class Covers {
 public:
  /// The project's file that a cover is made of. Whoever makes one holds this from before the file is looked at: if the
  /// file is thrown away meanwhile, its picture can't become the cover any more.
  struct Origin {
    std::filesystem::path project_dir;
    std::string key;                    ///< empty for a picture that is no file of the project
    std::atomic<bool> is_gone = false;  ///< says the loop to the pool
  };
  using OriginRef = std::shared_ptr<const Origin>;

  Covers(DrawingPool& drawing, qv_sdk::http::Client& http, loop::Pool& pool)
      : drawing_(drawing), http_(http), pool_(pool) {}

  /// Answers whether the picture has become the cover. It hasn't when it is none, when it can't be written, and when
  /// there is another cover that it may not replace. A full disk is a std::filesystem::filesystem_error all the same:
  /// else a person would hear that there is nothing wrong but the picture.
  ///
  /// The project's folder must be there. It isn't made, since the project may have been deleted meanwhile.
  awaitable<bool> save(OriginRef origin, DrawingPool::Source picture, bool replace = true);

  OriginRef origin(std::filesystem::path project_dir, std::string key);

  /// Removes the cover if it was made of one of these files, which were thrown away. Answers whether the project may
  /// want another one now. One that was made before covers had an origin on record stays.
  awaitable<bool> discard(std::filesystem::path project_dir, std::shared_ptr<const std::vector<std::string>> keys);

  /// Saves the picture that a site has at this address, for a project that has just been created. Answers whether
  /// anything was there, be it a picture or not, and there is still a project to show it.
  awaitable<bool> fetch(std::filesystem::path project_dir, std::string url);

 private:
  using Desks = qv_sdk::Claims<std::size_t>;

  awaitable<Desks::Claim> free_desk();

  DrawingPool& drawing_;
  qv_sdk::http::Client& http_;
  loop::Pool& pool_;
  std::vector<std::weak_ptr<Origin>> origins_;  ///< of the covers that are being made
  loop::Condition desk_is_free_;
  Desks desks_{[this] { desk_is_free_.notify(); }};
};

}  // namespace qv_core::thumbs
