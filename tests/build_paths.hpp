#pragma once

/// Paths of this checkout and its build folder. Only `build_paths.cpp` is compiled with them, so the compiler cache
/// serves all other tests to the next checkout. They are set before any constructor runs, so that global constants may
/// be made of them.

extern const char* const TESTS_DIR;      ///< the folder of this file
extern const char* const CATALOG_KEY;    ///< a private key that signs recipes
extern const char* const TRUSTING_CORE;  ///< the program as it ships, but that it trusts that key

// These environment variables, as "NAME=value", load a library into a core: see the file of that name in `end_to_end`.

extern const char* const WITH_FAILING_DISK;
extern const char* const WITH_ODD_DISKS;
extern const char* const WITH_SUSPENDED_LAPTOP;
