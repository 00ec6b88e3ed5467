#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <initializer_list>

#include "qv_core/platform/process.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::platform {

Environment own_environment() {
  Environment variables;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    std::string_view value = *entry;
    const std::string_view name = qv_sdk::text::cut_off(value, "=");
    variables.emplace(name, value);  // of a name that stands twice, `getenv` finds the first
  }
  return variables;
}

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
