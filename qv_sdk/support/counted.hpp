#pragma once

#include <cstdint>

namespace qv_sdk {

/// Is counted for as long as it lives. One thread uses the count.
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
