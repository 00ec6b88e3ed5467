/*
 * Tells a cancelled wait from other failures by the error code that Asio gives it.
 */
#include "qv_sdk/loop/awaitable.hpp"

namespace qv_sdk::loop {

bool is_cancellation(const std::exception_ptr& failure) {
  try {
    // Rethrowing a null pointer is undefined, so null is answered as no cancellation.
    if (failure) {
      std::rethrow_exception(failure);
    }
    return false;
  } catch (const boost::system::system_error& error) {
    return error.code() == boost::asio::error::operation_aborted;
  } catch (...) {
    return false;
  }
}

void rethrow_cancellation() {
  if (const std::exception_ptr failure = std::current_exception(); is_cancellation(failure)) {
    std::rethrow_exception(failure);
  }
}

}  // namespace qv_sdk::loop
