/*
 * Brings one engine up to date: asks the index, downloads the newest wanted wheel, has a separate
 * process pack and check it, and puts the resulting copy into use. check_for_update() picks the
 * wheel and hands it to an Installation, whose run() goes through download, check, clean-up and
 * conclusion in that order. Store calls stay on the loop's thread, while hashing, writing the
 * wheel and searching the listing go to the thread pool. Other work can run at each co_await, so
 * the store's revision is taken before the index is asked and compared again before a copy is
 * activated.
 */
#include "qv_core/engines/update.hpp"

#include <fmt/ranges.h>

#include <system_error>

#include "qv_core/engines/check_process.hpp"
#include "qv_core/engines/index.hpp"
#include "qv_core/engines/pack.hpp"
#include "qv_core/ipc/spawn.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/outside.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/engine.hpp"
#include "qv_sdk/http/fetch.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
namespace http = qv_sdk::http;
namespace text = qv_sdk::text;
using qv_sdk::platform::File;
using text::Instant;

// updater.cpp logs under the same name, so the messages about one check stand together.
constexpr qv_sdk::Logger LOG("qv_core.engines.updater");

/// The process compiles every module of the package, and only gets the processor time that others leave.
constexpr RealSeconds PACK_TIMEOUT{300.0};

/// Writes a download to a file, and compares it with its entry in the index.
class WheelDownload {
 public:
  // The file is opened here already, which is why download_wheel() constructs the object on the
  // pool.
  WheelDownload(WheelFile wheel, const fs::path& path) : wheel_(std::move(wheel)), file_(path, File::Use::CREATE) {}

  /// Throws as soon as more bytes arrive than the index has stated.
  void add(std::string_view bytes) {
    // Counted before writing, so the file never grows past the stated size. With 1000 bytes stated
    // and pieces of 600 and 500, the second piece makes 1100 and throws while the file still holds
    // 600. Without a stated size only the digest decides.
    count_ += static_cast<std::int64_t>(bytes.size());
    if (wheel_.size && count_ > *wheel_.size) {
      refuse_size();
    }
    file_.write(bytes);
    sha256_.add(bytes);
  }

  void finish() {
    // add() has ruled out too many bytes, so this catches a download that ended early, such as 900
    // bytes of 1000.
    if (wheel_.size && count_ != *wheel_.size) {
      refuse_size();
    }
    if (const std::string digest = sha256_.digest(); digest != wheel_.sha256) {
      refuse(fmt::format("sha256 {} is not the {} the index gave", digest, wheel_.sha256));
    }
  }

 private:
  [[noreturn]] static void refuse(const std::string& reason) {
    // The HTTP client's own error type makes Installation::run() treat a wrong file like a broken
    // download: it is logged, and the version isn't rejected.
    throw http::RequestError(http::ErrorKind::RESPONSE, reason);
  }
  [[noreturn]] void refuse_size() const {
    refuse(fmt::format("{} bytes arrived, the index said {}", count_, *wheel_.size));
  }

  WheelFile wheel_;
  File file_;
  Sha256 sha256_;
  std::int64_t count_ = 0;
};

/// Writes the file piece by piece, so that a large one takes no more memory than a small one.
awaitable<void> download_wheel(http::Client& client, loop::ThreadPool& pool, WheelFile wheel, fs::path path) {
  http::Response response = co_await http::get(client, outside::request(wheel.url));
  const auto download = co_await pool.run([wheel, path] { return std::make_shared<WheelDownload>(wheel, path); });
  // An empty piece marks the end of the body. Each piece is awaited before the next is read, so
  // add() sees the bytes in order and isn't run by two threads at once, as the digest requires.
  for (std::string chunk; !(chunk = co_await response.read()).empty();) {
    co_await pool.run([download, chunk = std::move(chunk)] { download->add(chunk); });
  }
  co_await pool.run([download] { download->finish(); });
}

/// Returns the environment of the check. It names what a worker would get beside the new copy, which has to get along
/// with that.
platform::Environment environment_of_check(const std::vector<fs::path>& archives) {
  platform::Environment environment = ipc::environment_for_plugins();
  environment.erase(qv_sdk::ENGINE_PATHS_ENV);  // the one that the core itself was started with
  environment.merge(engine_paths_environment(archives));
  return environment;
}

