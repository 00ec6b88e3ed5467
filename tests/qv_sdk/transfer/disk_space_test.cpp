#include "qv_sdk/transfer/disk_space.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t PIECE = 64 << 10;
constexpr std::uintmax_t MEGABYTE = 1'000'000;

/// Takes pieces of a disk, while others take as much of it, until there is no room. Returns what is left then.
awaitable<std::uintmax_t> fill(loop::ThreadPool& pool, std::uintmax_t size, int& looks) {
  std::uintmax_t left = size;
  DiskSpace room("/folder", pool, [&](const fs::path&) {
    ++looks;
    return fs::space_info{.capacity = size, .free = left, .available = left};
  });
  try {
    while (left >= 2 * PIECE) {
      co_await room.reserve(PIECE);
      left -= 2 * PIECE;
    }
  } catch (const fs::filesystem_error& full) {
    EXPECT_EQ(full.code(), std::errc::no_space_on_device);
    EXPECT_EQ(full.path1(), "/folder");
  }
  co_return left;
}

TEST(Room, IsLeftOnAnyDiskForAFewLooksAtIt) {
  for (const std::uintmax_t megabytes : {0U, 10U, 30U, 100'000U}) {
    loop::EventLoop loop;
    int looks = 0;
    std::optional<std::uintmax_t> left;
    loop.run(loop::store_result(left, fill(loop.pool(), megabytes << 20, looks)));
    EXPECT_GE(*left, std::min<std::uintmax_t>(megabytes, 15) << 20) << megabytes;
    EXPECT_LE(*left, DiskSpace::KEPT_FREE) << megabytes;
    EXPECT_LT(looks, 100) << megabytes;
  }
}

/// Returns what came of a request for room: "yes", the figures if the file doesn't fit, or "full" if none would.
template <class T>
awaitable<std::string> answer_to(awaitable<T> request) {
  try {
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

awaitable<void> share_out(loop::ThreadPool& pool) {
  std::uintmax_t left = DiskSpace::KEPT_FREE + 100 * MEGABYTE;
  DiskSpace room("/folder", pool,
                 [&](const fs::path&) { return fs::space_info{.capacity = 1, .free = left, .available = left}; });
  DiskSpace::Reservation film(room);
  {
    DiskSpace::Reservation large(room);
    EXPECT_EQ(co_await answer_to(large.reserve(200 * MEGABYTE, 0)), "{'needed': 200, 'free': 100}");
    EXPECT_EQ(co_await answer_to(large.reserve(70 * MEGABYTE, 0)), "yes");
    EXPECT_EQ(co_await answer_to(film.reserve(60 * MEGABYTE, 0)), "{'needed': 60, 'free': 30}");
  }
  EXPECT_EQ(co_await answer_to(film.reserve(110 * MEGABYTE, 20 * MEGABYTE)), "yes") << "20 of it are replaced";
  left += 20 * MEGABYTE;
  for (int written = 0; written < 60; ++written) {
    left -= MEGABYTE;
    EXPECT_EQ(co_await answer_to(film.use(MEGABYTE)), "yes");
  }
  DiskSpace::Reservation small(room);
  EXPECT_EQ(co_await answer_to(small.reserve(PIECE, 0)), "yes");
  left -= 10 * MEGABYTE;  // for somebody else's files
  EXPECT_EQ(co_await answer_to(small.reserve(20 * MEGABYTE, 0)), "{'needed': 20, 'free': 0}");
  EXPECT_EQ(co_await answer_to(small.reserve(PIECE, 0)), "{'needed': 1, 'free': 0}");
  EXPECT_EQ(co_await answer_to(film.use(MEGABYTE)), "yes") << "it may use some of what is kept free";
  left -= 10 * MEGABYTE;
  std::string end = "yes";
  for (int written = 0; written < 20 && end == "yes"; ++written) {
    left -= MEGABYTE;
    end = co_await answer_to(film.use(MEGABYTE));
  }
  EXPECT_THAT(end, testing::HasSubstr("needed"));
}

TEST(Room, IsPromisedToTheFilesUnderWay) {
  loop::EventLoop loop;
  loop.run(share_out(loop.pool()));
}

/// It must give that back, and no other file is refused meanwhile.
awaitable<void> fill_unknowingly(loop::ThreadPool& pool) {
  std::uintmax_t left = DiskSpace::KEPT_FREE + 10 * MEGABYTE;
  DiskSpace room("/folder", pool,
                 [&](const fs::path&) { return fs::space_info{.capacity = 1, .free = left, .available = left}; });
  {
    DiskSpace::Reservation film(room);
    std::string end = "yes";
    while (end == "yes") {
      EXPECT_EQ(co_await answer_to(room.reserve(PIECE)), "yes");
      left -= MEGABYTE / 2;
      end = co_await answer_to(film.use(MEGABYTE / 2));
    }
    EXPECT_EQ(end, "it has filled the disk");
  }
  EXPECT_EQ(co_await answer_to(room.reserve(PIECE)), "full");
}

TEST(Room, IsGivenBackByAFileOfUnknownSizeThatHasFilledTheDisk) {
  loop::EventLoop loop;
  loop.run(fill_unknowingly(loop.pool()));
}

/// One that leaves less than a megabyte would have thousands of others refused one by one.
TEST(Room, IsOverWhenHardlyAnyFileFits) {
  loop::EventLoop loop;
  DiskSpace room("/folder", loop.pool(), [](const fs::path&) {
    return fs::space_info{.capacity = 1, .free = 0, .available = DiskSpace::KEPT_FREE + MEGABYTE};
  });
  DiskSpace::Reservation share(room);
  EXPECT_THROW(loop.run(share.reserve(2 * MEGABYTE, 0)), fs::filesystem_error);
}

awaitable<void> fetch_many(loop::ThreadPool& pool) {
  int looks = 0;
  DiskSpace room("/folder", pool, [&](const fs::path&) {
    ++looks;
    return fs::space_info{.capacity = 1, .free = 0, .available = 100'000 * MEGABYTE};
  });
  for (int file = 0; file < 1000; ++file) {
    DiskSpace::Reservation share(room);
    co_await share.reserve(2 * MEGABYTE, 0);
    co_await share.use(MEGABYTE);
  }
  EXPECT_LT(looks, 5);
}

TEST(Room, IsNotLookedForWhileThereIsMuch) {
  loop::EventLoop loop;
  loop.run(fetch_many(loop.pool()));
}

/// Some network shares don't tell.
TEST(Room, IsThereWhenTheDiskDoesNotTell) {
  loop::EventLoop loop;
  DiskSpace room("/folder", loop.pool(), [](const fs::path&) { return fs::space_info(); });
  EXPECT_NO_THROW(loop.run(room.reserve(PIECE)));
}

}  // namespace
}  // namespace qv_sdk::transfer
