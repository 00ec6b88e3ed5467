# The heavy headers of our dependencies are compiled once, as three sets. Our own headers stay out of them, so that a
# change to one of those rebuilds only what includes it. `./qv format` compiles without them, which shows a missing
# #include.

# CMake would also name the set's source, by a path of this checkout in a place where the compiler cache doesn't make it
# relative. `use_precompiled` names it instead, from the build folder, in which Ninja runs every command.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)

# precompile(NAME LIBRARIES ... HEADERS ...)
function(precompile name)
  cmake_parse_arguments(PARSE_ARGV 1 SET "" "" "LIBRARIES;HEADERS")
  set(target precompiled_${name})
  file(CONFIGURE OUTPUT ${target}.cpp CONTENT "")
  add_library(${target} OBJECT ${CMAKE_BINARY_DIR}/${target}.cpp)
  target_link_libraries(${target} PRIVATE ${SET_LIBRARIES})
  target_precompile_headers(${target} PRIVATE ${SET_HEADERS})

  # A precompiled header names the folder that it was made in. So the compiler cache must not hand it to another
  # checkout, and must not go by its bytes, or nothing built in one checkout would serve the next. The cache reads this
  # file in its place; what the headers themselves hold it learns from the preprocessor, as for any other.
  set_target_properties(${target} PROPERTIES CXX_COMPILER_LAUNCHER "")
  file(CONFIGURE OUTPUT CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT "${SET_HEADERS}")
endfunction()

# use_precompiled(TARGET NAME)
function(use_precompiled target name)
  target_precompile_headers(${target} REUSE_FROM precompiled_${name})
  target_compile_options(
    ${target} PRIVATE "SHELL:-Xclang -include -Xclang CMakeFiles/precompiled_${name}.dir/cmake_pch.hxx")
endfunction()

set(STANDARD_HEADERS
    <algorithm> <array> <chrono> <cmath> <condition_variable> <deque> <filesystem> <functional> <future> <list> <map>
    <memory> <mutex> <optional> <ranges> <set> <span> <string> <thread> <variant> <vector> <fmt/format.h>)
set(LOOP_HEADERS
    <boost/asio/as_tuple.hpp> <boost/asio/awaitable.hpp> <boost/asio/co_spawn.hpp> <boost/asio/io_context.hpp>
    <boost/asio/ip/tcp.hpp> <boost/asio/steady_timer.hpp> <boost/asio/use_awaitable.hpp> <boost/intrusive/list.hpp>)
set(COMMON_LIBRARIES Boost::headers fmt::fmt Threads::Threads)

precompile(loop LIBRARIES ${COMMON_LIBRARIES} HEADERS ${STANDARD_HEADERS} ${LOOP_HEADERS})
precompile(bindings LIBRARIES ${COMMON_LIBRARIES} python
           HEADERS <pybind11/pybind11.h> <pybind11/stl.h> <pybind11/stl/filesystem.h> ${STANDARD_HEADERS})
if(BUILD_TESTING)
  precompile(tests LIBRARIES ${COMMON_LIBRARIES} GTest::gmock HEADERS ${STANDARD_HEADERS} ${LOOP_HEADERS} <gmock/gmock.h>)
endif()
