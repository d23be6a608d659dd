# cmake -D ROOT=DIRECTORY -D HEADER=FILE -D UNSHARED=FILE... [-D SAME=STAMP,OLDER_STAMP] -D COMPILER=g++ -D OUT=FILE.cpp
#       -P HeaderStamp.cmake
# Writes the stamp of a header and of all that it includes, and beside it, for Ninja, which files these are. Comments,
# blanks and the text of those in UNSHARED do not count. Paths are those below ROOT, or beside the file that includes
# them. The first stamp of SAME is replaced by the second one.
cmake_minimum_required(VERSION 3.25)
set(left ${HEADER})
while(left)
  list(POP_FRONT left header)
  if(header IN_LIST seen)
    continue()
  endif()
  list(APPEND seen ${header})
  string(REPLACE " " "\\ " file "${ROOT}/${header}") # as Ninja reads names
  string(APPEND files " ${file}")
  file(STRINGS ${ROOT}/${header} includes REGEX "^#include \"")
  cmake_path(GET header PARENT_PATH folder)
  foreach(include ${includes})
    string(REGEX REPLACE "^#include \"(.*)\".*" "\\1" include "${include}")
    cmake_path(APPEND folder "${include}" OUTPUT_VARIABLE beside)
    cmake_path(NORMAL_PATH beside)
    if(EXISTS ${ROOT}/${beside})
      set(include ${beside})
    endif()
    list(APPEND left ${include})
  endforeach()
  if(NOT header IN_LIST UNSHARED)
    list(APPEND shared ${ROOT}/${header})
  endif()
endwhile()
# As if the text had been preprocessed: only comments go, macros and includes stay.
execute_process(COMMAND cat ${shared} COMMAND ${COMPILER} -w -x c++ -std=c++20 -fpreprocessed -dD -E -P -
                OUTPUT_VARIABLE code COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE "[ \t\r\n]+" "" code "${code}")
string(SHA256 stamp "${code}")
string(SUBSTRING ${stamp} 0 16 stamp)
if(SAME MATCHES "^${stamp},(.*)")
  set(stamp ${CMAKE_MATCH_1})
endif()
set(text "#include \"platform/loader/headerstamp.h\"\n\nconst char *const headerStamp = \"${stamp}\";\n")
file(WRITE ${OUT} "${text}")
string(REPLACE " " "\\ " target "${OUT}")
file(WRITE ${OUT}.d "${target}:${files}\n")
