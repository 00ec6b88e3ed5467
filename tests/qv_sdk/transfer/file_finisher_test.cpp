// Files that are finished on a disk that fails. Its calls are replaced for the whole test program, and go through to
// the system unless a test has something else in mind.

#include "qv_sdk/transfer/file_finisher.hpp"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "tests/temporary_folder.hpp"

namespace {

namespace fs = std::filesystem;

fs::path broken;  ///< no flush of this succeeds, nor one of its whole disk
int error_of_broken = 0;

std::mutex noting;
std::map<fs::path, std::uintmax_t> flushed;  ///< what a power cut leaves of each file, by the name that it had then

fs::path path_of(int number) { return fs::read_symlink("/proc/self/fd/" + std::to_string(number)); }

void note_flush_of(const fs::path& file) {
  std::error_code gone;
  const std::uintmax_t size = fs::file_size(file, gone);
  const std::scoped_lock lock(noting);
  flushed[file] = size;
}

/// Whether the flush of what has this number may go through.
bool is_whole(int number) {
  const fs::path file = path_of(number);
  if (file != broken) {
    note_flush_of(file);
  }
  errno = error_of_broken;
  return file != broken;
}

}  // namespace

extern "C" {
int fdatasync(int file) { return is_whole(file) ? static_cast<int>(syscall(SYS_fdatasync, file)) : -1; }
int fsync(int file) { return is_whole(file) ? static_cast<int>(syscall(SYS_fsync, file)) : -1; }
int syncfs(int file) noexcept {
  if (!broken.empty()) {
    errno = error_of_broken;
    return -1;
  }
  std::ranges::for_each(fs::directory_iterator(path_of(file).parent_path()), note_flush_of);
  return static_cast<int>(syscall(SYS_syncfs, file));
}
}

namespace qv_sdk::transfer {
namespace {

constexpr const char* LARGE = "large";  ///< begins to be written before all of it is here

class FileFinisherOnDisk : public testing::Test {
 protected:
  void TearDown() override { broken.clear(); }

  awaitable<void> finish(std::string name) {
    const Place place{.trace = {.planned = name, .part = name + ".part", .name = name},
                      .part = folder.path() / (name + ".part"),
                      .target = (folder.path() / name).lexically_normal()};
    const auto file = std::make_shared<PartFile>(ledger, name, DestinationRoot{folder.path()}, place, 0);
    const std::string bytes = "bytes of " + name;
    const std::size_t begun = name == LARGE ? 5 : 0;
    if (begun > 0) {
      file->write(bytes.substr(0, begun));
    }
    try {
      EXPECT_TRUE(co_await finisher.finish(file, bytes.substr(begun), place));
      EXPECT_EQ(platform::read_file(place.target), bytes);
      const std::scoped_lock lock(noting);
      EXPECT_EQ(flushed[fs::path(place.part).lexically_normal()], bytes.size()) << name;
    } catch (const fs::filesystem_error&) {
      failed.push_back(name);
    }
  }

  /// Returns the names of those that failed.
  std::vector<std::string> finish_at_once(const std::vector<std::string>& names) {
    loop.run([](auto& self, auto& all) -> awaitable<void> {
      loop::TaskGroup files(self.loop.executor(), "files");
      for (const std::string& name : all) {
        files.start(self.finish(name));
      }
      co_await files.wait();
    }(*this, names));
    return failed;
  }

  const TemporaryFolder folder;
  const std::shared_ptr<Ledger> ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  loop::EventLoop loop;
  FileFinisher finisher{loop.pool()};
  std::vector<std::string> failed;
};

// `finish` checks that all of a file was flushed before it got its name. Otherwise a power cut could leave one that
// looks whole and has holes.

TEST_F(FileFinisherOnDisk, FlushSmallFilesBeforeNaming) {
  EXPECT_THAT(finish_at_once({"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"}), testing::IsEmpty());
}

TEST_F(FileFinisherOnDisk, FlushLargeFileBeforeNaming) { EXPECT_THAT(finish_at_once({LARGE}), testing::IsEmpty()); }

TEST_F(FileFinisherOnDisk, FailOnlyFileWithLostBytes) {
  broken = folder.path() / "5.part";
  error_of_broken = EIO;
  EXPECT_THAT(finish_at_once({"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"}), testing::ElementsAre("5"));
  EXPECT_FALSE(fs::exists(folder.path() / "5"));
  EXPECT_FALSE(fs::exists(broken));
}

/// As it is once the disk's journal has failed. A power cut would then take the album's folder back.
TEST_F(FileFinisherOnDisk, FailWhenNewFolderIsNotKept) {
  broken = folder.path() / "new";
  error_of_broken = EROFS;
  EXPECT_THAT(finish_at_once({"1", "new/album/./2"}), testing::ElementsAre("new/album/./2"));
}

}  // namespace
}  // namespace qv_sdk::transfer
