# Fonts, and the modules (*_plugin.cpp) that the library loads from its own folder when it needs
# them. One whose packages are missing is left out.

pkg_check_modules(FONTS REQUIRED freetype2 fontconfig)
target_link_libraries(zr_options INTERFACE ${FONTS_LINK_LIBRARIES})
set_property(SOURCE platform/services/drawing/text.cpp PROPERTY INCLUDE_DIRECTORIES ${FONTS_INCLUDE_DIRS})

function(plugin name)
  cmake_parse_arguments(PARSE_ARGV 1 plugin "" "" "SOURCES;PACKAGES")
  pkg_check_modules(${name} QUIET IMPORTED_TARGET ${plugin_PACKAGES})
  if(NOT ${name}_FOUND)
    message(NOTICE "lib${name}.so is left out: it needs ${plugin_PACKAGES}")
    return()
  endif()
  add_library(${name} MODULE ${plugin_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
  target_compile_options(${name} PRIVATE -fno-strict-aliasing)
  target_link_libraries(${name} PRIVATE PkgConfig::${name})
  add_dependencies(zrlumeno ${name})
  add_dependencies(zr_engines ${name})
  install(TARGETS ${name} DESTINATION ${CMAKE_INSTALL_LIBDIR})
endfunction()

plugin(gwwnd64 SOURCES platform/host/windows/xcb_plugin.cpp PACKAGES xcb)
plugin(gwcod64 SOURCES io/movies/reader_plugin.cpp io/movies/writer_plugin.cpp
       PACKAGES libavformat>=59 libavcodec libavutil libswscale)

# A driver without hardware. It is not installed: put its folder on LD_LIBRARY_PATH to try it.
add_library(simulated_driver MODULE io/acquisition/simulated_driver_plugin.cpp)
target_include_directories(simulated_driver PRIVATE ${PROJECT_SOURCE_DIR})
set_target_properties(simulated_driver PROPERTIES OUTPUT_NAME ovra LIBRARY_OUTPUT_DIRECTORY simulator)
add_dependencies(zr_engines simulated_driver)
