# The library, its headers, and the files by which find_package and pkg-config find them.

include(CMakePackageConfigHelpers)
set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/zrlumeno)
set(pkgconfig_dir ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

install(TARGETS zrlumeno EXPORT zrlumeno)
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/zrlumeno)

install(EXPORT zrlumeno NAMESPACE zrlumeno:: FILE zrlumeno-config.cmake DESTINATION ${package_dir})
write_basic_package_version_file(zrlumeno-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/zrlumeno-config-version.cmake DESTINATION ${package_dir})

# Paths relative to the file itself, so that `cmake --install --prefix` works.
file(RELATIVE_PATH pkgconfig_to_headers
     ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR}/zrlumeno)
file(CONFIGURE OUTPUT zrlumeno.pc @ONLY CONTENT [[
Name: zrlumeno
Description: @PROJECT_DESCRIPTION@
Version: @PROJECT_VERSION@
Cflags: -I${pcfiledir}/@pkgconfig_to_headers@
Libs: -L${pcfiledir}/.. -lzrlumeno
]])
install(FILES ${PROJECT_BINARY_DIR}/zrlumeno.pc DESTINATION ${pkgconfig_dir})
