# Compiler options and dependencies of the whole project.

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()
set(CMAKE_C_STANDARD 11)
set(CMAKE_C_EXTENSIONS OFF)
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# For programs too, so that one precompiled header serves all.
add_compile_options(-fPIC -fno-semantic-interposition)
add_compile_options(-Wall -Wextra -Wshadow -Wmissing-declarations $<$<BOOL:${ZR_WERROR}>:-Werror>)

if(ZR_SANITIZE)
  set(sanitizers ${ZR_SANITIZE})
  if(ZR_SANITIZE STREQUAL "address")
    set(sanitizers address,undefined,float-cast-overflow)
  endif()
  add_compile_options(-O1 -g1 -fsanitize=${sanitizers} -fno-sanitize-recover=all)
  add_compile_definitions(KERNEL_ONE_LEVEL _GLIBCXX_ASSERTIONS)
  add_link_options(-fsanitize=${sanitizers})
else()
  set(CMAKE_CXX_VISIBILITY_PRESET hidden)
endif()

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
pkg_check_modules(CODECS REQUIRED IMPORTED_TARGET libpng libjpeg libtiff-4 libopenjp2 zlib)

# What the C++ files of the project, modules apart, are compiled with.
add_library(zr_options INTERFACE)
target_include_directories(zr_options INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
target_link_libraries(zr_options INTERFACE
  PkgConfig::CODECS Threads::Threads ${CMAKE_DL_LIBS})
target_compile_options(zr_options INTERFACE
  # Results have the same bits on every processor: no fused multiply-add.
  -ffp-contract=off
  # Pixels and host blocks are read as several types.
  -fno-strict-aliasing
  # These let plain loops become vector code, and keep them as they are written.
  -fno-math-errno -fno-trapping-math
  $<$<CXX_COMPILER_ID:GNU>:-fno-loop-interchange -fno-loop-unroll-and-jam>
  # GCC's vector code for neighbouring statements leaves out the rounding of doubles to floats.
  $<$<CXX_COMPILER_ID:GNU>:-fno-tree-slp-vectorize>)
# These take up to twice as long without that code, and give it no such rounding to leave out: the
# solvers work in doubles alone, and interpolation blends the channels of a pixel in floats alone.
file(GLOB spared ${PROJECT_SOURCE_DIR}/geometry/solvers/*.cpp
  ${PROJECT_SOURCE_DIR}/platform/services/images/interpolation.cpp)
set_source_files_properties(${spared} PROPERTIES
  COMPILE_OPTIONS $<$<CXX_COMPILER_ID:GNU>:-ftree-slp-vectorize>)

# The headers that most files need are compiled once, in the target zr_<name>_headers.
function(precompile name)
  file(CONFIGURE OUTPUT ${name}_headers.cpp CONTENT "")
  add_library(zr_${name}_headers OBJECT ${PROJECT_BINARY_DIR}/${name}_headers.cpp)
  target_link_libraries(zr_${name}_headers PRIVATE zr_options)
  target_precompile_headers(zr_${name}_headers PRIVATE <algorithm> <array> <atomic> <cmath>
    <cstring> <memory> <mutex> <numeric> <optional> <span> <string> <vector> ${ARGN})
endfunction()
precompile(standard)
