#pragma once

#include <cstdint>

namespace qv_sdk {

/// Raises `count` by one for as long as it lives. Not thread-safe; `count` must outlive it.
class Counted {
 public:
  explicit Counted(std::int64_t& count) : count_(count) { ++count_; }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;
  ~Counted() { --count_; }

 private:
  std::int64_t& count_;
};

}  // namespace qv_sdk
