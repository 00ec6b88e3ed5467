#pragma once

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <memory>

/// libcurl, which isn't linked but loaded at first use: with its dependencies, it would cost every process 10 ms at its
/// start, and few ever need it.
namespace qv_sdk::http {

class Library {
 public:
  /// Throws RequestError with the loader's message, as `find` does.
  explicit Library(const char* file);

  /// Returns a function of the library, or of one of its dependencies.
  template <class Function>
  Function* find(const char* name) const {
    return reinterpret_cast<Function*>(address_of(name));
  }

 private:
  void* address_of(const char* name) const;

  void* handle_;
};

/// The functions of libcurl with their own types, and without the prefix `curl_`.
struct Curl : Library {
  using Library::Library;

#define QV_FROM_CURL(name) decltype(::curl_##name)* const name = find<decltype(::curl_##name)>("curl_" #name)
  QV_FROM_CURL(easy_cleanup);
  QV_FROM_CURL(easy_getinfo);
  QV_FROM_CURL(easy_init);
  QV_FROM_CURL(easy_pause);
  QV_FROM_CURL(easy_setopt);
  QV_FROM_CURL(easy_strerror);
  QV_FROM_CURL(free);
  QV_FROM_CURL(global_init);
  QV_FROM_CURL(multi_add_handle);
  QV_FROM_CURL(multi_cleanup);
  QV_FROM_CURL(multi_info_read);
  QV_FROM_CURL(multi_init);
  QV_FROM_CURL(multi_remove_handle);
  QV_FROM_CURL(multi_setopt);
  QV_FROM_CURL(multi_socket_action);
  QV_FROM_CURL(multi_strerror);
  QV_FROM_CURL(share_cleanup);
  QV_FROM_CURL(share_init);
  QV_FROM_CURL(share_setopt);
  QV_FROM_CURL(slist_append);
  QV_FROM_CURL(slist_free_all);
  QV_FROM_CURL(url);
  QV_FROM_CURL(url_cleanup);
  QV_FROM_CURL(url_get);
  QV_FROM_CURL(url_set);
  QV_FROM_CURL(url_strerror);
#undef QV_FROM_CURL

  /// Found by name, since its declaration is marked as deprecated. See `Multi::process_all_soon` for what it alone can
  /// do.
  decltype(::curl_multi_perform)* const multi_socket_all =
      find<decltype(::curl_multi_perform)>("curl_multi_socket_all");

  /// From the TLS library that libcurl depends on.
  decltype(::SSL_get_shutdown)* const tls_get_shutdown = find<decltype(::SSL_get_shutdown)>("SSL_get_shutdown");
};

/// Returns libcurl, which is loaded at the first call. Throws RequestError if it can't be loaded.
const Curl& curl();

/// A deleter for `std::unique_ptr` that calls a function of curl.
template <auto free>
struct FreeWith {
  void operator()(auto* object) const { (curl().*free)(object); }
};

using EasyHandle = std::unique_ptr<CURL, FreeWith<&Curl::easy_cleanup>>;
using HeaderList = std::unique_ptr<curl_slist, FreeWith<&Curl::slist_free_all>>;

/// Throws RequestError unless `result` is a success.
void check(CURLcode result);

template <class Value>
void set(CURL* easy, CURLoption option, Value value) {
  check(curl().easy_setopt(easy, option, value));
}

}  // namespace qv_sdk::http
