/*
 * Runs a Python script against the native packaging module. A failed assert leaves `exec` as a C++
 * exception, which fails the test.
 */
#include <gtest/gtest.h>

#include "tests/qv_sdk/python/interpreter.hpp"

namespace {

namespace py = pybind11;

TEST(PythonPackaging, RequirementAndSameVersion) {
  start_interpreter();
  py::exec(R"(
from _qv_packaging import Requirement, same_version

one = Requirement("Foo[x]>=1.2, <2; extra == 'socks'")
assert (one.name, one.specifier, str(one)) == ("Foo", ">=1.2,<2", "Foo[x]>=1.2,<2; extra == 'socks'")
assert one.accepts("1.3rc1") and not one.accepts("2")
assert one.applies(["cli", "socks"]) and not one.applies([])
assert Requirement("foo; extra == ''").applies(["cli"])
assert same_version("1.0", "1.0.0") and not same_version("1.0", "1.0.1")

for call in lambda: Requirement("foo \udc80"), lambda: one.accepts("x"), lambda: same_version("1", ""):
    try:
        call()
    except ValueError:
        continue
    raise AssertionError("no ValueError")
)",
           py::dict());
}

}  // namespace
