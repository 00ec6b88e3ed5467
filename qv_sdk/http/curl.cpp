#include "qv_sdk/http/curl.hpp"

#include <dlfcn.h>

#include "qv_sdk/http/client.hpp"
#include "qv_sdk/platform/memory.hpp"

namespace qv_sdk::http {
namespace {

/// Returns `address`, or throws RequestError with the loader's message if it is null.
void* require_loaded(void* address) {
  if (address == nullptr) {
    throw RequestError(ErrorKind::REQUEST, dlerror());
  }
  return address;
}

Curl load() {
  const Curl library("libcurl.so.4");
  if (const CURLcode result = library.global_init(CURL_GLOBAL_DEFAULT); result != CURLE_OK) {
    throw RequestError(ErrorKind::REQUEST, library.easy_strerror(result));
  }
  platform::keep_freed_memory();  // curl allocates a large buffer for each transfer, and frees it
  return library;
}

}  // namespace

Library::Library(const char* file) : handle_(require_loaded(dlopen(file, RTLD_NOW | RTLD_LOCAL))) {}

void* Library::address_of(const char* name) const { return require_loaded(dlsym(handle_, name)); }

const Curl& curl() {
  static const Curl library = load();
  return library;
}

void check(CURLcode result) {
  if (result != CURLE_OK) {
    throw RequestError(ErrorKind::REQUEST, curl().easy_strerror(result));
  }
}

}  // namespace qv_sdk::http
