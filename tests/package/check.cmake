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
