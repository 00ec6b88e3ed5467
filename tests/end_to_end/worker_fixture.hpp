#pragma once

#include <fmt/core.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <filesystem>
#include <map>

#include "qv_core/engines/leases.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/qv_sdk/logged.hpp"

/// For tests that take the part of the core beside real workers, and are written as coroutines.
namespace qv_core {

inline constexpr RealSeconds TEST_TIMEOUT{60.0};

/// Like `refusal`, for work that is awaited: returns the message of the `Error` that it throws.
template <class Error, class T>
awaitable<std::string> failure_of(awaitable<T> work) {
  try {
    co_await std::move(work);
  } catch (const Error& error) {
    co_return error.what();
  }
  co_return "(no failure)";
}

inline awaitable<void> until(std::function<bool()> condition) {
  for (const loop::Deadline deadline = loop::after(TEST_TIMEOUT); !condition() && loop::now() < deadline;) {
    co_await loop::sleep(std::chrono::milliseconds(1));
  }
}

/// Returns whether this process has a child. One that hasn't been reaped counts.
inline bool has_children() {
  siginfo_t ignored{};
  return waitid(P_ALL, 0, &ignored, WEXITED | WNOHANG | WNOWAIT) == 0;
}

inline std::map<int, std::string> descriptors_of(std::int64_t pid) {
  std::map<int, std::string> kinds;
  for (const std::filesystem::path& entry : std::filesystem::directory_iterator(fmt::format("/proc/{}/fd", pid))) {
    kinds[std::stoi(entry.filename())] = qv_sdk::text::before_first(std::filesystem::read_symlink(entry).string(), ":");
  }
  return kinds;
}

/// Fails a test that leaves a worker, a descriptor or a lease behind.
class WorkerFixture : public testing::Test, public engines::Leases {
 public:
  engines::Lease lease(const qv_sdk::Manifest& /*manifest*/,
                       const std::vector<std::filesystem::path>& /*without*/) override {
    return make_lease({{"QV_ENGINE_PATHS", "engine.zip"}});
  }
  void refuse(const qv_sdk::Manifest& /*manifest*/, const std::filesystem::path& /*archive*/,
              std::string_view /*why*/) override {}

 protected:
  void run(const std::function<awaitable<void>()>& test) {
    loop_.run([](WorkerFixture& self, awaitable<void> body) -> awaitable<void> {
      co_await loop::sleep({});  // the loop opens its own descriptors with its first wait
      const auto before = descriptors_of(getpid());
      co_await std::move(body);
      EXPECT_FALSE(has_children());
      EXPECT_EQ(descriptors_of(getpid()), before);
      EXPECT_EQ(self.released_leases, self.leases_);
    }(*this, test()));
  }

  engines::Lease make_lease(platform::Environment environment) {
    ++leases_;
    return engines::Lease(std::move(environment), [this] { ++released_leases; });
  }

  loop::Executor executor() { return loop_.executor(); }
  loop::ThreadPool& pool() { return loop_.pool(); }

  loop::Task start(awaitable<void> work) { return {loop_.executor(), "test", std::move(work)}; }

  LogCapture logged{qv_sdk::LogLevel::INFO};  ///< includes what the workers print
  int released_leases = 0;

 private:
  int leases_ = 0;
  loop::EventLoop loop_;
};

}  // namespace qv_core
