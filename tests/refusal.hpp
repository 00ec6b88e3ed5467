#pragma once

#include <string>

/// Returns the message of the `Error` that `action` throws, or "(not refused)" if it throws none.
template <class Error>
std::string refusal(const auto& action) {
  try {
    action();
  } catch (const Error& error) {
    return error.what();
  }
  return "(not refused)";
}
