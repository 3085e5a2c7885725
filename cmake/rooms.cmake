# Builds a static library and a test program for each room. Both take all sources in their folders, so that a new file
# needs no change here.
set(ROOMS "" CACHE INTERNAL "")

add_library(project_warnings INTERFACE)
target_compile_options(project_warnings INTERFACE -Wall -Wextra)

# Linked into tests, hosts and companions. Tells the thread sanitizer what it has to know about Qt, if that is used.
add_library(program INTERFACE)
target_link_libraries(program INTERFACE project_warnings)
if(SANITIZE STREQUAL "thread")
  target_sources(program INTERFACE ${PROJECT_SOURCE_DIR}/cmake/qt_under_tsan.cpp)
endif()

function(room name)
  cmake_parse_arguments(ARG "" "DIR" "HEADERS;LIBS" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${ARG_DIR}/*.cpp ${ARG_DIR}/*.h)
  foreach(dir ${ARG_HEADERS})
    file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${dir}/*.h)
    list(APPEND sources ${headers})
  endforeach()
  set(compiled ${sources})
  list(FILTER compiled INCLUDE REGEX "\\.cpp$")
  if(NOT compiled)
    return()
  endif()
  # This file changes when the room gets a new source. That makes CMake run moc for it, which would otherwise only look
  # at the sources of the last build.
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/${name}_files.h CONTENT "/* ${sources} */\n")
  add_library(${name} STATIC ${sources} ${CMAKE_BINARY_DIR}/${name}_files.h)
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/cloud/include)
  target_compile_definitions(${name} PUBLIC CLOUD_INSIDE)  # see base/api.h
  target_link_libraries(${name} PUBLIC ${ROOMS} ${ARG_LIBS} Threads::Threads ${CMAKE_DL_LIBS} PRIVATE project_warnings)
  set(ROOMS ${name} ${ROOMS} CACHE INTERNAL "")
endfunction()

# Builds the shared library from all objects of all rooms. Without --whole-archive the linker would leave them out,
# because it only takes what is needed in the library itself. But hosts need them.
function(whole_library name)
  if(NOT EXISTS ${CMAKE_BINARY_DIR}/${name}_anchor.cpp)  # writing it again would link everything again
    file(WRITE ${CMAKE_BINARY_DIR}/${name}_anchor.cpp "")
  endif()
  add_library(${name} SHARED ${CMAKE_BINARY_DIR}/${name}_anchor.cpp)
  set(archives "")
  foreach(room ${ROOMS})
    list(APPEND archives $<TARGET_FILE:${room}>)
  endforeach()
  target_link_options(${name} PRIVATE -Wl,--whole-archive ${archives} -Wl,--no-whole-archive
                      -Wl,--dynamic-list=${PROJECT_SOURCE_DIR}/cmake/sharedwithhost.list)
  if(NOT SANITIZE)  # report undefined functions here, not when a host is linked
    target_link_options(${name} PRIVATE -Wl,-z,defs)
  endif()
  set_target_properties(${name} PROPERTIES AUTOMOC OFF LINK_DEPENDS "${archives}"
                                           VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
  target_compile_features(${name} PUBLIC cxx_std_17)  # also for hosts
  target_link_libraries(${name} PRIVATE ${ROOMS} PUBLIC Qt5::Core Qt5::Network Qt5::Xml)
  target_include_directories(${name} PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}>
                                            $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/cloud/include>)
endfunction()

# Tests that take minutes are divided into this many parts, which run at the same time and begin before other tests.
set(PARTS_facade 8)
set(PARTS_host 4)
# These take nine tenths of the time. "./run test -LE slow" leaves them out.
set(SLOW_TESTS disk facade host mount package)
function(run_in_parts name)
  set(parts ${PARTS_${name}})
  if(NOT parts)
    set(parts 1)
  endif()
  foreach(part RANGE 1 ${parts})
    math(EXPR index "${part} - 1")
    add_test(NAME ${name}_${part} COMMAND test_${name})
    # The time limit is so long because a test with a sanitizer on a busy machine takes ten times as long as usual.
    set_tests_properties(${name}_${part} PROPERTIES TIMEOUT 1800 COST ${parts}
                         ENVIRONMENT "GTEST_TOTAL_SHARDS=${parts};GTEST_SHARD_INDEX=${index}")
    if(name IN_LIST SLOW_TESTS)
      set_tests_properties(${name}_${part} PROPERTIES LABELS slow)
    endif()
  endforeach()
endfunction()

# Builds the program test_NAME from tests/NAME/*.cpp. It is linked to the room of that name and to those that this room may
# use, or to all rooms if none has the name. These tests need more:
set(TESTS_WITH_SERVICE account disk facade mount net package skin transfer)
set(TESTS_WITH_COMPANIONS companion host links mount wiring)
set(TESTS_WITH_WIRING facade wiring)  # all rooms, connected by connectRooms() as in the library

function(room_tests)
  find_package(GTest REQUIRED)
  file(GLOB dirs LIST_DIRECTORIES true CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/*)
  foreach(dir ${dirs})
    get_filename_component(name ${dir} NAME)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${dir}/*.cpp ${dir}/*.h)
    if(NOT IS_DIRECTORY ${dir} OR NOT sources)
      continue()
    endif()
    add_executable(test_${name} ${sources})
    if(name IN_LIST ROOMS AND NOT name STREQUAL platform)  # platform can't use the log
      target_sources(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/logtoconsole.cpp)
    endif()
    target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/cloud/include)
    if(TARGET ${name})
      target_link_libraries(test_${name} PRIVATE ${name})
    else()
      target_link_libraries(test_${name} PRIVATE ${ROOMS})
    endif()
    if(name IN_LIST TESTS_WITH_WIRING)
      target_link_libraries(test_${name} PRIVATE wiring)
    endif()
    if(name IN_LIST TESTS_WITH_SERVICE)
      target_link_libraries(test_${name} PRIVATE service)
    endif()
    if(name IN_LIST TESTS_WITH_COMPANIONS)
      target_link_libraries(test_${name} PRIVATE companion)
      add_dependencies(test_${name} companions)
    endif()
    target_link_libraries(test_${name} PRIVATE GTest::gtest GTest::gmock GTest::gtest_main CURL::libcurl program)
    run_in_parts(${name})
  endforeach()
endfunction()
