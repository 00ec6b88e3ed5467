/*
 * Stores one cover picture in each project's folder and records which file it was made of, so that
 * it can go when that file goes. `fetch` downloads a picture and passes it to `save`, which waits
 * for a claim, has the picture drawn and then writes it through the pool. `origin` registers a
 * cover before it is saved, and `discard` uses that register to stop covers still on their way,
 * besides removing a stored one. The cover and its record change only under one mutex, shared by
 * all projects.
 */
#include "qv_core/thumbs/covers.hpp"

#include <algorithm>
#include <mutex>
#include <utility>

#include "qv_core/platform/space.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.thumbs.covers");

constexpr std::string_view COVER_NAME = "cover.webp";
constexpr std::string_view ORIGIN_NAME = "cover-origin.json";
// `wait_for_claim` tries the claims 0 and 1, so a third `save` waits until one of them is free.
constexpr std::size_t MAX_COVERS_AT_ONCE = 2;

constexpr RealSeconds COVER_TIMEOUT{10.0};  ///< for the connection, and for each read
// 32 MiB, or 33,554,432 bytes.
constexpr std::size_t MAX_COVER_SIZE = 32 << 20;

/// Locked while a project's cover changes. Otherwise two threads could write to the same staging file.
std::mutex& cover_mutex() {
  static std::mutex mutex;
  return mutex;
}

fs::path origin_path(const fs::path& project_dir) { return project_dir / ORIGIN_NAME; }

struct CoverOrigin {
  std::string digest;  ///< of the cover
  std::string key;     ///< of the file that it was made of
};

/// Returns the origin of the present cover, or `std::nullopt` if there is no cover or its origin is unknown. The file
/// beside the cover maps the digests of covers to the keys of their files.
std::optional<CoverOrigin> read_origin(const fs::path& project_dir) {
  try {
    if (has_cover(project_dir) && is_taken(origin_path(project_dir))) {
      // Taken from the bytes on the disk, so a cover that something else has put there finds no
      // entry, and its origin counts as unknown.
      const std::string digest = sha256_of(qv_sdk::read_file(cover_path(project_dir)));
      const Json origins = read_json(qv_sdk::read_file(origin_path(project_dir)));
      if (const auto key = optional_text(origins[digest])) {
        return CoverOrigin{digest, *key};
      }
    }
  } catch (const std::exception&) {
    // An unreadable file or broken JSON also counts as an unknown origin, so `remove_cover_of`
    // then leaves the cover alone.
    LOG.because(std::current_exception()).warning("can't tell what the cover in {} was made of", project_dir.string());
  }
  return std::nullopt;
}

/// Returns whether the picture is the cover now.
bool write_cover(const Covers::Origin& origin, std::string_view picture, bool replace) {
  const std::lock_guard lock(cover_mutex());
  const fs::path cover = cover_path(origin.project_dir);
  // `is_gone` must be read under the lock. `discard` sets it before its removal takes the same
  // lock, so either this write sees the flag, or it ends first and the removal finds the new
  // cover.
  if (origin.is_gone || (!replace && has_cover(origin.project_dir))) {
    return false;
  }
  // A cover from `fetch` has an empty key and gets no record.
  if (!origin.key.empty()) {
    // Keep the present cover's origin too: a crash or a full disk may leave that cover in its place.
    JsonObject origins;
    if (const auto old_origin = read_origin(origin.project_dir)) {
      origins.set(old_origin->digest, old_origin->key);
    }
    origins.set(sha256_of(picture), origin.key);
    // Before the cover itself: if the process stops between the two, the file lists both digests,
    // and whichever cover is there finds its key. The next write keeps only the entry of the cover
    // then present, so there are never more than two.
    qv_sdk::replace_file(origin_path(origin.project_dir), write_json(origins, SPACED_ASCII));
  }
  replace ? qv_sdk::replace_file(cover, picture) : qv_sdk::create_file(cover, picture);
  return true;
}

/// Removes the cover if it was made of one of these files. Returns whether it was.
bool remove_cover_of(const fs::path& project_dir, const std::vector<std::string>& keys) {
  const std::lock_guard lock(cover_mutex());
  const auto origin = read_origin(project_dir);
  // A cover of unknown origin stays, as it may have nothing to do with these files.
  if (!origin || std::ranges::find(keys, origin->key) == keys.end()) {
    return false;
  }
  // The cover goes first. A record left alone does no harm, since `read_origin` ignores it without
  // a cover, but a cover without its record could no longer be matched to its file.
  fs::remove(cover_path(project_dir));
  fs::remove(origin_path(project_dir));
  return true;
}

}  // namespace

