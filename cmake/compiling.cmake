# How every source file of the project is compiled.

# GCC 12, which is Debian 12's, destroys a lambda's captures or a struct's members twice when it is made in a statement
# with `co_await`, and says nothing. No review would keep that out of a program that is written in coroutines.
if(NOT CMAKE_CXX_COMPILER_ID STREQUAL Clang)
  message(FATAL_ERROR "The core is built with Clang: use ./qv, or set CXX in a fresh build folder.")
endif()

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden) # pybind11 asks for it
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_COMPILE_WARNING_AS_ERROR ON)

add_compile_options(-Wall -Wextra -Wpedantic -Wconversion -Wshadow -Wnon-virtual-dtor -Woverloaded-virtual)
add_compile_definitions(BOOST_ASIO_NO_DEPRECATED)
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}/=) # what ships doesn't name the machine that built it

# The checks that distributions build their packages with, since this program parses strangers' files and answers.
# `toolchain.sh` builds the interpreter with them too.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG -D_GLIBCXX_ASSERTIONS -D_FORTIFY_SOURCE=2 -fstack-protector-strong")
add_link_options(-Wl,-z,relro,-z,now)
if(QV_SANITIZE)
  set(CMAKE_CXX_FLAGS_RELEASE "-O1 -g1 -D_GLIBCXX_ASSERTIONS") # with the assertions of the libraries too
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
  add_library(sanitizers OBJECT ${CMAKE_SOURCE_DIR}/cmake/sanitizers.cpp)
  link_libraries(sanitizers)
endif()

# With paths taken relative to the checkout, a build in one folder serves the next in another. The last two settings
# let the cache work with `precompiled.cmake`; no source of ours reads __DATE__ or __TIME__.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1 ${CCACHE})
endif()
