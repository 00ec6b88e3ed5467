// Linked into every program that is built with the sanitizers, whose library looks for these functions.

#pragma GCC visibility push(default)
extern "C" {

/// The interpreter doesn't free its own strings before the process ends.
const char* __lsan_default_suppressions() {
  return "leak:^PyUnicode_New\n"
         "leak:^_PyUnicode_FromASCII\n"
         "leak:^resize_compact\n";
}

/// Prints the stack of a failed check, such as those of `qv_sdk/loop/loop_checker.hpp`.
const char* __asan_default_options() { return "handle_abort=1"; }

/// Tests read what the programs say on standard error.
const char* __lsan_default_options() { return "print_suppressions=0"; }
}
#pragma GCC visibility pop
