#pragma once

#include <cstdint>

namespace qv_sdk {

/// Raises `count` by one for as long as it lives. Not thread-safe; `count` must outlive it.
class ScopedCount {
 public:
  explicit ScopedCount(std::int64_t& count) : count_(count) { ++count_; }
  ScopedCount(const ScopedCount&) = delete;
  ScopedCount& operator=(const ScopedCount&) = delete;
  ~ScopedCount() { --count_; }

 private:
  std::int64_t& count_;
};

}  // namespace qv_sdk
