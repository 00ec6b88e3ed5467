/*
 * Checks that waiting for a folder ends with a timeout when the disk of a project inside it hangs,
 * and that it succeeds once that project's lock is gone. The neighbour's lock is held and the
 * threads of its disk are blocked by a latch, while the enclosing project asks for its own folder
 * on the same event loop. The latch is released last, so both answers are given while the disk
 * still hangs.
 */
#include "qv_core/run/owners.hpp"

#include <gtest/gtest.h>

#include <latch>

#include "qv_core/disk_threads.hpp"
#include "qv_core/remembered.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core;

/// The neighbour is being deleted, which takes a while. Then its disk falls asleep.
TEST(Owners, LockFolderTimeoutIfDiskOfLockedProjectHangs) {
  const TemporaryFolder home;
  const CorePaths paths = CorePaths::resolve(home.path());
  loop::EventLoop loop;
  // Real time, as the threads are truly blocked: half a second keeps the test short.
  DiskThreads disks(loop.executor(), RealSeconds(0.5));
  storage::Database core_db = storage::open_core_db(home.path());
  qv_sdk::Sealer sealer{home.path() / "secrets.key"};
  RememberedAnswers remembered{core_db, sealer, [](auto /*plugin_id*/) { return false; }};
  ProjectRepository projects{core_db,
                             ProjectSettings(core_db, sealer, remembered, [](auto) { return std::nullopt; }),
                             paths,
                             loop.pool(),
                             disks,
                             {.downloads = [] { return ""; },
                              .subfolders = [] { return true; },
                              .on_changed = [](auto, auto) {},
                              .until_durable = {}}};
  const auto create = [&](const std::string& folder) {
    return projects.create_again({.name = "P", .sources = {"site.example"}}, (home.path() / folder).string(), {});
  };
  run::FileReservations reservations;
  // Lies within "all", so whoever locks "all" has to reckon with this project.
  const Project neighbour = create("all/share");
  run::Owners owners({paths, loop.pool(), disks, projects, reservations}, create("all"), Disk(), loop.pool());

  std::latch is_back(1);
  loop.run([&]() -> awaitable<void> {
    const auto none = []() -> const std::vector<Neighbour>& {
      static const std::vector<Neighbour> nobody;
      return nobody;
    };
    auto lock = co_await reservations.lock_folder(neighbour.id, none, loop::NEVER);
    loop::ThreadPool* const threads = co_await disks.threads_for(neighbour.destination);
    std::vector<awaitable<void>> works;
    works.reserve(DiskThreads::MAX_THREADS + 1);
    // Fills the threads of the neighbour's disk, so that nothing more can run there until the
    // latch opens.
    for (std::size_t i = 0; i < DiskThreads::MAX_THREADS; ++i) {
      works.push_back(threads->run([&] { is_back.wait(); }));
    }
    // Takes references as parameters instead of capturing them: this closure is gone after
    // push_back, before the coroutine has run, and captures would go with it.
    works.push_back([](auto& waiting, auto& disk_is_back, auto& neighbour_lock) -> awaitable<void> {
      EXPECT_THROW(co_await waiting.lock_folder(), DiskTimeout);
      neighbour_lock.reset();
      EXPECT_TRUE(co_await waiting.lock_folder());
      // Without this the blocked threads would never return, and when_all would not end.
      disk_is_back.count_down();
    }(owners, is_back, lock));
    co_await loop::when_all(std::move(works));
    co_await disks.close();
  }());
}

}  // namespace
