# tools/prepare.sh, but a build takes the query libraries that were built with the tests, and builds only others.
. "$PROJECT/tools/prepare.sh"
install_missing() { :; }
build() {
  local source name library ready others=()
  for source in queries/*/*.cpp; do
    name=$(basename "$source" .cpp) ready=
    library=build/release/lib/lib$name.so
    if cmp -s "$source" "docs/queries/$name.cpp"; then
      ready=$BUILD/lib/tested/lib$name.so
    elif cmp -s "$source" "$PROJECT/$source"; then
      ready=$BUILD/lib/lib$name.so
    else
      others+=("query_$name")
    fi
    [ -z "$ready" ] || cmp -s "$ready" "$library" || cp "$ready" "$library"
  done
  [ ${#others[@]} = 0 ] || {
    local folder=$MACHINE/build-${PWD##*/} # not in the project's folder, which the reader copies
    cmake -G Ninja -D CMAKE_CXX_FLAGS="-O0 -g1" -B "$folder" . && cmake --build "$folder" --target "${others[@]}"
  } >&2
}
