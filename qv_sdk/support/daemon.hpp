#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/support/flag.hpp"

namespace qv_sdk {

/// A thread that nobody has to wait for, since it may be stuck on a pipe or in a plug-in's code. It outlives this
/// object if need be, so `body` owns all that it touches.
class Daemon {
 public:
  Daemon(const char* name, std::function<void()> body);

  /// Whether it has ended, or did before the time ran out.
  bool wait(RealSeconds most) const { return ended_->wait(most); }

 private:
  std::shared_ptr<Flag> ended_ = std::make_shared<Flag>();
};

}  // namespace qv_sdk
