# How all code of query libraries is compiled.
function(quirn_query_part target)
  target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-fmax-errors=3>) # others mostly follow from these
  target_link_libraries(${target} PRIVATE quirn) # one copy of the platform in a process
  set_target_properties(${target} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON
                        POSITION_INDEPENDENT_CODE ON)
  target_compile_options(${target} PRIVATE
    $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>) # else it could never be unloaded
  target_compile_options(${target} PRIVATE -Wno-error) # its author may be in the middle of something
  # Functions that override nothing, because of a slightly different type. clang also lists right ones.
  target_compile_options(${target} PRIVATE $<IF:$<CXX_COMPILER_ID:GNU>,-Woverloaded-virtual,-Wno-overloaded-virtual>)
endfunction()

# quirn_add_query_library(people [QUERY people.xml] SOURCES people.cpp [NAME name] [DATA file...] [MANIFEST type file...])
# A query library out of helpers written in C++. QUERY describes its graph, or else an XML file beside the source. Without
# one, the source lists the steps (QUIRN_QUERY). `ctest` then also checks the library. The query is called as the target
# is, unless it has a NAME.
function(quirn_add_query_library target)
  cmake_parse_arguments(Q "" "QUERY;NAME" "SOURCES;DATA;MANIFEST" ${ARGN})
  if(NOT Q_NAME)
    set(Q_NAME ${target})
  endif()
  set(dir ${CMAKE_CURRENT_BINARY_DIR}/${target}.query)
  set(manifest_files ${Q_MANIFEST})
  set(is_type TRUE)
  foreach(entry ${Q_MANIFEST})
    if(is_type)
      list(REMOVE_ITEM manifest_files ${entry})
      set(is_type FALSE)
    else()
      set(is_type TRUE)
    endif()
  endforeach()

  set(object)
  set(code)
  if(NOT Q_QUERY) # what the compiler makes of the source has the description, unless there is an XML file beside it
    cmake_path(ABSOLUTE_PATH Q_SOURCES OUTPUT_VARIABLE Q_QUERY)
    cmake_path(REPLACE_EXTENSION Q_QUERY LAST_ONLY xml OUTPUT_VARIABLE beside)
    if(EXISTS ${beside})
      list(APPEND manifest_files ${beside})
    endif()
    add_library(${target}.steps OBJECT ${Q_SOURCES})
    quirn_query_part(${target}.steps)
    quirn_precompiled(${target}.steps query)
    foreach(property INCLUDE_DIRECTORIES COMPILE_DEFINITIONS COMPILE_OPTIONS) # which its author may have given to the query
      set_property(TARGET ${target}.steps APPEND PROPERTY ${property} $<TARGET_PROPERTY:${target},${property}>)
    endforeach()
    set(launcher ${PROJECT_SOURCE_DIR}/platform/loader/tools/compile-query ${CMAKE_CXX_COMPILER_LAUNCHER})
    set_target_properties(${target}.steps PROPERTIES CXX_COMPILER_LAUNCHER "${launcher}" PCH_WARN_INVALID OFF)
    set(object $<TARGET_OBJECTS:${target}.steps>)
    set(Q_SOURCES ${object})
    set(code ${object}.code)
  endif()
  add_custom_command(OUTPUT ${dir}/resources.cpp
    COMMAND quirnembed --name ${Q_NAME} --out ${dir} --query ${Q_QUERY} --object ${object} --sources ${code}
            --engine ${PROJECT_SOURCE_DIR} --data ${Q_DATA} --manifest ${Q_MANIFEST}
    DEPENDS quirnembed ${Q_QUERY} ${object} ${Q_DATA} ${manifest_files}
    WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
  add_library(${target} MODULE ${Q_SOURCES} ${dir}/resources.cpp)
  set_target_properties(${target} PROPERTIES PREFIX lib OUTPUT_NAME ${Q_NAME} DEFINE_SYMBOL "")
  quirn_query_part(${target})
  target_link_options(${target} PRIVATE -Wl,-Bsymbolic)     # its own symbols first
  if(NOT QUIRN_SANITIZE)                                    # sanitizers leave theirs to the program
    target_link_options(${target} PRIVATE -Wl,-z,defs)
  endif()

  if(BUILD_TESTING)
    add_test(NAME query.${target} COMMAND quirncheck_program $<TARGET_FILE:${target}>)
    set_tests_properties(query.${target} PROPERTIES TIMEOUT 120 LABELS query)
  endif()
endfunction()
