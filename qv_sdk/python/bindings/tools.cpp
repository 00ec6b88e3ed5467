#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

struct Tools {
  std::vector<py::object> tools;
  std::string instructions;
};

}  // namespace

void fill_tools(py::module_& module) {
  record<Tools>(module, "Tools", "The answer of `Plugin.tools`.",
                {{"tools", &Tools::tools, "the declaration of each", OPTIONAL},
                 {"instructions", &Tools::instructions, "a paragraph about them, for the agent", OPTIONAL}});
}

}  // namespace qv_sdk::python
