# Installs the library from its build folder LIBRARY, moves it, and builds and runs hosts against the copy: with CMake
# and with pkg-config.
set(WORK ${LIBRARY}/tests/InstalledHost)
file(REMOVE_RECURSE ${WORK})

function(run)
  execute_process(COMMAND ${ARGN} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

run(${CMAKE_COMMAND} --install ${LIBRARY} --prefix ${WORK}/installed)
file(RENAME ${WORK}/installed ${WORK}/moved)

run(${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -B ${WORK}/build -D CMAKE_PREFIX_PATH=${WORK}/moved
    -D CMAKE_CXX_COMPILER=${COMPILER})
run(${CMAKE_COMMAND} --build ${WORK}/build)
run(${WORK}/build/Host)
run(${WORK}/build/Client)

file(GLOB_RECURSE PC_FILE ${WORK}/moved/TYVDynamics.pc)
execute_process(COMMAND pkg-config --cflags --libs ${PC_FILE} OUTPUT_VARIABLE FLAGS COMMAND_ERROR_IS_FATAL ANY)
separate_arguments(FLAGS UNIX_COMMAND ${FLAGS})
run(${COMPILER} -std=c++20 ${CMAKE_CURRENT_LIST_DIR}/Host.cpp -o ${WORK}/PkgConfigHost ${FLAGS})
file(GLOB_RECURSE SHARED_LIBRARY ${WORK}/moved/libTYVDynamics.so)
cmake_path(GET SHARED_LIBRARY PARENT_PATH LIBRARY_FOLDER)
run(${CMAKE_COMMAND} -E env LD_LIBRARY_PATH=${LIBRARY_FOLDER} ${WORK}/PkgConfigHost)
