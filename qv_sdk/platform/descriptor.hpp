#pragma once

#include <utility>

namespace qv_sdk::platform {

/// The system's number for something open, which is closed when its owner goes. A negative one holds nothing, and the
/// functions below throw std::system_error for one that isn't open.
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

/// Takes on a number that this process was started with, and keeps it from the programs that it starts in turn.
Descriptor inherited(int number);

/// Another number for the same thing, which no child inherits and which is never that of a standard stream.
Descriptor duplicate(int number);

}  // namespace qv_sdk::platform
