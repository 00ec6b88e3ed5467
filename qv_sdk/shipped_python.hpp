#pragma once

#include <span>
#include <string_view>

/// Facts about the Python interpreter that ships, noted by the build for processes that don't run it.
namespace qv_sdk::shipped_python {

extern const std::string_view VERSION;  ///< "3.13.5"
extern const std::string_view MAGIC;    ///< the number that its byte-code files begin with, in lower-case hexadecimal

extern const std::string_view IMPLEMENTATION;  ///< "CPython"
extern const std::string_view PLATFORM;        ///< its `sys.platform`: "linux"
extern const std::string_view OS_NAME;         ///< its `os.name`: "posix"

extern const std::span<const std::string_view> BUILT_IN_MODULES;  ///< modules that a worker imports without a file
extern const std::span<const std::string_view> MODULE_SUFFIXES;   ///< the endings of all other modules' files

}  // namespace qv_sdk::shipped_python
