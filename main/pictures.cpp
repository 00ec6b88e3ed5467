/*
 * Checks that there are two arguments, takes over the descriptors that they name, and draws until
 * the drawing returns its exit code.
 */
#include <iostream>

#include "main/roles.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/support/arguments.hpp"
#include "qv_core/thumbs/drawing.hpp"

int draw_pictures(const std::vector<std::string>& arguments) {
  if (arguments.size() != 2) {
    std::cerr << qv_core::DRAW_PICTURES << " needs the descriptors from and to the core\n";
    return qv_core::USAGE_ERROR;
  }
  // The upper bound is that of an int, so the cast keeps the number.
  const auto descriptor = [](const std::string& number) {
    return qv_sdk::platform::inherited(static_cast<int>(qv_core::int_value(number, 0, INT32_MAX)));
  };
  return qv_core::thumbs::draw_pictures(descriptor(arguments[0]), descriptor(arguments[1]));
}
