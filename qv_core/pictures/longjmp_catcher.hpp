#pragma once

#include <csetjmp>
#include <type_traits>

#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// Turns the `longjmp` with which some C libraries end a failed call into an exception.
class LongjmpCatcher {
 public:
  /// `call` must be a single call of the library: the jump skips the destructors of everything that lives in it.
  template <class Call>
  auto run(const Call& call) {
    static_assert(std::is_trivially_destructible_v<Call>);
    if (setjmp(target_) != 0) {  // NOLINT(cert-err52-cpp,modernize-avoid-setjmp-longjmp)
      throw NoPicture("it is damaged");
    }
    return call();
  }

  /// For the library's error handler: makes the current `run` throw NoPicture.
  [[noreturn]] void jump() { longjmp(target_, 1); }  // NOLINT(cert-err52-cpp,modernize-avoid-setjmp-longjmp)

 private:
  std::jmp_buf target_{};
};

}  // namespace qv_core::pictures
