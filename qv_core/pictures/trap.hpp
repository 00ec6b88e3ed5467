#pragma once

#include <csetjmp>
#include <type_traits>

#include "qv_core/pictures/picture.hpp"

namespace qv_core::pictures {

/// Some libraries in C end a call that has failed with a long jump. It lands here, and becomes an exception.
class Trap {
 public:
  /// `call` must be one call of the library: a jump skips the destructors of all that lives in it.
  template <class Call>
  auto run(const Call& call) {
    static_assert(std::is_trivially_destructible_v<Call>);
    if (setjmp(place_) != 0) {  // NOLINT(cert-err52-cpp,modernize-avoid-setjmp-longjmp)
      throw NoPicture("it is damaged");
    }
    return call();
  }

  [[noreturn]] void spring() { longjmp(place_, 1); }  // NOLINT(cert-err52-cpp,modernize-avoid-setjmp-longjmp)

 private:
  std::jmp_buf place_{};
};

}  // namespace qv_core::pictures
