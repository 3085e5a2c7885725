# What "cmake --install BUILD" installs for hosts: the library, its headers and the files for find_package(cloudcore) and
# for "pkg-config cloudcore".
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/cloudcore)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/cloudcore)

install(TARGETS cloudcore EXPORT cloudcore LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
        INCLUDES DESTINATION ${headers})
install(EXPORT cloudcore NAMESPACE cloudcore:: FILE cloudcore-targets.cmake DESTINATION ${package})
write_basic_package_version_file(cloudcore-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/cloudcore-config.cmake ${CMAKE_CURRENT_BINARY_DIR}/cloudcore-config-version.cmake
        DESTINATION ${package})
# A relative path, so that the package can be moved. CMAKE_INSTALL_LIBDIR itself can be absolute.
file(RELATIVE_PATH to_headers ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR}/cloudcore)
configure_file(cmake/cloudcore.pc.in cloudcore.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/cloudcore.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
# The build prepares the headers, and not "cmake --install": "sudo cmake --install" would leave folders of root there.
add_custom_target(headers VERBATIM COMMAND ${CMAKE_COMMAND} -Dsource=${PROJECT_SOURCE_DIR}
                  -Dprepared=${CMAKE_CURRENT_BINARY_DIR}/headers -P ${PROJECT_SOURCE_DIR}/cmake/headers.cmake)
add_dependencies(cloudcore headers)
install(DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/headers/ DESTINATION ${headers})

# What tests/package needs. It installs the library and builds hosts with it, as other developers would.
add_library(package INTERFACE)
add_dependencies(package cloudcore)
target_link_libraries(package INTERFACE service)
target_compile_definitions(package INTERFACE CLOUD_BUILD="${CMAKE_BINARY_DIR}" CLOUD_SANITIZE="${SANITIZE}"
                                             CLOUD_SOURCE="${PROJECT_SOURCE_DIR}")
