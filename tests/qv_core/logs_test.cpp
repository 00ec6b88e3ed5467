/*
 * Checks the log file that configure() sets up, by logging into a temporary folder and reading the
 * file back: its format, rotation, removal and write errors.
 */
#include "qv_core/logs.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/support/files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::logs {
namespace {

namespace fs = std::filesystem;
using testing::EndsWith;

constexpr qv_sdk::Logger LOG("qv_core.test");

class Logs : public testing::Test {
 protected:
  const LogCapture puts_the_usual_sink_back;
  const TemporaryFolder folder;
  const fs::path file = log_path(folder.path());
};

TEST_F(Logs, LevelsAndEscapedCharacters) {
  configure(folder.path(), "warn", false);
  LOG.info("below the level");
  LOG.of_run("abc").warning("é {}", "\xff and \xed\xa0\x80");
  LOG.warning("{}", "\x1b[2J \u009b8m \r\t\x7f\xc2");
  LOG.because(std::make_exception_ptr(std::runtime_error("why"))).error("what");
  EXPECT_THAT(qv_sdk::read_file(file),
              testing::MatchesRegex(R"([-0-9 :,]{23} WARNING qv_core.test \[abc\] é \\udcff and \\ud800
[-0-9 :,]{23} WARNING qv_core.test \[-\] \\x1b\[2J \\x9b8m \\r	\\x7f\\udcc2
[-0-9 :,]{23} ERROR qv_core.test \[-\] what
std::runtime_error: why
)"));
}

TEST_F(Logs, Rotation) {
  configure(folder.path(), "INFO", false);
  LOG.info("0");
  const std::uintmax_t line = fs::file_size(file);
  // The next line ends one byte short of MAX_BYTES, which is still allowed. In the loop below it
  // would reach MAX_BYTES exactly, so the file is rotated first and holds just the new line.
  fs::resize_file(file, MAX_BYTES - line - 1);
  LOG.info("0");
  EXPECT_EQ(fs::file_size(file), MAX_BYTES - 1);

  for (int number = 1; number <= 7; ++number) {
    fs::resize_file(file, MAX_BYTES - line);
    LOG.info("{}", number);
    EXPECT_EQ(fs::file_size(file), line);
  }
  // The current file and five older ones remain. Round 7 moved the file that begins with 6 to
  // ".1", and the one with 2 has reached ".5".
  EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 6);
  EXPECT_THAT(qv_sdk::read_file(file.string() + ".1").substr(0, line), EndsWith("6\n"));
  EXPECT_THAT(qv_sdk::read_file(file.string() + ".5").substr(0, line), EndsWith("2\n"));
}

/// People clear the log between two tries of a plug-in.
TEST_F(Logs, BeginAnewAfterRemoval) {
  configure(folder.path(), "INFO", false);
  LOG.info("old");
  // On POSIX systems an open file outlives its name, so a logger that kept writing to it would
  // lose the new line.
  fs::remove(file);
  LOG.info("new");
  EXPECT_THAT(qv_sdk::read_file(file), testing::MatchesRegex("[^\n]+new\n"));
}

TEST_F(Logs, WriteErrorGoesToConsole) {
  fs::create_directory(file.parent_path());
  // Writes to /dev/full fail as if the disk were full.
  fs::create_symlink("/dev/full", file);
  configure(folder.path(), "INFO", false);
  testing::internal::CaptureStderr();
  LOG.info("lost");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::MatchesRegex("--- Logging error ---\n.*lost\n"));
}

}  // namespace
}  // namespace qv_core::logs
