#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/support/notification.hpp"

namespace qv_sdk {

/// A detached thread, for work that may be stuck on a pipe or in a plug-in's code. The thread may outlive this object,
/// so `body` must own everything that it uses.
class DetachedThread {
 public:
  DetachedThread(const char* name, std::function<void()> body);

  /// Blocks until `body` has ended, for at most this long. Returns whether it has.
  bool wait(RealSeconds timeout) const { return ended_->wait(timeout); }
  void wait() const { ended_->wait(); }

 private:
  std::shared_ptr<Notification> ended_ = std::make_shared<Notification>();
};

}  // namespace qv_sdk
