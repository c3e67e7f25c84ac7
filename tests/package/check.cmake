# Installs the build in BUILD, and builds and runs a host that finds the engine as a package.
set(work ${BUILD}/package)
file(REMOVE_RECURSE ${work})
foreach(step
    "${CMAKE_COMMAND};--install;${BUILD};--prefix;${work}/installed"
    "${CMAKE_COMMAND};-G;${GENERATOR};-S;${CMAKE_CURRENT_LIST_DIR};-B;${work}/host;-DCMAKE_PREFIX_PATH=${work}/installed"
    "${CMAKE_COMMAND};--build;${work}/host"
    "${work}/host/host")
    execute_process(COMMAND ${step} OUTPUT_VARIABLE output ERROR_VARIABLE output RESULT_VARIABLE result)
    if(result)
        message(FATAL_ERROR "${step}\n${output}")
    endif()
endforeach()

# Inside a game's own build: the engine alone, and its headers where that game installs them.
file(MAKE_DIRECTORY ${work}/game)
file(WRITE ${work}/game/CMakeLists.txt "cmake_minimum_required(VERSION 3.25)
project(game LANGUAGES C CXX)
add_subdirectory(${CMAKE_CURRENT_LIST_DIR}/../.. zirk)
")
execute_process(COMMAND ${CMAKE_COMMAND} -G ${GENERATOR} -S ${work}/game -B ${work}/game/build
        -DCMAKE_INSTALL_INCLUDEDIR=include/zirk-2 OUTPUT_VARIABLE output ERROR_VARIABLE output RESULT_VARIABLE result)
file(GLOB_RECURSE parts RELATIVE ${work}/game/build/zirk ${work}/game/build/zirk/cmake_install.cmake
    ${work}/game/build/zirk/*/cmake_install.cmake)
file(GLOB_RECURSE config ${work}/game/build/zirk/CMakeFiles/Export/*/zirk-config.cmake)
file(STRINGS "${config}" folder REGEX "INTERFACE_INCLUDE_DIRECTORIES.*/include/zirk-2\"")
if(result OR NOT parts STREQUAL "cmake_install.cmake" OR NOT folder)
    message(FATAL_ERROR "A game that builds the engine gets '${parts}', headers in '${folder}'\n${output}")
endif()
