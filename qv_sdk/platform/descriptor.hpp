#pragma once

#include <utility>

namespace qv_sdk::platform {

/// Owns a file descriptor, and closes it when destroyed. A negative number stands for none. The functions below throw
/// std::system_error for a number that isn't open.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  ~Descriptor();

  int number() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }

 private:
  int number_ = -1;
};

/// Takes ownership of a descriptor that this process was started with. Programs that it starts in turn don't inherit
/// it.
Descriptor inherited(int number);

/// Returns another descriptor for the same file. Programs that this process starts don't inherit it, and its number is
/// never that of a standard stream.
Descriptor duplicate(int number);

}  // namespace qv_sdk::platform
