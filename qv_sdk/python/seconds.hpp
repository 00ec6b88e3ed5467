#pragma once

#include <pybind11/pybind11.h>

#include <concepts>

#include "qv_sdk/clock_scale.hpp"

namespace pybind11::detail {

/// To a plug-in, seconds of either kind are a plain number.
template <class Seconds>
  requires std::same_as<Seconds, qv_sdk::RealSeconds> || std::same_as<Seconds, qv_sdk::ClockSeconds>
struct type_caster<Seconds> {
  PYBIND11_TYPE_CASTER(Seconds, const_name("float"));

  bool load(handle source, bool convert) {
    make_caster<double> number;
    if (!number.load(source, convert)) {
      return false;
    }
    value = Seconds(cast_op<double>(number));
    return true;
  }

  static handle cast(Seconds time, return_value_policy /*policy*/, handle /*parent*/) {
    return float_(time.count()).release();
  }
};

}  // namespace pybind11::detail
