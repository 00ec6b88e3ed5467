#pragma once

#include <span>
#include <string_view>

/// What the build has taken from the interpreter that ships, for processes that run none.
namespace qv_sdk::shipped_python {

extern const std::string_view VERSION;  ///< "3.13.5"
extern const std::string_view MAGIC;    ///< what each of its byte-code files begins with, in small hexadecimal digits

extern const std::string_view IMPLEMENTATION;  ///< "CPython"
extern const std::string_view PLATFORM;        ///< its `sys.platform`: "linux"
extern const std::string_view OS_NAME;         ///< its `os.name`: "posix"

extern const std::span<const std::string_view> BUILT_IN_MODULES;  ///< what a worker imports without a file
extern const std::span<const std::string_view> MODULE_SUFFIXES;   ///< how such a file ends

}  // namespace qv_sdk::shipped_python
