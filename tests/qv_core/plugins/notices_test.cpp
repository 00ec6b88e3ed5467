#include "qv_core/plugins/notices.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

class LicenceNotices : public testing::Test {
 protected:
  fs::path add(const fs::path& folder, const std::string& metadata) const {
    return home.write(folder / "METADATA", metadata).parent_path();
  }

  /// Packs all that a folder holds into an archive, and returns its path.
  fs::path pack(const fs::path& folder, const fs::path& archive) const {
    std::vector<std::string> command = {PLAIN_PYTHON, "-m", "zipfile", "-c", home.write(archive, "")};
    for (const fs::directory_entry& entry : fs::directory_iterator(home.path() / folder)) {
      command.push_back(entry.path());
    }
    EXPECT_EQ(run_program(command).code, 0);
    return command[4];
  }

  /// Returns a line for each package.
  std::vector<std::string> notice_lines(const std::vector<fs::path>& overlays = {}) const {
    std::vector<std::string> lines;
    for (const Notice& notice : notices_for(home.path() / "libs", overlays)) {
      lines.push_back(fmt::format("{} {}: {}", notice.name, notice.version, notice.licence));
    }
    return lines;
  }

  const TemporaryFolder home;
};

TEST_F(LicenceNotices, DeclaredLicence) {
  const std::string sixty(60, 'x');
  const std::pair<std::string, std::string> cases[] = {
      {"License-Expression: MIT OR (GPL-2.0-only WITH a/b)\nLicense: BSD\n", "MIT OR (GPL-2.0-only WITH a/b)"},
      {"License-Expression:\nLICENSE: \t BSD \r\nClassifier: License :: Other\n", "BSD"},
      {"License: " + sixty, sixty},
      {"License: x" + sixty +
           "\nClassifier: Topic :: Any\nClassifier: License :: OSI Approved :: MIT License\n"
           "Classifier: License :: Other",
       "MIT License"},
      {"License: LICENSE:\nClassifier: License :: Other", "Other"},
      {"License: docs/LICENSE", ""},
      {"License: Permission is\n\thereby: granted\nClassifier: License :: Other", "Other"},
      {"Summary: none\n\nLicense: in the description", ""},
      {"no field\nLicense: MIT", ""},
      {"License: M\xffT", "M\ufffdT"},
      {"", ""},
  };
  for (const auto& [metadata, licence] : cases) {
    add("libs/one-1.0.dist-info", metadata);
    EXPECT_THAT(notice_lines(), ElementsAre("one 1.0: " + licence)) << metadata;
  }
}

TEST_F(LicenceNotices, FoldersAndArchives) {
  add("libs/beta-1.9.dist-info", "Name: Beta\nVersion: 1.9.0\n");
  add("libs/beta-1.10.dist-info", "Name:\n");
  home.write("libs/beta-1.9.dist-info/licenses/b/NOTICE", "\n notice\n");
  home.write("libs/beta-1.9.dist-info/licenses/a", "licence\xff\n");
  home.write("libs/beta-1.9.dist-info/licenses/aa", " \n");
  home.write("libs/beta-1.9.dist-info/LICENSE", "passed over");
  home.write("libs/Alpha-2-rc.dist-info/copying.txt", "copying");
  home.write("libs/Alpha-2-rc.dist-info/RECORD", "passed over");
  home.write("libs/gamma.dist-info/deeper/LICENSE", "passed over");
  home.write("libs/alpha/LICENSE", "passed over");

  const std::vector<Notice> expected = {{"Alpha", "2-rc", "", "copying"},
                                        {"beta", "1.10", "", ""},
                                        {"Beta", "1.9.0", "", "licence\ufffd\n\nnotice"},
                                        {"gamma", "", "", ""}};
  EXPECT_EQ(notices_for(home.path() / "libs", {}), expected);
  pack("libs", "packed/libs.zip");
  EXPECT_EQ(notices_for(home.path() / "packed", {}), expected);
  EXPECT_EQ(notices_for(home.path() / "missing", {}), std::vector<Notice>());
}

TEST_F(LicenceNotices, NewerPackageHidesShippedOne) {
  add("libs/An_Engine-1.dist-info", "Name: An_Engine");
  add("libs/other-1.dist-info", "");
  add("fresher/an.engine-2.dist-info", "Name: an.engine");
  add("fresher/zlib-2.dist-info", "");
  const fs::path newer = pack("fresher", "fresher.zip");
  EXPECT_THAT(notice_lines({newer}), ElementsAre("an.engine 2: ", "other 1: ", "zlib 2: "));

  LogCapture warnings;
  EXPECT_THAT(notice_lines({home.path() / "gone.zip"}), ElementsAre("An_Engine 1: ", "other 1: "));
  EXPECT_THAT(warnings.take(), HasSubstr("gone.zip"));
}

TEST_F(LicenceNotices, DamagedArchives) {
  add("libs/good-1.dist-info", "");
  add("packed/bad-1.dist-info", std::string(100, 'x'));
  const std::string whole = qv_sdk::read_file(pack("packed", "libs/bad.zip"));
  ASSERT_THAT(notice_lines(), ElementsAre("bad 1: ", "good 1: "));

  rusage before{};
  getrusage(RUSAGE_SELF, &before);
  LogCapture warnings;
  const auto is_left_out = [&](const std::string& damaged) {
    home.write("libs/bad.zip", damaged);
    const std::vector<std::string> lines = notice_lines();
    EXPECT_THAT(lines, testing::Contains("good 1: "));
    return lines.size() == 1 && !warnings.take().empty();
  };
  for (std::size_t size = 0; size < whole.size(); ++size) {
    EXPECT_TRUE(is_left_out(whole.substr(0, size))) << size;
  }
  for (std::size_t at = 0; at < whole.size(); ++at) {
    for (const char byte : {'\0', '\xff'}) {
      std::string damaged = whole;
      damaged[at] = byte;
      is_left_out(damaged);
    }
  }
  rusage after{};
  getrusage(RUSAGE_SELF, &after);
  EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000) << "kilobytes were taken for what an archive claims";
}

}  // namespace
}  // namespace qv_core::plugins
