#include "qv_sdk/support/daemon.hpp"

#include <thread>

#include "qv_sdk/platform/process.hpp"

namespace qv_sdk {

Daemon::Daemon(const char* name, std::function<void()> body) {
  std::thread([name, body = std::move(body), ended = ended_]() mutable {
    platform::name_this_thread(name);
    body();
    body = nullptr;  // whoever has waited may count on its having let go
    ended->set();
  }).detach();
}

}  // namespace qv_sdk
