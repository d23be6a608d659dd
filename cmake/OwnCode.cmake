# cmake -D ROOT=DIRECTORY -D SOURCE=FILE.cpp -D COMPILER=g++ -D OUT=FILE -P OwnCode.cmake
# Writes what the compiler reads of a query and of its author's headers, without comments. The engine below ROOT and the
# system's headers are left out.
cmake_minimum_required(VERSION 3.25)
execute_process(
  COMMAND ${COMPILER} -w -std=c++20 -I${ROOT} -I${ROOT}/platform/loader -E -fdirectives-only ${SOURCE}
  COMMAND awk -v "root=\"${ROOT}/" [[
    /^ *# [0-9]+ "/ { own = !/ "<| "\/usr\/|" [12 ]*3/ && !index($0, root "platform/") && !index($0, root "kzn/"); next }
    own]]
  COMMAND ${COMPILER} -w -std=c++20 -x c++ -fpreprocessed -dD -E -P -
  OUTPUT_FILE ${OUT} COMMAND_ERROR_IS_FATAL ANY)
