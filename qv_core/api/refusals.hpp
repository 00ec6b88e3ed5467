#pragma once

#include <exception>

namespace qv_core::api {

/// Where the subsystems' refusals get their HTTP status, so that no handler needs a `catch`. Throws the http::HttpError
/// that stands for `failure`; what is no refusal is thrown as it is, and ends as a 500.
[[noreturn]] void throw_as_http(const std::exception_ptr& failure);

}  // namespace qv_core::api
