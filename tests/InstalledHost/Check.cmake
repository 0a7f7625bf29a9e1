# Installs the library from its build folder LIBRARY, moves it, and builds and runs hosts against the copy: with CMake,
# and the README's first program as the README says. SOURCE is this project.
set(WORK "${LIBRARY}/tests/Installed for Jörg")  # a path that has to be quoted
file(REMOVE_RECURSE ${WORK})

function(run)
  execute_process(COMMAND ${ARGN} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

run(${CMAKE_COMMAND} --install ${LIBRARY} --prefix ${WORK}/installed)
file(RENAME ${WORK}/installed ${WORK}/moved)

set(CONFIGURE ${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -D CMAKE_CXX_COMPILER=${COMPILER})
run(${CONFIGURE} -B ${WORK}/build -D CMAKE_PREFIX_PATH=${WORK}/moved)
run(${CMAKE_COMMAND} --build ${WORK}/build)
run(${WORK}/build/Host)
run(${WORK}/build/Client)

file(READ ${SOURCE}/README.md README)
string(FIND "${README}" "```cpp\n" BEGIN)
math(EXPR BEGIN "${BEGIN} + 7")
string(SUBSTRING "${README}" ${BEGIN} -1 PROGRAM)
string(FIND "${PROGRAM}" "```" END)
string(SUBSTRING "${PROGRAM}" 0 ${END} PROGRAM)
file(WRITE ${WORK}/main.cpp "${PROGRAM}")
string(REGEX MATCH "\n    (eval [^\n]+)" LINE "${README}")
file(GLOB_RECURSE PC_FILE ${WORK}/moved/TYVDynamics.pc)
cmake_path(GET PC_FILE PARENT_PATH PC_FOLDER)
execute_process(COMMAND ${CMAKE_COMMAND} -E env PKG_CONFIG_PATH=${PC_FOLDER} sh -c "${CMAKE_MATCH_1} && ./main"
                WORKING_DIRECTORY ${WORK} OUTPUT_VARIABLE OUTPUT COMMAND_ERROR_IS_FATAL ANY)
# It lands after 0.43 s, and once more after 0.86 s, with half the speed each time.
if(NOT OUTPUT MATCHES "at a height of 0.15 m")
  message(FATAL_ERROR "The README's first program says: ${OUTPUT}")
endif()

# A project that takes the library in, and knows no build type, gets an optimised one.
run(${CONFIGURE} -B ${WORK}/added -D LIBRARY_SOURCE=${SOURCE} -D CMAKE_EXPORT_COMPILE_COMMANDS=ON)
file(STRINGS ${WORK}/added/compile_commands.json FLAGS REGEX "command.*VEQDynSolver.cpp.o" ENCODING UTF-8)
if(NOT FLAGS MATCHES " -O[23] ")
  message(FATAL_ERROR "Compiled without optimisation: ${FLAGS}")
endif()
