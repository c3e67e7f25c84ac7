include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS zirk EXPORT zirk LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} FILES_MATCHING PATTERN "*.h" PATTERN "*.hpp")
install(EXPORT zirk NAMESPACE zirk:: FILE zirk-config.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/zirk)
write_basic_package_version_file(${CMAKE_BINARY_DIR}/zirk-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/zirk-config-version.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/zirk)