// Shortens twice: the input before it is split into words, then the joined line to the default
// length of `tail`. Line breaks and runs of blanks become single spaces, so the log entry stays on
// one line.
std::string on_one_line(std::string_view errors) {
  constexpr std::size_t MAX_INPUT_LENGTH = 5000;  // there may be a million words
  return std::string(tail(fmt::to_string(fmt::join(text::words(tail(errors, MAX_INPUT_LENGTH)), " "))));
}

/// The install of one version. It refers to the constructor's arguments, which must outlive it.
class Installation {
 public:
  /// `revision` is `EngineStore::revision` from before the index was asked. If it has changed in the end, the result
  /// isn't used.
  Installation(const UpdateServices& services, const Engine& engine, const WheelFile& wheel, std::uint64_t revision)
      : services_(services),
        engine_(engine),
        wheel_(wheel),
        version_(wheel.version.text()),
        revision_(revision),
        files_(services.store.begin_install(engine.plugin_id)) {}

  awaitable<void> run(const fs::path& plugin_dir, Instant now) {
    try {
      // The clean-up runs whether fetch_and_check() returns or throws, but conclude() is only
      // reached with a finished check.
      conclude(co_await loop::finally(fetch_and_check(plugin_dir), [this] { return clean_up(); }), now);
    } catch (const http::RequestError& failure) {
      // The download fails before the process that writes the copy is started, so there is no
      // folder to discard.
      LOG.warning("Engine {} of {}: {} did not download: {}", engine_.package, engine_.plugin_id, version_,
                  failure.what());
    } catch (const CheckTimedOut&) {
      // The process may have written part of the copy. No state names it, since only conclude()
      // activates it.
      services_.store.discard(files_.copy);
      LOG.warning("Engine {} of {}: the check of {} did not finish in {:.0f} s", engine_.package, engine_.plugin_id,
                  version_, PACK_TIMEOUT.count());
    }
  }

 private:
  awaitable<FinishedCheck> fetch_and_check(const fs::path& plugin_dir) {
    // Must come first: the wheel and the request are created in this folder, which may not exist
    // before a plug-in's first install.
    co_await services_.pool.run([home = files_.copy.parent_path()] { qv_sdk::platform::create_private_folder(home); });
    co_await download_wheel(services_.http, services_.pool, wheel_, files_.wheel);
    // Built after the download, so `replaced` names the version in use now and not the one from
    // before a long wait.
    const Request request{.wheel = files_.wheel,
                          .out = files_.copy,
                          .plugin_dir = plugin_dir,
                          .package = engine_.package,
                          .version = version_,
                          .replaced = version_in_use(services_.store.read(engine_.plugin_id), engine_.package),
                          .extras = engine_.extras};
    co_await services_.pool.run([request, file = files_.request] { request.write(file); });
    FinishedCheck finished = co_await run_check(
        pack_engine_command(files_.request),
        environment_of_check(services_.store.archives_beside(engine_.plugin_id, engine_.package)), PACK_TIMEOUT);
    if (finished.code == 0) {  // a power cut must not empty files of a copy that is in use
      // This happens before conclude() calls activate(), so the state names the copy only after
      // its files were flushed.
      co_await services_.pool.run([copy = files_.copy] { qv_sdk::platform::flush_disk_of(copy); });
    }
    co_return finished;
  }

  awaitable<void> clean_up() {
    return services_.pool.run([wheel = files_.wheel, request = files_.request] {
      std::error_code ignored;  // the next sweep removes what stays
      fs::remove(wheel, ignored);
      fs::remove(request, ignored);
    });
  }

