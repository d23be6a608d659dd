# How all code of query libraries is compiled.
function(quirn_query_part target)
  target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-fmax-errors=3>) # others mostly follow from these
  target_link_libraries(${target} PRIVATE quirn) # one copy of the platform in a process
  set_target_properties(${target} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON
                        POSITION_INDEPENDENT_CODE ON)
  target_compile_options(${target} PRIVATE
    $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>) # else it could never be unloaded
  target_compile_options(${target} PRIVATE -Wno-error)       # its author may be in the middle of something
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

  # What writes data tells by this whether it would write the same again, whatever becomes of the engine.
  set(stamp)
  if(target MATCHES "_data$")
    set(stamp ${dir}/sources.stamp)
    set(own)
    foreach(source ${Q_SOURCES})
      cmake_path(ABSOLUTE_PATH source)
      cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
      list(APPEND own ${source})
    endforeach()
    add_custom_command(OUTPUT ${stamp} DEPFILE ${stamp}.d
      COMMAND ${CMAKE_COMMAND} -D ROOT=${PROJECT_SOURCE_DIR} "-DHEADER=${own}" "-DOMIT=^(platform|kzn)/"
              -D COMPILER=${QUIRN_PREPROCESSOR} -D OUT=${stamp} -P ${PROJECT_SOURCE_DIR}/cmake/HeaderStamp.cmake
      DEPENDS ${PROJECT_SOURCE_DIR}/cmake/HeaderStamp.cmake VERBATIM)
  endif()

  set(object)
  if(NOT Q_QUERY)
    string(REGEX REPLACE "\\.cpp$" ".xml" description "${Q_SOURCES}")
    cmake_path(ABSOLUTE_PATH description OUTPUT_VARIABLE place)
    if(EXISTS ${place})
      set(Q_QUERY ${description})
    else() # what the compiler makes of the source has the description
      set(Q_QUERY ${Q_SOURCES})
      add_library(${target}.steps OBJECT ${Q_SOURCES})
      quirn_query_part(${target}.steps)
      quirn_precompiled(${target}.steps query)
      set(object $<TARGET_OBJECTS:${target}.steps>)
      set(Q_SOURCES ${object})
    endif()
  endif()
  add_custom_command(OUTPUT ${dir}/resources.cpp
    COMMAND quirnembed --name ${Q_NAME} --out ${dir} --query ${Q_QUERY} --object ${object} --sources ${stamp}
            --data ${Q_DATA} --manifest ${Q_MANIFEST}
    DEPENDS quirnembed ${Q_QUERY} ${object} ${stamp} ${Q_DATA} ${manifest_files}
    WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
  add_library(${target} MODULE ${Q_SOURCES} ${dir}/resources.cpp)
  set_target_properties(${target} PROPERTIES PREFIX lib OUTPUT_NAME ${Q_NAME} DEFINE_SYMBOL "")
  quirn_query_part(${target})
  quirn_precompiled(${target} query)
  set_source_files_properties(${dir}/resources.cpp PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
  target_link_options(${target} PRIVATE -Wl,-Bsymbolic)     # its own symbols first
  if(NOT QUIRN_SANITIZE)                                    # sanitizers leave theirs to the program
    target_link_options(${target} PRIVATE -Wl,-z,defs)
  endif()

  if(BUILD_TESTING)
    add_test(NAME query.${target} COMMAND quirncheck_program $<TARGET_FILE:${target}>)
    set_tests_properties(query.${target} PROPERTIES TIMEOUT 120 LABELS query)
  endif()
endfunction()
