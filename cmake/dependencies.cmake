# Everything that the core is built on. Debian's own packages are named in `qv`; the rest comes from `toolchain.sh`.

find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)
find_package(OpenSSL 3.0 REQUIRED)
find_package(SQLite3 3.35 REQUIRED)
find_package(CURL 7.88 REQUIRED)
find_package(Boost 1.81 CONFIG REQUIRED COMPONENTS url)
find_package(fmt 9 REQUIRED)
if(BUILD_TESTING)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
endif()

find_package(PkgConfig REQUIRED)
pkg_check_modules(codecs REQUIRED IMPORTED_TARGET libavif libgif libjpeg libpng libtiff-4 libwebp libwebpdemux)
pkg_check_modules(libidn2 REQUIRED IMPORTED_TARGET libidn2)
pkg_check_modules(libpsl REQUIRED IMPORTED_TARGET libpsl)
pkg_check_modules(pcre2 REQUIRED IMPORTED_TARGET libpcre2-8)
pkg_check_modules(tomlplusplus REQUIRED tomlplusplus)
find_library(LIBUNISTRING unistring REQUIRED) # which has no file for pkg-config

set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/cmake/toolchain.sh)
execute_process(
  COMMAND ${CMAKE_SOURCE_DIR}/cmake/toolchain.sh
  OUTPUT_VARIABLE TOOLCHAIN
  OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)

set(PYTHON ${TOOLCHAIN}/python/bin/python3.13)
set(PYTHON_LIBRARY ${TOOLCHAIN}/python/lib/libpython3.13.so.1.0)
set(PYTHON_STDLIB ${TOOLCHAIN}/python/lib/python3.13)

add_library(python INTERFACE IMPORTED) # with pybind11, which is all that our code sees of it
target_include_directories(python INTERFACE ${TOOLCHAIN}/include ${TOOLCHAIN}/python/include/python3.13)
target_link_libraries(python INTERFACE ${PYTHON_LIBRARY})

add_library(toml INTERFACE IMPORTED) # headers alone: each worker would load the library at its start
target_include_directories(toml INTERFACE ${tomlplusplus_INCLUDE_DIRS})

add_library(jsoncons INTERFACE IMPORTED)
target_include_directories(jsoncons INTERFACE ${TOOLCHAIN}/include)
