#pragma once

#include "qv_sdk/i18n.hpp"
#include "qv_sdk/python/json.hpp"

namespace pybind11::detail {

/// To a plug-in, translation tables are a dict of dicts. One of another shape raises ValueError.
template <>
struct type_caster<qv_sdk::i18n::Tables> {
  PYBIND11_TYPE_CASTER(qv_sdk::i18n::Tables, const_name("dict[str, dict[str, str]]"));

  bool load(handle source, bool /*convert*/) {
    try {
      value = qv_sdk::i18n::read_tables(qv_sdk::python::to_json(source));
    } catch (const std::invalid_argument& error) {
      throw value_error(std::string("i18n ") + error.what());
    }
    return true;
  }

  static handle cast(const qv_sdk::i18n::Tables& tables, return_value_policy /*policy*/, handle /*parent*/) {
    return qv_sdk::python::from_json(tables.to_dict()).release();
  }
};

}  // namespace pybind11::detail
