#include <pthread.h>
#include <unistd.h>

#include "qv_sdk/platform/process.hpp"

namespace qv_sdk::platform {

std::int64_t process_id() { return getpid(); }

void name_this_thread(const char* name) { pthread_setname_np(pthread_self(), name); }

}  // namespace qv_sdk::platform