fs::path cover_path(const fs::path& project_dir) { return project_dir / COVER_NAME; }

bool has_cover(const fs::path& project_dir) { return cover_stamp(project_dir).has_value(); }

// The stamp is the modification time as a count of clock ticks. A folder of that name, or a status
// that can't be read, gives none, so `has_cover` then says no instead of throwing.
std::optional<std::string> cover_stamp(const fs::path& project_dir) {
  try {
    const auto found = qv_sdk::platform::status_of(cover_path(project_dir));
    return found && found->is_regular ? std::optional(std::to_string(found->modified.time_since_epoch().count()))
                                      : std::nullopt;
  } catch (const fs::filesystem_error&) {
    return std::nullopt;
  }
}

awaitable<Covers::Claims::Claim> Covers::wait_for_claim() {
  Claims::Claim claim;
  // The condition takes the claim while testing for it, and stops at the first it gets, so a
  // waiter never holds two.
  co_await claim_is_free_.wait([&] {
    for (std::size_t number = 0; number < MAX_COVERS_AT_ONCE && !claim; ++number) {
      claim = claims_.try_claim(number);
    }
    return claim != nullptr;
  });
  co_return claim;
}

Covers::OriginRef Covers::origin(fs::path project_dir, std::string key) {
  const auto origin = std::make_shared<Origin>(std::move(project_dir), std::move(key));
  // The register holds weak references only. Those of finished covers are dropped here, which
  // keeps it from growing.
  std::erase_if(origins_, [](const auto& other) { return other.expired(); });
  origins_.push_back(origin);
  return origin;
}

awaitable<bool> Covers::discard(fs::path project_dir, std::shared_ptr<const std::vector<std::string>> keys) {
  bool was_in_progress = false;
  for (const std::weak_ptr<Origin>& each : origins_) {
    const std::shared_ptr<Origin> origin = each.lock();
    if (origin && origin->project_dir == project_dir && std::ranges::find(*keys, origin->key) != keys->end()) {
      // All marks are set before the first `co_await`, so no `save` can go on in between and miss
      // them.
      origin->is_gone = true;
      was_in_progress = true;
    }
  }
  bool was_removed = false;
  try {
    was_removed = co_await pool_.run([=] { return remove_cover_of(project_dir, *keys); });
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("could not remove the cover in {}", project_dir.string());
  }
  // True also if a matching origin was merely still in use, with nothing on the disk yet.
  co_return was_removed || was_in_progress;
}

awaitable<bool> Covers::save(OriginRef origin, DrawingPool::Source picture, bool replace) {
  const fs::path& project_dir = origin->project_dir;
  // Held to the end of the coroutine, so it covers both the drawing and the writing.
  const Claims::Claim claim = co_await wait_for_claim();
  try {
    auto drawn = co_await drawing_.draw(std::move(picture), pictures::Shape::COVER);
    if (!drawn) {
      LOG.warning("could not store a cover in {}: there is no picture in it", project_dir.string());
      co_return false;
    }
    // The copy of `origin` keeps it alive, and so visible to `discard`, for as long as the write
    // may run, even if this coroutine ends early.
    co_return co_await pool_.run(
        [origin, webp = std::move(drawn->webp), replace] { return write_cover(*origin, webp, replace); });
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    const auto* const disk_error = dynamic_cast<const fs::filesystem_error*>(&error);
    // A full disk is the one failure that reaches the caller, also through `fetch`; the others are
    // logged and give false.
    if (disk_error != nullptr && platform::is_out_of_space(disk_error->code())) {
      throw;
    }
    LOG.because(std::current_exception()).warning("could not store a cover in {}", project_dir.string());
    co_return false;
  }
}

awaitable<bool> Covers::fetch(fs::path project_dir, std::string url) {
  std::string picture;
  try {
    // `save` writes into this folder and doesn't create it.
    co_await pool_.run([project_dir] { qv_sdk::platform::create_private_folder(project_dir); });
    picture = co_await qv_sdk::http::fetch(http_,
                                           {.url = url,
                                            .headers = {{"user-agent", std::string(qv_sdk::USER_AGENT)}},
                                            .connect_timeout = COVER_TIMEOUT,
                                            .read_timeout = COVER_TIMEOUT},
                                           MAX_COVER_SIZE);
  } catch (const std::exception&) {
    // A cancellation must go on to the caller, not pass for a failed download.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .info("no cover for project {}: {} could not be fetched", project_dir.filename().string(), host_in(url));
    co_return false;
  }
  co_await save(origin(project_dir, ""), std::move(picture));
  co_return co_await pool_.run([project_dir] { return fs::exists(project_dir); });
}

}  // namespace qv_core::thumbs
