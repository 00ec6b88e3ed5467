/*
 * Checks how `DiskSpace` grants and refuses space, without filling a real disk. Each test gives it
 * a query that reports made-up figures, mostly from a variable `left`, which the test lowers
 * itself to play the part of bytes being written. Pieces are reserved from the disk directly, and
 * whole files through a `Share`, which gives back what it holds when it goes out of scope. The
 * coroutines run on an event loop, whose thread pool is handed to `DiskSpace`.
 */
#include "qv_sdk/transfer/disk_space.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t PIECE = 64 << 10;
constexpr std::uintmax_t MEGABYTE = 1'000'000;

/// Takes pieces of a disk, while others take as much of it, until there is no space. Returns what is left then.
awaitable<std::uintmax_t> fill(loop::ThreadPool& pool, std::uintmax_t size, int& queries) {
  std::uintmax_t left = size;
  // The query holds `left` by reference, so it reports what is free at the moment of asking.
  DiskSpace disk("/folder", pool, [&](const fs::path&) {
    ++queries;
    return fs::space_info{.capacity = size, .free = left, .available = left};
  });
  try {
    // A round takes two pieces, so with less than that the unsigned `left` would wrap around.
    while (left >= 2 * PIECE) {
      co_await disk.reserve(PIECE);
      // Only one of the two pieces was reserved. `DiskSpace` can learn of the other only by asking
      // the disk again.
      left -= 2 * PIECE;
    }
  } catch (const fs::filesystem_error& full) {
    EXPECT_EQ(full.code(), std::errc::no_space_on_device);
    EXPECT_EQ(full.path1(), "/folder");
  }
  co_return left;
}

