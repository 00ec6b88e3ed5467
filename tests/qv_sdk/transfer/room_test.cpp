#include "qv_sdk/transfer/room.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/loop/event_loop.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t PIECE = 64 << 10;

/// Takes pieces of a disk, while others take as much of it, until there is no room. Returns what is left then.
awaitable<std::uintmax_t> fill(loop::Pool& pool, std::uintmax_t size, int& looks) {
  std::uintmax_t left = size;
  Room room("/folder", pool, [&](const fs::path&) {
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
    loop.run(loop::keep_in(left, fill(loop.pool(), megabytes << 20, looks)));
    EXPECT_GE(*left, std::min<std::uintmax_t>(megabytes, 15) << 20) << megabytes;
    EXPECT_LE(*left, Room::KEPT_FREE) << megabytes;
    EXPECT_LT(looks, 100) << megabytes;
  }
}

/// Some network shares don't tell.
TEST(Room, IsThereWhenTheDiskDoesNotTell) {
  loop::EventLoop loop;
  Room room("/folder", loop.pool(), [](const fs::path&) { return fs::space_info(); });
  EXPECT_NO_THROW(loop.run(room.reserve(PIECE)));
}

}  // namespace
}  // namespace qv_sdk::transfer
