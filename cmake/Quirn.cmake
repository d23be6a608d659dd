# How the rooms of the house are built. Sources are found by folder, so a new file needs no line here.

# What most files read, compiled once: quirn_precompiled(TARGET KIND), KIND library, program or query. With
# -DQUIRN_PRECOMPILED=OFF each file has to include all that it uses.
option(QUIRN_PRECOMPILED "Compile the most used headers once" ON)
function(quirn_precompiled target kind)
  if(NOT QUIRN_PRECOMPILED)
    return()
  endif()
  if(NOT TARGET precompiled_${kind})
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/precompiled/${kind}.cpp CONTENT "\n") # keeps its time
    set(headers <condition_variable> <functional> <map> <string> <vector> <platform/core/containers.h>
      <platform/core/clock.h> <platform/threads/lock.h> <platform/observe/log.h> <platform/tree/tree.h>)
    if(kind STREQUAL "library")
      add_library(precompiled_${kind} STATIC ${CMAKE_BINARY_DIR}/precompiled/${kind}.cpp)
    elseif(kind STREQUAL "query")
      add_library(precompiled_${kind} OBJECT ${CMAKE_BINARY_DIR}/precompiled/${kind}.cpp)
      quirn_query_part(precompiled_${kind})
      set(headers <querylib.h>)
    else()
      add_executable(precompiled_${kind} ${CMAKE_BINARY_DIR}/precompiled/${kind}.cpp)
      target_link_libraries(precompiled_${kind} PRIVATE GTest::gmock GTest::gtest_main)
      list(APPEND headers <gmock/gmock.h>)
    endif()
    target_precompile_headers(precompiled_${kind} PRIVATE ${headers})
  endif()
  target_precompile_headers(${target} REUSE_FROM precompiled_${kind})
endfunction()

# quirn_platform_library(core USES threads tree LINK OpenSSL::Crypto)
# One static library for each folder of platform/. USES names the platform libraries it may call.
function(quirn_platform_library name)
  cmake_parse_arguments(P "" "" "USES;LINK" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
  list(TRANSFORM P_USES PREPEND quirn_)
  if(sources)
    add_library(quirn_${name} STATIC ${sources})
    set_target_properties(quirn_${name} PROPERTIES UNITY_BUILD ${QUIRN_UNITY})
    quirn_precompiled(quirn_${name} library)
    target_link_libraries(quirn_${name} PUBLIC ${P_USES} PRIVATE ${P_LINK})
    set_property(GLOBAL APPEND PROPERTY QUIRN_PLATFORM quirn_${name})
  else()
    add_library(quirn_${name} INTERFACE)
    target_link_libraries(quirn_${name} INTERFACE ${P_USES})
  endif()
endfunction()

# How long a test may take, in seconds. With a sanitizer on a busy machine, some need five minutes.
set(quirn_test_limit 300)
if(QUIRN_SANITIZE)
  set(quirn_test_limit 900)
endif()

# quirn_tests(core quirn_core): the tests in tests/core, as one program that uses the given libraries.
function(quirn_tests name)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
  if(sources)
    add_executable(test_${name} ${sources} ${PROJECT_SOURCE_DIR}/tests/thrown.cpp)
    set_target_properties(test_${name} PROPERTIES UNITY_BUILD ${QUIRN_UNITY})
    target_link_libraries(test_${name} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
    quirn_precompiled(test_${name} program)
    gtest_discover_tests(test_${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 TEST_PREFIX ${name}.
                         PROPERTIES TIMEOUT ${quirn_test_limit} LABELS ${name})
  endif()
endfunction()
