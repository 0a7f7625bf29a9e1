include(${CMAKE_CURRENT_LIST_DIR}/TYVDynamicsTargets.cmake)
