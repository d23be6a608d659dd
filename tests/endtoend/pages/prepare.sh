# In place of tools/prepare.sh: takes the query libraries that were built with the tests, and compiles only others.
say() { printf '%s\n' "$*" >&2; }
install_missing() { :; }
build() {
  local source name folder library ready
  for source in queries/*/*.cpp; do
    name=$(basename "$source" .cpp) folder=$(dirname "$source")
    library=build/release/lib/lib$name.so
    if cmp -s "$source" "docs/queries/$name.cpp"; then
      ready=$BUILD/lib/tested/lib$name.so
    elif cmp -s "$source" "$PROJECT/$source"; then
      ready=$BUILD/lib/lib$name.so
    else
      [ "$library" -nt "$source" ] || compile "$source" "$name" || return 1
      continue
    fi
    cmp -s "$ready" "$library" || cp "$ready" "$library"
  done
}
compile() { # SOURCE NAME
  local made=build/$2
  mkdir -p "$made"
  cat "${1%/*}"/*.{h,cpp} >"$made/code" 2>/dev/null
  g++ -std=c++20 -O0 -g1 -fPIC -fvisibility=hidden -fno-gnu-unique -I"$PROJECT" -I"$PROJECT/platform/loader" -c "$1" -o "$made/query.o" &&
    "$BUILD/bin/quirnembed" --name "$2" --out "$made" --query "$1" --object "$made/query.o" --sources "$made/code" &&
    g++ -std=c++20 -fPIC -I"$PROJECT" -shared "$made/resources.cpp" "$made/query.o" -o "build/release/lib/lib$2.so"
}
