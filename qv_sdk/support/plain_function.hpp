#pragma once

#include <concepts>
#include <type_traits>

namespace qv_sdk {

/// A function whose work is done when it returns. A coroutine isn't one: calling it only returns something to await.
template <class Work>
concept PlainFunction = std::invocable<Work> && !requires(std::invoke_result_t<Work> result) { result.await_resume(); };

}  // namespace qv_sdk
