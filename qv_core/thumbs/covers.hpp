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
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/support/claims.hpp"

/// The cover: the one picture that stands for a project on its card. It is a file in the project's own folder.
namespace qv_core::thumbs {

std::filesystem::path cover_path(const std::filesystem::path& project_dir);

// These block on the disk.

bool has_cover(const std::filesystem::path& project_dir);

/// Returns a text that is different for each new cover, or `std::nullopt` if there is none.
std::optional<std::string> cover_stamp(const std::filesystem::path& project_dir);

/// Makes covers, two at a time. Not thread-safe: use it on the loop's thread.
class Covers {
 public:
  /// The project's file that a cover is made of. Get one from `origin` before you look at the file, and hold it until
  /// the cover is saved. If the file is thrown away meanwhile, `discard` marks this object, and the picture can't
  /// become the cover any more.
  struct Origin {
    std::filesystem::path project_dir;
    std::string key;                    ///< empty for a picture that is no file of the project
    std::atomic<bool> is_gone = false;  ///< set on the loop, read in the pool
  };
  using OriginRef = std::shared_ptr<const Origin>;

  Covers(DrawingPool& drawing, qv_sdk::http::Client& http, loop::ThreadPool& pool)
      : drawing_(drawing), http_(http), pool_(pool) {}

  /// Makes the picture the project's cover. Returns false if it can't be drawn or written, if there is another cover
  /// that it may not `replace`, or if its file was thrown away meanwhile. Throws std::filesystem::filesystem_error if
  /// the disk is full: otherwise a person would be told that the picture is at fault.
  ///
  /// The project's folder must exist. It isn't created, since the project may have been deleted meanwhile.
  awaitable<bool> save(OriginRef origin, DrawingPool::Source picture, bool replace = true);

  OriginRef origin(std::filesystem::path project_dir, std::string key);

  /// Removes the cover if it was made of one of these files, which were thrown away. Returns whether the project may
  /// want another one now. A cover without an origin on record stays.
  awaitable<bool> discard(std::filesystem::path project_dir, std::shared_ptr<const std::vector<std::string>> keys);

  /// Saves the picture that a site has at this address, for a project that has just been created, and creates its
  /// folder. Returns whether the address had any content, picture or not, and the project still exists. Throws as
  /// `save` does.
  awaitable<bool> fetch(std::filesystem::path project_dir, std::string url);

 private:
  using Claims = qv_sdk::Claims<std::size_t>;

  awaitable<Claims::Claim> wait_for_claim();

  DrawingPool& drawing_;
  qv_sdk::http::Client& http_;
  loop::ThreadPool& pool_;
  std::vector<std::weak_ptr<Origin>> origins_;  ///< of the covers that are being made
  loop::Condition claim_is_free_;
  Claims claims_{[this] { claim_is_free_.notify(); }};
};

}  // namespace qv_core::thumbs
