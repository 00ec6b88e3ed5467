#pragma once

#include <memory>
#include <optional>
#include <string>

#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

/// A plug-in's callable. Any thread may copy, call and destroy it without holding the interpreter's lock.
class Hook {
 public:
  explicit Hook(py::function function)
      : function_(new py::function(std::move(function)), [](const py::function* function) {
          const py::gil_scoped_acquire gil;
          delete function;
        }) {}

  /// Takes the interpreter's lock and calls `use` with the function. Returns the text of an error in there, or
  /// `std::nullopt`. Throws only what Python doesn't count as an `Exception`, such as SystemExit.
  std::optional<std::string> failure_of(const auto& use) const {
    const py::gil_scoped_acquire gil;
    try {
      use(*function_);
      return std::nullopt;
    } catch (const py::error_already_set& error) {
      if (!error.matches(PyExc_Exception)) {
        throw;
      }
      return error.what();
    } catch (const std::exception& error) {
      return error.what();
    }
  }

 private:
  std::shared_ptr<const py::function> function_;
};

}  // namespace qv_sdk::python
