// Landings on a disk that fails. Its calls are replaced for the whole test program, and go through to the system unless
// a test has something else in mind.

#include "qv_sdk/transfer/landings.hpp"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "tests/end_to_end/program.hpp"

namespace {

std::filesystem::path broken;  ///< no flush of this succeeds, nor one of its whole disk
int error_of_broken = 0;

/// Whether the flush of what has this number may go through.
bool is_whole(int number) {
  errno = error_of_broken;
  return broken.empty() || std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(number)) != broken;
}

}  // namespace

extern "C" {
int fdatasync(int file) { return is_whole(file) ? static_cast<int>(syscall(SYS_fdatasync, file)) : -1; }
int fsync(int file) { return is_whole(file) ? static_cast<int>(syscall(SYS_fsync, file)) : -1; }
int syncfs(int file) noexcept {
  errno = error_of_broken;
  return broken.empty() ? static_cast<int>(syscall(SYS_syncfs, file)) : -1;
}
}

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;

class LandingsOnADisk : public testing::Test {
 protected:
  void TearDown() override { broken.clear(); }

  awaitable<void> land(std::string name) {
    const Place place{.trace = {.planned = name, .part = name + ".part", .name = name},
                      .part = folder.path() / (name + ".part"),
                      .target = (folder.path() / name).lexically_normal()};
    const auto file = std::make_shared<PartFile>(ledger, name, folder.path(), place, 0);
    try {
      EXPECT_TRUE(co_await landings.land(file, "bytes of " + name, name, place.target));
      EXPECT_EQ(platform::read_file(place.target), "bytes of " + name);
    } catch (const fs::filesystem_error&) {
      failed.push_back(name);
    }
  }

  /// Returns the names of those that failed.
  std::vector<std::string> land_at_once(const std::vector<std::string>& names) {
    loop.run([](auto& self, auto& all) -> awaitable<void> {
      loop::TaskGroup files(self.loop.executor(), "landings");
      for (const std::string& name : all) {
        files.start(self.land(name));
      }
      co_await files.wait();
    }(*this, names));
    return failed;
  }

  const TemporaryFolder folder;
  const std::shared_ptr<Ledger> ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  loop::EventLoop loop;
  Landings landings{loop.pool()};
  std::vector<std::string> failed;
};

TEST_F(LandingsOnADisk, FailForTheFileAloneWhoseBytesItLost) {
  broken = folder.path() / "5.part";
  error_of_broken = EIO;
  EXPECT_THAT(land_at_once({"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"}), testing::ElementsAre("5"));
  EXPECT_FALSE(fs::exists(folder.path() / "5"));
  EXPECT_FALSE(fs::exists(broken));
}

/// As it is once the disk's journal has failed. A power cut would then take the album's folder back.
TEST_F(LandingsOnADisk, FailWithANewFolderThatItWillNotKeep) {
  broken = folder.path() / "new";
  error_of_broken = EROFS;
  EXPECT_THAT(land_at_once({"1", "new/album/./2"}), testing::ElementsAre("new/album/./2"));
}

}  // namespace
}  // namespace qv_sdk::transfer