TEST(DiskSpace, StaysFreeWithFewQueries) {
  for (const std::uintmax_t megabytes : {0U, 10U, 30U, 100'000U}) {
    loop::EventLoop loop;
    int queries = 0;
    std::optional<std::uintmax_t> left;
    loop.run(loop::store_result(left, fill(loop.pool(), megabytes << 20, queries)));
    // With 10 MiB nothing may be taken at all, and with 30 at least 15 must remain. The next check
    // makes sure that it doesn't give up too early either.
    EXPECT_GE(*left, std::min<std::uintmax_t>(megabytes, 15) << 20) << megabytes;
    EXPECT_LE(*left, DiskSpace::KEPT_FREE) << megabytes;
    // The largest disk takes about 800'000 rounds of 128 KiB, so nearly all of them must do
    // without a query.
    EXPECT_LT(queries, 100) << megabytes;
  }
}

/// Returns what came of a request for space: "yes", the figures if the file doesn't fit, or "full" if none would.
template <class T>
awaitable<std::string> answer_to(awaitable<T> request) {
  try {
    // The result of a void request can't stand in a condition, so the two kinds need separate
    // branches.
    if constexpr (std::is_void_v<T>) {
      co_await std::move(request);
      co_return "yes";
    } else {
      co_return co_await std::move(request) ? "yes" : "it has filled the disk";
    }
  } catch (const TooLarge& refusal) {
    co_return text::repr(refusal.params());
  } catch (const fs::filesystem_error&) {
    co_return "full";
  }
}

awaitable<void> reserve_for_several(loop::ThreadPool& pool) {
  std::uintmax_t left = DiskSpace::KEPT_FREE + 100 * MEGABYTE;
  DiskSpace disk("/folder", pool,
                 [&](const fs::path&) { return fs::space_info{.capacity = 1, .free = left, .available = left}; });
  DiskSpace::Share film(disk);
  {
    DiskSpace::Share large(disk);
    EXPECT_EQ(co_await answer_to(large.reserve(200 * MEGABYTE, 0)), "{'needed': 200, 'free': 100}");
    EXPECT_EQ(co_await answer_to(large.reserve(70 * MEGABYTE, 0)), "yes");
    // `large` holds 70 of the 100 MB, which leaves 30. Its share ends with this block, so `film`
    // can have them afterwards.
    EXPECT_EQ(co_await answer_to(film.reserve(60 * MEGABYTE, 0)), "{'needed': 60, 'free': 30}");
  }
  // 100 MB are free and 20 more will be once the old file is gone, so 110 fit. The next line then
  // removes that file.
  EXPECT_EQ(co_await answer_to(film.reserve(110 * MEGABYTE, 20 * MEGABYTE)), "yes") << "20 of it are replaced";
  left += 20 * MEGABYTE;
  for (int written = 0; written < 60; ++written) {
    left -= MEGABYTE;
    EXPECT_EQ(co_await answer_to(film.use(MEGABYTE)), "yes");
  }
  DiskSpace::Share small(disk);
  EXPECT_EQ(co_await answer_to(small.reserve(PIECE, 0)), "yes");
  // Until now 60 MB were left above what is kept free, and `film` still needed 50 of them. Now
  // there are just those 50, so `small` gets nothing, and even its 64 KiB are reported as 1 MB.
  left -= 10 * MEGABYTE;  // for somebody else's files
  EXPECT_EQ(co_await answer_to(small.reserve(20 * MEGABYTE, 0)), "{'needed': 20, 'free': 0}");
  EXPECT_EQ(co_await answer_to(small.reserve(PIECE, 0)), "{'needed': 1, 'free': 0}");
  EXPECT_EQ(co_await answer_to(film.use(MEGABYTE)), "yes") << "it may use some of what is kept free";
  left -= 10 * MEGABYTE;
  std::string end = "yes";
  // `film` has used 61 of its 110 MB and needs 49 more, but only 40 are left above what is kept
  // free. It must be stopped within 20 MB, with figures in the refusal.
  for (int written = 0; written < 20 && end == "yes"; ++written) {
    left -= MEGABYTE;
    end = co_await answer_to(film.use(MEGABYTE));
  }
  EXPECT_THAT(end, testing::HasSubstr("needed"));
}

TEST(DiskSpace, ReserveForActiveFiles) {
  loop::EventLoop loop;
  loop.run(reserve_for_several(loop.pool()));
}

/// It must give that back, and no other file is refused meanwhile.
awaitable<void> fill_with_unknown_size(loop::ThreadPool& pool) {
  std::uintmax_t left = DiskSpace::KEPT_FREE + 10 * MEGABYTE;
  DiskSpace disk("/folder", pool,
                 [&](const fs::path&) { return fs::space_info{.capacity = 1, .free = left, .available = left}; });
  {
    DiskSpace::Share film(disk);
    std::string end = "yes";
    while (end == "yes") {
      // Others must still get their pieces in every round, while the file of unknown size uses up
      // the space.
      EXPECT_EQ(co_await answer_to(disk.reserve(PIECE)), "yes");
      left -= MEGABYTE / 2;
      end = co_await answer_to(film.use(MEGABYTE / 2));
    }
    EXPECT_EQ(end, "it has filled the disk");
  }
  // `left` hasn't risen, as no file is removed here, so now even a small piece is refused.
  EXPECT_EQ(co_await answer_to(disk.reserve(PIECE)), "full");
}

TEST(DiskSpace, ReleaseWhenFileOfUnknownSizeFillsDisk) {
  loop::EventLoop loop;
  loop.run(fill_with_unknown_size(loop.pool()));
}

/// One that leaves less than a megabyte would have thousands of others refused one by one.
TEST(DiskSpace, FailWhenHardlyAnyFileFits) {
  loop::EventLoop loop;
  DiskSpace disk("/folder", loop.pool(), [](const fs::path&) {
    // `free` is 0 but `available` isn't, so the test also shows which of the two counts.
    return fs::space_info{.capacity = 1, .free = 0, .available = DiskSpace::KEPT_FREE + MEGABYTE};
  });
  DiskSpace::Share share(disk);
  EXPECT_THROW(loop.run(share.reserve(2 * MEGABYTE, 0)), fs::filesystem_error);
}

awaitable<void> fetch_many(loop::ThreadPool& pool) {
  int queries = 0;
  DiskSpace disk("/folder", pool, [&](const fs::path&) {
    ++queries;
    return fs::space_info{.capacity = 1, .free = 0, .available = 100'000 * MEGABYTE};
  });
  for (int file = 0; file < 1000; ++file) {
    // Each file reserves 2 MB and uses one. All of them together reserve 2 GB of 100, so the first
    // answers of the disk should last for nearly all files.
    DiskSpace::Share share(disk);
    co_await share.reserve(2 * MEGABYTE, 0);
    co_await share.use(MEGABYTE);
  }
  EXPECT_LT(queries, 5);
}

TEST(DiskSpace, SkipQueriesWhileMuchIsFree) {
  loop::EventLoop loop;
  loop.run(fetch_many(loop.pool()));
}

/// Some network shares don't tell.
TEST(DiskSpace, UnlimitedWhenDiskReportsNone) {
  loop::EventLoop loop;
  // All three figures are zero here, and that mustn't be taken for a full disk.
  DiskSpace disk("/folder", loop.pool(), [](const fs::path&) { return fs::space_info(); });
  EXPECT_NO_THROW(loop.run(disk.reserve(PIECE)));
}

}  // namespace
}  // namespace qv_sdk::transfer
