#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <csignal>
#include <initializer_list>

#include "qv_core/platform/process.hpp"

namespace qv_core::platform {

std::int64_t process_id() { return getpid(); }

void name_this_thread(const char* name) { pthread_setname_np(pthread_self(), name); }

void secure_standard_output() {
  std::signal(SIGPIPE, SIG_IGN);
  for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) >= 0) {
      continue;
    }
    if (const int nothing = open("/dev/null", O_WRONLY); nothing >= 0 && nothing != stream) {
      dup2(nothing, stream);
      close(nothing);
    }
  }
}

}  // namespace qv_core::platform
