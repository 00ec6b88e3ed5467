# The shipped folder: the program, and beside it all that it needs. It can be copied anywhere.

set(DIST ${CMAKE_BINARY_DIR}/dist)
file(MAKE_DIRECTORY ${DIST}/bin) # for outside tools, such as ffmpeg

set_target_properties(qv-core PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${DIST} BUILD_WITH_INSTALL_RPATH ON INSTALL_RPATH $ORIGIN)

set_target_properties(pictures PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${DIST} PREFIX "")

cmake_path(GET PYTHON_LIBRARY FILENAME PYTHON_LIBRARY_NAME)
add_custom_command(
  OUTPUT ${DIST}/${PYTHON_LIBRARY_NAME}
  COMMAND ${CMAKE_COMMAND} -E copy ${PYTHON_LIBRARY} ${DIST}
  DEPENDS ${PYTHON_LIBRARY})

add_custom_command(
  OUTPUT ${DIST}/stdlib.zip
  COMMAND ${PYTHON} ${CMAKE_SOURCE_DIR}/cmake/pack_stdlib.py ${PYTHON_STDLIB} ${DIST}/stdlib.zip
  DEPENDS ${CMAKE_SOURCE_DIR}/cmake/pack_stdlib.py ${PYTHON_LIBRARY})

set(CERTIFI ${CMAKE_SOURCE_DIR}/cmake/libs/certifi/__init__.py)
add_custom_command(
  OUTPUT ${DIST}/libs/certifi/__init__.py ${DIST}/libs/certifi/cacert.pem ${DIST}/libs/certifi.dist-info/METADATA
  COMMAND ${CMAKE_COMMAND} -E make_directory ${DIST}/libs/certifi
  COMMAND ${CMAKE_COMMAND} -E copy ${CERTIFI} ${DIST}/libs/certifi/__init__.py
  COMMAND ${CMAKE_COMMAND} -E copy ${TOOLCHAIN}/certificates.pem ${DIST}/libs/certifi/cacert.pem
  COMMAND ${CMAKE_COMMAND} -E make_directory ${DIST}/libs/certifi.dist-info
  COMMAND ${CMAKE_COMMAND} -E copy ${TOOLCHAIN}/certifi.txt ${DIST}/libs/certifi.dist-info/METADATA
  DEPENDS ${CERTIFI} ${TOOLCHAIN}/certificates.pem ${TOOLCHAIN}/certifi.txt)

add_custom_command(
  OUTPUT ${DIST}/licences/python3.13.txt
  COMMAND ${CMAKE_COMMAND} -E copy_directory ${TOOLCHAIN}/licences ${DIST}/licences
  DEPENDS ${TOOLCHAIN}/licences/python3.13.txt)

# What editors and type checkers need to know of the package that plug-ins import, since that is inside the program.
set(STUBS ${DIST}/stubs)
add_custom_command(
  OUTPUT ${STUBS}/qv_sdk/__init__.pyi
  COMMAND ${CMAKE_COMMAND} -E rm -rf ${STUBS}
  COMMAND qv-core --run-worker ${CMAKE_SOURCE_DIR}/cmake/write_stubs.py ${STUBS}
  DEPENDS qv-core ${CMAKE_SOURCE_DIR}/cmake/write_stubs.py ${DIST}/${PYTHON_LIBRARY_NAME} ${DIST}/stdlib.zip)

add_custom_target(
  dist ALL DEPENDS qv-core pictures ${DIST}/${PYTHON_LIBRARY_NAME} ${DIST}/stdlib.zip ${DIST}/libs/certifi/__init__.py
                   ${DIST}/licences/python3.13.txt ${STUBS}/qv_sdk/__init__.pyi)
