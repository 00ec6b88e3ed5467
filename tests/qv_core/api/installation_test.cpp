#include "qv_core/api/installation.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include "qv_core/platform/process_lock.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::api;
using qv_sdk::RealSeconds;

TEST(Installation, LockTimeoutNamesProcess) {
  const TemporaryFolder folder;
  qv_core::platform::ProcessLock former(folder.path() / LOCK_FILE);
  ASSERT_TRUE(former.try_lock());
  try {
    claim_installation(folder.path(), {.for_ending_core = RealSeconds(0.1)});
    FAIL() << "two cores have one installation";
  } catch (const InstallationInUse& refusal) {
    EXPECT_EQ(refusal.what(),
              fmt::format("the last core of {} has not ended yet: it is process {}", folder.path().string(), getpid()));
  }
}

}  // namespace
