#include "qv_sdk/daemon.hpp"

#include <thread>

#include "qv_sdk/clock_scale.hpp"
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

bool Daemon::wait(double seconds) const { return ended_->wait(to_duration(seconds)); }

}  // namespace qv_sdk