  // Sorts the outcome into three cases. Code 0 with an archive present is activated; REFUSED is
  // remembered, so that the version isn't fetched again for a while; anything else, including code
  // 0 without an archive, is only logged. A changed revision leads to the last case whatever the
  // code, since the check ran against plug-ins or engines that may be gone. There is no co_await
  // in here, so nothing on the loop can change the store between the comparison and activate().
  void conclude(const FinishedCheck& finished, Instant now) {
    const bool is_outdated = services_.store.revision() != revision_;
    if (!is_outdated && finished.code == 0 && fs::is_regular_file(files_.copy / ARCHIVE_NAME)) {
      services_.store.activate(engine_.plugin_id, engine_.package,
                               {.version = version_,
                                .folder = files_.copy.filename().string(),
                                .sha256 = wheel_.sha256,
                                .uploaded_at = utc_stamp(wheel_.uploaded_at),
                                .installed_at = utc_stamp(now)});
      return;
    }
    services_.store.discard(files_.copy);
    if (!is_outdated && finished.code == REFUSED) {
      services_.store.reject(engine_.plugin_id, engine_.package, version_, refusal_in(finished.output), now);
      return;
    }
    LOG.warning("Engine {} of {}: the check of {} failed with {}: {}", engine_.package, engine_.plugin_id, version_,
                finished.code,
                is_outdated ? "the plugins or their engines have changed meanwhile" : on_one_line(finished.errors));
  }

  const UpdateServices& services_;
  const Engine& engine_;
  const WheelFile& wheel_;
  const std::string version_;
  const std::uint64_t revision_;
  // Holds the claims on the paths for as long as the installation lives, so a sweep during the
  // check can't take the new copy for a leftover before it is activated.
  const EngineStore::InstallFiles files_;
};

awaitable<void> check_for_update(const UpdateServices& services, const Engine& engine, const fs::path& plugin_dir,
                                 Instant now) {
  const std::uint64_t revision = services.store.revision();
  Listing listing = co_await fetch_listing(services.http, services.pool, services.index, engine.package);
  // Read only after the index has answered, since the state may have changed during that wait.
  PluginState state = services.store.read(engine.plugin_id);
  const ActiveCopy* copy = state.active.find(engine.package);
  // Looks for the file by its digest, not its version: a version that is still listed with other
  // contents counts as withdrawn.
  if (copy != nullptr && !offered(listing, copy->sha256)) {
    services.store.deactivate(engine.plugin_id, engine.package, "the index withdrew it");
    // `copy` points into the old state, so it must not be used after this assignment. Reading
    // again also picks up that copies tried out beside the withdrawn one are out of use.
    state = services.store.read(engine.plugin_id);
    copy = nullptr;
  }
  const Wanted wanted{.channel = engine.channel,
                      .floor = engine.floor,
                      .active = copy == nullptr ? std::nullopt : std::optional(copy->version),
                      .rejected = refused_versions(state, engine.package),
                      .now = now};
  const auto wheel = co_await services.pool.run(  // on the pool, since there may be many files
      [listing = std::move(listing), wanted] { return newest(listing, wanted); });
  if (wheel) {
    // The temporary lives until run() has finished, and what it refers to belongs to this
    // coroutine or its caller, which both wait for it.
    co_await Installation(services, engine, *wheel, revision).run(plugin_dir, now);
  }
}

}  // namespace

// Takes its arguments by value, so they live in the coroutine's frame across every wait.
// check_for_update() and Installation only hold references to them.
awaitable<void> update_engine(UpdateServices services, Engine engine, fs::path plugin_dir, Instant now) {
  try {
    co_await check_for_update(services, engine, plugin_dir, now);
  } catch (const IndexUnreachable& error) {
    LOG.debug("the index could not be asked about {}: {}", engine.package, error.what());
  } catch (const PackageNotListed& error) {
    LOG.warning("Engine {} of {} is not on the index: {}", engine.package, engine.plugin_id, error.what());
  } catch (const UnreadableState& error) {
    LOG.warning("Engines of {} are left as they are: {}", engine.plugin_id, error.what());
  } catch (const std::system_error& error) {
    // Also receives std::filesystem::filesystem_error, which the store throws when it can't write
    // a state.
    LOG.warning("Engine {} of {}: the check could not write to disk: {}", engine.package, engine.plugin_id,
                error.what());
  }
}

}  // namespace qv_core::engines
