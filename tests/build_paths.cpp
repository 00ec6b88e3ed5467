/*
 * Defines the constants from macros that the build sets. Adjacent literals join, so the WITH_ ones
 * read "LD_PRELOAD=" and a path.
 */
#include "tests/build_paths.hpp"

const char* const TESTS_DIR = QV_TESTS_DIR;
const char* const CATALOG_KEY = QV_CATALOG_KEY;
const char* const TRUSTING_CORE = QV_TRUSTING_CORE;
const char* const WITH_FAILING_DISK = "LD_PRELOAD=" QV_FAILING_DISK;
const char* const WITH_ODD_DISKS = "LD_PRELOAD=" QV_ODD_DISKS;
const char* const WITH_SUSPENDED_LAPTOP = "LD_PRELOAD=" QV_SUSPENDED_LAPTOP;
