#pragma once

#include <stdexcept>
#include <stop_token>

#include "qv_sdk/platform/descriptor.hpp"

namespace qv_core::platform {

/// Standard input is neither a pipe nor a socket, so the parent can't be watched.
class ParentPipeRefused : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The pipe or socket whose other end the parent holds. It closes when the parent ends.
class ParentPipe {
 public:
  /// Takes the pipe from standard input, and puts the null device in its place. Throws ParentPipeRefused for anything
  /// else there: a file or the null device would soon read as a parent that has gone, and a terminal never.
  ParentPipe();

  int descriptor() const { return channel_.number(); }

  /// Blocks until the other end has closed, and drops all that comes. Returns false if `stop` was requested first.
  bool read_to_end(const std::stop_token& stop) const;

 private:
  qv_sdk::platform::Descriptor channel_;
  qv_sdk::platform::Descriptor interruption_;
};

}  // namespace qv_core::platform
