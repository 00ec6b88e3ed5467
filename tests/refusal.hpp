#pragma once

#include <string>

/// The message of the `Error` that `action` throws.
template <class Error>
std::string refusal(const auto& action) {
  try {
    action();
  } catch (const Error& error) {
    return error.what();
  }
  return "(not refused)";
}
