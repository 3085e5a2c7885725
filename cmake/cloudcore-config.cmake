include(CMakeFindDependencyMacro)
find_dependency(Qt5 5.15 COMPONENTS Core Network Xml)
include(${CMAKE_CURRENT_LIST_DIR}/cloudcore-targets.cmake)
