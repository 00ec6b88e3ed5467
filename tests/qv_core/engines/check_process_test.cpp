#include "qv_core/engines/check_process.hpp"

#include <gtest/gtest.h>
#include <sys/prctl.h>

#include "tests/end_to_end/worker_fixture.hpp"

namespace qv_core::engines {
namespace {

using CheckProcess = WorkerFixture;

awaitable<FinishedCheck> shell(std::string script, RealSeconds timeout = TEST_TIMEOUT) {
  return run_check({"/bin/sh", "-c", std::move(script)}, {{"NAME", "value"}}, timeout);
}

TEST_F(CheckProcess, OutputAndExitCode) {
  run([&]() -> awaitable<void> {
    const FinishedCheck finished = co_await shell(R"(
head -c 3000000 /dev/zero >&2; printf 'last\377' >&2
echo $NAME; exit 3)");
    EXPECT_EQ(finished.code, 3);
    EXPECT_EQ(finished.output, "value\n");
    EXPECT_TRUE(finished.errors.ends_with("last\uFFFD"));
    EXPECT_LT(finished.errors.size(), 3'000'000);
  });
}

TEST_F(CheckProcess, ChildProcessesKilled) {
  ASSERT_EQ(prctl(PR_SET_CHILD_SUBREAPER, 1), 0);  // so that an orphan is this test's child
  run([&]() -> awaitable<void> {
    EXPECT_EQ((co_await shell("sleep 600 & exit 0")).code, 0);
    EXPECT_EQ(co_await failure_of<CheckTimedOut>(shell("sleep 600 & sleep 600", RealSeconds(0.1))),
              "no end within 0.1 s");
    co_await until([] {
      while (waitpid(WAIT_ANY, nullptr, WNOHANG) > 0) {
      }
      return !has_children();
    });
  });
  prctl(PR_SET_CHILD_SUBREAPER, 0);
}

TEST(EngineRefusal, ReadFromLastLine) {
  const std::string other(2000, 'x');
  const std::pair<std::string, Refusal> cases[] = {
      {"said before\n{\"kind\": \"import\", \"reason\": \"no such\"}\n\n", {"import", "no such"}},
      {R"({"kind": "deps", "reason": "old", "other": "help"})", {"deps", "old", "help"}},
      {"", {"unknown", ""}},
      {R"({"kind": 5, "reason": "a"})", {"unknown", R"({"kind": 5, "reason": "a"})"}},
      {other, {"unknown", other.substr(0, 500)}},
  };
  for (const auto& [output, refusal] : cases) {
    EXPECT_EQ(refusal_in(output), refusal) << output;
  }
}

}  // namespace
}  // namespace qv_core::engines
