#pragma once

#include <stdexcept>
#include <stop_token>

#include "qv_sdk/platform/descriptor.hpp"

namespace qv_core::platform {

/// There is no parent's pipe to watch, and the core won't pretend to have one.
class ParentPipeRefused : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The pipe or socket whose other end the parent holds.
class ParentPipe {
 public:
  /// Moves it off standard input, where the null device takes its place. Throws ParentPipeRefused for anything else
  /// there: a file or the null device would soon read as a parent that has gone, and a terminal never.
  ParentPipe();

  int descriptor() const { return channel_.number(); }

  /// Reads and drops all that comes. True when the other end has closed; false when `stop` was asked for first.
  bool read_to_end(const std::stop_token& stop) const;

 private:
  qv_sdk::platform::Descriptor channel_;
  qv_sdk::platform::Descriptor interruption_;
};

}  // namespace qv_core::platform
