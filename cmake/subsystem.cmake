# subsystem(folder) builds a folder by the ends of its files' names:
#   *_test.cpp     the program <folder>_test
#   *_bench.cpp    the program <folder>_bench
#   *_peer.cpp     the program <folder>_peer, if tools/compare asks for it
#   *_plugin.cpp   nothing: see modules.cmake
#   other *.cpp    the library

# All code of the library for tests, which also call what is hidden: its objects, or under the
# sanitizers, where these are huge, the one shared library with nothing hidden.
add_library(zr_engines INTERFACE)
target_link_libraries(zr_engines INTERFACE zr_options $<$<BOOL:${ZR_SANITIZE}>:zrlumeno>)

if(ZR_TESTS)
  enable_testing()
  include(GoogleTest)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
  add_custom_target(tests)
  add_custom_target(benchmarks)
  add_custom_target(peers)

  # Unoptimised tests compile several times as fast, which outweighs their slower run.
  add_library(zr_test_options INTERFACE)
  target_compile_options(zr_test_options INTERFACE -O0)
  target_link_libraries(zr_test_options INTERFACE GTest::gmock)
  precompile(test <random> <thread> <gmock/gmock.h> <gtest/gtest.h>)
  target_link_libraries(zr_test_headers PRIVATE zr_test_options)
endif()
if(ZR_PEERS)
  pkg_check_modules(PEERS REQUIRED IMPORTED_TARGET ${ZR_PEERS})
endif()

# Keeps the files of the list that have a suite whose name ends in Threads.
function(keep_thread_tests list)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${${list}})
  foreach(file IN LISTS ${list})
    file(STRINGS ${file} suites REGEX "TEST.*Threads,")
    if(NOT suites)
      list(REMOVE_ITEM ${list} ${file})
    endif()
  endforeach()
  return(PROPAGATE ${list})
endfunction()

function(subsystem folder)
  string(REPLACE "/" "_" name ${folder})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${folder}/*_test.cpp)
  file(GLOB_RECURSE benchmarks CONFIGURE_DEPENDS ${folder}/*_bench.cpp)
  file(GLOB_RECURSE peers CONFIGURE_DEPENDS ${folder}/*_peer.cpp)
  list(FILTER sources EXCLUDE REGEX "_(test|bench|peer|plugin)\\.cpp$")
  if(ZR_SANITIZE STREQUAL "thread")
    keep_thread_tests(tests)
  endif()

  if(sources)
    add_library(zr_${name} OBJECT ${sources})
    target_link_libraries(zr_${name} PRIVATE zr_options)
    set_property(GLOBAL APPEND PROPERTY ZR_OBJECTS $<TARGET_OBJECTS:zr_${name}>)
    target_precompile_headers(zr_${name} REUSE_FROM zr_standard_headers)
    if(NOT ZR_SANITIZE)
      target_link_libraries(zr_engines INTERFACE $<TARGET_OBJECTS:zr_${name}>)
      add_dependencies(zr_engines zr_${name})
    endif()
  endif()
  if(ZR_TESTS AND tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE zr_testing zr_test_options GTest::gtest_main)
    target_precompile_headers(${name}_test REUSE_FROM zr_test_headers)
    set_target_properties(${name}_test PROPERTIES ENABLE_EXPORTS ON)  # for STAND_IN functions
    gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 300)
    add_dependencies(tests ${name}_test)
  endif()
  if(ZR_TESTS AND benchmarks AND NOT ZR_SANITIZE)
    add_executable(${name}_bench ${benchmarks})
    target_link_libraries(${name}_bench PRIVATE zr_testing benchmark::benchmark_main)
    target_precompile_headers(${name}_bench REUSE_FROM zr_standard_headers)
    add_dependencies(benchmarks ${name}_bench)
  endif()
  if(ZR_PEERS AND peers)
    add_executable(${name}_peer EXCLUDE_FROM_ALL ${peers})
    target_link_libraries(${name}_peer PRIVATE zr_peer_main)
    add_dependencies(peers ${name}_peer)
  endif()
endfunction()
