include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

target_include_directories(zirk INTERFACE $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
install(TARGETS zirk EXPORT zirk LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} FILES_MATCHING PATTERN "*.h" PATTERN "*.hpp")
install(EXPORT zirk NAMESPACE zirk:: FILE zirk-config.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/zirk)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/zirk-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/zirk-config-version.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/zirk)
