/*
 * Installs one entry: collects its files in a staging folder, has the plug-in read the recipe
 * there, and hands the folder to LocalCatalog. Each file comes from the catalogue shipped with the
 * program if that has a good copy, and otherwise from the service; either way its hash must match
 * the index before it is written. Work on the disk and hashing run on the pool, while requests and
 * the call to the plug-in are awaited outside it. The staging folder is removed whether the
 * installation succeeds or fails.
 */
#include "qv_core/catalog/install.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/support/folders.hpp"
#include "qv_core/support/sha256.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;

using qv_sdk::platform::File;

constexpr qv_sdk::Logger LOG("qv_core.catalog.updater");

void write(const fs::path& file, std::string_view bytes) {
  File output(file, File::Use::CREATE);
  output.write(bytes);
  output.flush();
}

// Compares the hash while the bytes are still in memory, so a damaged download is not written at
// all.
void write_checked(const fs::path& file, std::string_view bytes, std::string_view sha256) {
  if (const std::string actual = sha256_of(bytes); actual != sha256) {
    throw DamagedDownload(
        fmt::format("{}: sha256 {} is not the {} the index gave", file.filename().string(), actual, sha256));
  }
  write(file, bytes);
}

/// Writes the file from the catalogue that ships with the program. Returns false if that lacks it, or has a damaged
/// copy.
bool write_shipped(const fs::path& file, const fs::path& shipped, std::string_view sha256, std::string_view entry) {
  // A copy that can't be read is passed over silently, a damaged one with a warning; both make
  // fetch turn to the service. The write is outside the try, so a failure to write isn't mistaken
  // for an absent copy.
  std::string bytes;
  try {
    bytes = qv_sdk::platform::read_file(shipped);
  } catch (const fs::filesystem_error&) {
    return false;
  }
  if (sha256_of(bytes) != sha256) {
    LOG.warning("Catalogue: the build's copy of {} in entry {} is damaged", file.filename().string(), entry);
    return false;
  }
  write(file, bytes);
  return true;
}

awaitable<void> fetch(const InstallServices& services, const std::string& entry, const std::string& name,
                      const std::string& sha256, const fs::path& file) {
  // The snapshot has the same layout as the service, so file_path serves both: entry "17" is
  // looked up as files/17/<sha256>. The capture by value gives the job on the pool its own strings
  // and paths.
  const auto write_from_snapshot = [=, shipped = services.snapshot / file_path(entry, sha256)] {
    return write_shipped(file, shipped, sha256, entry);
  };
  if (!co_await services.pool.run(write_from_snapshot)) {
    std::string bytes = co_await services.client.file(entry, sha256, name);
    co_await services.pool.run([=, bytes = std::move(bytes)] { write_checked(file, bytes, sha256); });
  }
}

/// Returns whether the folder holds the signed files of the entry and nothing else.
bool is_intact(const fs::path& folder, const Entry& entry) {
  // symlink_status doesn't follow links, so a link to a file with the right content fails too.
  const auto has_signed_hash = [&](const auto& file) {
    const fs::path path = folder / file.first;
    return fs::is_regular_file(fs::symlink_status(path)) && sha256_of(qv_sdk::platform::read_file(path)) == file.second;
  };
  // Equal counts together with a match for every signed name leave no room for extras: with two
  // signed files, a third item in the folder makes the sizes differ.
  return !fs::is_symlink(folder) && entries_of(folder).size() == entry.files.size() &&
         std::ranges::all_of(entry.files, has_signed_hash);
}

/// Has the entry's plug-in read the recipe, and throws if it can't. Only the plug-in knows what a recipe is, and one
/// that it can't read would be of no use.
awaitable<void> check(const InstallServices& services, const Entry& entry, const fs::path& folder) {
  const mcp::CallOutcome outcome =
      co_await services.ask(entry.plugin, "catalog_check", {{"folder", folder.string()}, {"id", entry.id}});
  if (outcome.is_error) {
    throw std::runtime_error(outcome.text);
  }
  // The plug-in was given the path of the folder and could have written there, so the hashes from
  // before the call no longer prove anything.
  if (!co_await services.pool.run([=] { return is_intact(folder, entry); })) {
    throw DamagedDownload("its plug-in has changed the files that it was to check");
  }
}

awaitable<void> install_from(const InstallServices& services, const std::shared_ptr<LocalCatalog>& local,
                             const Entry& entry, const fs::path& folder) {
  // The files are fetched one after another, and the first failure ends the installation. put must
  // come last, since it installs what check has approved.
  for (const auto& [name, sha256] : entry.files) {
    co_await fetch(services, entry.entry, name, sha256, folder / name);
  }
  co_await check(services, entry, folder);
  co_await services.pool.run([=] { local->put(entry, folder); });
}

}  // namespace

awaitable<void> install(const InstallServices& services, std::shared_ptr<LocalCatalog> local, Entry entry) {
  const std::string name = fmt::format("entry {} of {} ({}) v{}", entry.entry, entry.plugin, entry.id, entry.version);
  try {
    const fs::path folder = co_await services.pool.run([=] { return local->staging(entry.entry); });
    // Cleaning up starts only after staging has returned a folder; if that call throws, there is
    // no path to remove.
    co_await loop::finally(install_from(services, local, entry, folder),
                           [&] { return services.pool.run([=] { local->remove_staging(folder); }); });
  } catch (const std::runtime_error& error) {
    // Has to come before the log and the new exception, so that a cancelled installation isn't
    // reported as a refused one.
    loop::rethrow_cancellation();
    LOG.warning("Catalogue: {} not installed: {}", name, error.what());
    // Damaged files, disk errors and the plug-in's own complaint all leave as InstallRefused, with
    // the default kind FAILED.
    throw InstallRefused(error.what());
  }
  LOG.info("Catalogue: {} installed", name);
}

}  // namespace qv_core::catalog
