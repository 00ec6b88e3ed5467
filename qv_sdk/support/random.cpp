/*
 * Fills a string with bytes from OpenSSL's private random generator, and throws unless OpenSSL
 * reports success with 1.
 */
#include "qv_sdk/support/random.hpp"

#include <openssl/rand.h>

#include <stdexcept>

namespace qv_sdk {

std::string random_bytes(std::size_t count) {
  std::string random(count, '\0');
  if (RAND_priv_bytes(reinterpret_cast<unsigned char*>(random.data()), static_cast<int>(count)) != 1) {
    throw std::runtime_error("the system gives no random bytes");
  }
  return random;
}

}  // namespace qv_sdk
