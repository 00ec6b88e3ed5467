#include "qv_sdk/support/detached_thread.hpp"

#include <thread>

#include "qv_sdk/platform/process.hpp"

namespace qv_sdk {

DetachedThread::DetachedThread(const char* name, std::function<void()> body) {
  std::thread([name, body = std::move(body), ended = ended_]() mutable {
    platform::name_this_thread(name);
    body();
    body = nullptr;  // first, since callers of `wait` may rely on its captures being destroyed
    ended->notify();
  }).detach();
}

}  // namespace qv_sdk
