# cmake -D ROOT=DIRECTORY -D HEADER=FILE -D UNSHARED=FILE... -D COMPILER=g++ -D OUT=FILE.cpp -P HeaderStamp.cmake
# Writes the stamp of a header and of all that it includes, and beside it, for Ninja, which files these are. Comments,
# blanks and the text of the headers in UNSHARED do not count.
cmake_minimum_required(VERSION 3.25)
set(left ${HEADER})
while(left)
  list(POP_FRONT left header)
  if(header IN_LIST seen)
    continue()
  endif()
  list(APPEND seen ${header})
  string(APPEND files " ${ROOT}/${header}")
  file(STRINGS ${ROOT}/${header} includes REGEX "^#include \"")
  list(TRANSFORM includes REPLACE "^#include \"(.*)\".*" "\\1")
  list(APPEND left ${includes})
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
set(text "#include \"platform/loader/headerstamp.h\"\n\nconst char *const headerStamp = \"${stamp}\";\n")
file(WRITE ${OUT} "${text}")
file(WRITE ${OUT}.d "${OUT}:${files}\n")
