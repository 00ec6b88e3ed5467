#include "qv_sdk/support/daemon.hpp"

#include <thread>

#include "qv_sdk/platform/process.hpp"

namespace qv_sdk {

Daemon::Daemon(const char* name, std::function<void()> body) {
  std::thread([name, body = std::move(body), ended = ended_]() mutable {
    platform::name_this_thread(name);
    body();
    body = nullptr;  // first, since callers of `wait` may rely on its captures being destroyed
    ended->set();
  }).detach();
}

}  // namespace qv_sdk
