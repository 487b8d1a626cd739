# subsystem(folder) builds a folder by the ends of its files' names:
#   *_test.cpp     the program <folder>_test
#   *_bench.cpp    the program <folder>_bench
#   *_standin.cpp  nothing: testing/ builds these into modules of their own
#   other *.cpp    the library

# All code of the library for tests, which also call what is hidden.
add_library(zr_engines INTERFACE)
target_link_libraries(zr_engines INTERFACE zr_options)

if(ZR_TESTS)
  enable_testing()
  include(GoogleTest)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
  add_custom_target(tests)
  add_custom_target(benchmarks)
endif()

function(subsystem folder)
  string(REPLACE "/" "_" name ${folder})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${folder}/*_test.cpp)
  file(GLOB_RECURSE benchmarks CONFIGURE_DEPENDS ${folder}/*_bench.cpp)
  list(FILTER sources EXCLUDE REGEX "_(test|bench|standin)\\.cpp$")

  if(sources)
    add_library(zr_${name} OBJECT ${sources})
    target_link_libraries(zr_${name} PRIVATE zr_options)
    set_property(GLOBAL APPEND PROPERTY ZR_OBJECTS $<TARGET_OBJECTS:zr_${name}>)
    target_link_libraries(zr_engines INTERFACE $<TARGET_OBJECTS:zr_${name}>)
    add_dependencies(zr_engines zr_${name})
  endif()
  if(ZR_TESTS AND tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE zr_testing GTest::gmock GTest::gtest_main)
    target_compile_options(${name}_test PRIVATE -O1)  # compiles in half the time
    set_target_properties(${name}_test PROPERTIES ENABLE_EXPORTS ON)  # for STAND_IN functions
    gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 300)
    add_dependencies(tests ${name}_test)
  endif()
  if(ZR_TESTS AND benchmarks AND NOT ZR_SANITIZE)
    add_executable(${name}_bench ${benchmarks})
    target_link_libraries(${name}_bench PRIVATE zr_testing benchmark::benchmark_main)
    add_dependencies(benchmarks ${name}_bench)
  endif()
endfunction()
