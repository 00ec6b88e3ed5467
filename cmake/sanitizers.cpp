// Linked into every program that is built with the sanitizers, whose library looks for these functions.

#pragma GCC visibility push(default)
extern "C" {

/// The interpreter ends with its process and leaves some of its own memory behind, and the functions of native modules.
/// What such a function loses while it runs is still reported.
const char* __lsan_default_suppressions() {
  return "leak:libpython3\n"
         "leak:pybind11::cpp_function::cpp_function\n"
         "leak:pybind11::cpp_function::initialize\n"
         "leak:pybind11::cpp_function::make_function_record\n";
}

/// Tests read what the programs say on standard error.
const char* __lsan_default_options() { return "print_suppressions=0"; }
}
#pragma GCC visibility pop
