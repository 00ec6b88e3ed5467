#include "qv_core/thumbs/covers.hpp"

#include <mutex>

#include "qv_core/platform/room.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.thumbs.covers");

constexpr std::string_view COVER_NAME = "cover.webp";
constexpr std::size_t DESKS = 2;  ///< at each of which one cover is made at a time

constexpr RealSeconds COVER_TIMEOUT{10.0};  ///< for the connection, and for each piece that comes
constexpr std::size_t LARGEST_COVER = 32 << 20;

/// Answers whether it is the cover now.
bool write(const fs::path& project_dir, std::string_view picture, bool replace) {
  static std::mutex one_at_a_time;  // two for one project would write to the same staging file
  const std::lock_guard lock(one_at_a_time);
  if (replace) {
    qv_sdk::replace_file(cover_path(project_dir), picture);
    return true;
  }
  if (!has_cover(project_dir)) {
    qv_sdk::create_file(cover_path(project_dir), picture);
    return true;
  }
  return false;
}

}  // namespace

fs::path cover_path(const fs::path& project_dir) { return project_dir / COVER_NAME; }

bool has_cover(const fs::path& project_dir) { return cover_stamp(project_dir).has_value(); }

std::optional<std::string> cover_stamp(const fs::path& project_dir) {
  try {
    const auto found = qv_sdk::platform::status_of(cover_path(project_dir));
    return found && found->is_regular ? std::optional(std::to_string(found->modified.time_since_epoch().count()))
                                      : std::nullopt;
  } catch (const fs::filesystem_error&) {
    return std::nullopt;
  }
}

awaitable<Covers::Desks::Claim> Covers::free_desk() {
  Desks::Claim claim;
  co_await desk_is_free_.wait([&] {
    for (std::size_t desk = 0; desk < DESKS && !claim; ++desk) {
      claim = desks_.take(desk);
    }
    return claim != nullptr;
  });
  co_return claim;
}

awaitable<bool> Covers::save(fs::path project_dir, DrawingPool::Source picture, bool replace) {
  const Desks::Claim desk = co_await free_desk();
  try {
    auto drawn = co_await drawing_.draw(std::move(picture), pictures::Shape::COVER);
    if (!drawn) {
      LOG.warning("could not store a cover in {}: there is no picture in it", project_dir.string());
      co_return false;
    }
    co_return co_await pool_.run(
        [project_dir, webp = std::move(drawn->webp), replace] { return write(project_dir, webp, replace); });
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    const auto* const refusal = dynamic_cast<const fs::filesystem_error*>(&error);
    if (refusal != nullptr && platform::is_lack_of_room(refusal->code())) {
      throw;
    }
    LOG.because(std::current_exception()).warning("could not store a cover in {}", project_dir.string());
    co_return false;
  }
}

awaitable<bool> Covers::fetch(fs::path project_dir, std::string url) {
  std::string picture;
  try {
    co_await pool_.run([project_dir] { qv_sdk::platform::create_private_folder(project_dir); });
    picture = co_await qv_sdk::http::fetch(http_,
                                           {.url = url,
                                            .headers = {{"user-agent", std::string(qv_sdk::USER_AGENT)}},
                                            .connect_timeout = COVER_TIMEOUT,
                                            .read_timeout = COVER_TIMEOUT},
                                           LARGEST_COVER);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .info("no cover for project {}: {} could not be fetched", project_dir.filename().string(), host_in(url));
    co_return false;
  }
  co_await save(project_dir, std::move(picture));
  co_return co_await pool_.run([project_dir] { return fs::exists(project_dir); });
}

}  // namespace qv_core::thumbs
