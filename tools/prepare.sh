# Functions for ./run, ./test and bench/run: they install missing packages on a Debian machine, and build a preset.

packages="g++ cmake ninja-build mold libssl-dev libxxhash-dev libdeflate-dev libre2-dev libexpat1-dev rapidjson-dev
  libyaml-cpp-dev liblz4-dev libjemalloc-dev libsqlite3-dev libpq-dev libcurl4-openssl-dev libicu-dev libgtest-dev libgmock-dev unicode-data iso-codes"

# Letters, orders and messages are the same for all users.
unset "${!LC_@}" LANGUAGE
export LANG=C.UTF-8

say() { printf '%s\n' "$*" >&2; }

# install_missing [PACKAGE...]: installs these packages and those above
install_missing() {
  command -v dpkg-query >/dev/null || { say "This is not a Debian machine. Install these packages by hand: $(echo $packages "$@")"; return; }
  local there missing=""
  there=" $(dpkg-query -W -f='${Package}:${db:Status-Status} ' $packages "$@" 2>/dev/null)" || true # some are unknown
  for package in $packages "$@"; do
    [[ $there == *" $package:installed "* ]] || missing="$missing $package"
  done
  [ -z "$missing" ] && return
  say "Installing$missing"
  rm -f build/*/CMakePresets.json # so that CMake looks for the packages
  local root=""
  if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || { say "Cannot install without root rights. Run as root: apt-get install$missing"; exit 1; }
    root=sudo
  fi
  local log; log=$(mktemp)
  # A new machine installs its own updates for some minutes. apt-get waits for them when it installs, but not here.
  for _ in {1..60}; do
    $root apt-get update >"$log" 2>&1 </dev/null && break
    grep -q /lists/lock "$log" || break
    sleep 10
  done
  if ! DEBIAN_FRONTEND=noninteractive $root apt-get -o DPkg::Lock::Timeout=600 install -y --no-install-recommends $missing >>"$log" 2>&1 </dev/null; then
    tail -n 5 "$log" >&2
    say "Could not install$missing. The full output is in $log"
    exit 1
  fi
  rm -f "$log"
}

# Shows the progress of a build from the output of ninja. A terminal gets one line that changes, and a file gets a line
# for each tenth.
show_progress() {
  local line tenth=0 shown=""
  while IFS= read -r line; do
    [[ $line =~ ^\[([0-9]+)/([0-9]+)\] && $line != *"] Re-"* ]] || continue # ninja begins with files of its own
    local step=${BASH_REMATCH[1]} all=${BASH_REMATCH[2]}
    if [ -t 2 ]; then
      printf '\r  %d of %d' "$step" "$all"
      shown=1
    elif ((10 * step / all > tenth)); then
      tenth=$((10 * step / all))
      echo "  $step of $all"
    fi
  done
  [ -z "$shown" ] || printf '\r                    \r'
} >&2

# The build itself notices changes in all other files.
configure() {
  local used=build/$1/CMakePresets.json
  cmp -s CMakePresets.json "$used" || { cmake --preset "$1" && cp CMakePresets.json "$used"; }
}

# find_sources ACTION...: calls find for all files that are built
find_sources() {
  find -L CMakeLists.txt bench cmake kzn kzncache launcher platform queries tests -type f -not -path 'queries/*/*/*.xml' \
    -regex '.*\(\.\(cpp\|h[a-z]*\|inc\|xml\|cmake\|ld\)\|/CMakeLists.txt\)' "$@" 2>/dev/null || true # some are gone
}

# Ninja goes by times, but a file that is put back has its old one. So a file whose content has changed since the last
# build gets a newer time, unless it has one.
touch_replaced() {
  local seen=build/$1/sources log=build/$1/.ninja_log file
  [ -e "$seen" ] || log= # the last build was not ours, and nobody knows what it has seen
  touch "$seen"
  find_sources -exec cksum {} + | sort -u -k3 - "$seen" >"$seen.new" || exit 2 # what cannot be read keeps its earlier sum
  grep -vxFf "$seen" "$seen.new" | cut -d' ' -f3- | while IFS= read -r file; do
    [ "$file" -nt "$log" ] || touch -c -d "@$(($(stat -c %Y "$log") + 1))" "$file"
  done
  mv "$seen.new" "$seen"
  touch "$seen"
}

# Prints what the compiler has said about queries that it could build. A variable may have the
# name of a global one, and the arguments of constructors mostly have those of the members that they fill. Helpers that
# call libraries need only one of the two functions queryOutputMeta.
show_warnings() {
  awk -v RS='(^|\n)\\[[0-9]+/[0-9]+\\] [^\n]*' '/queries\// && /warning: / && !/FAILED: /' "$1" |
    awk '/^$/ { place = ""; isUsual = 0 } # another query
      /^$|^(In file included| +from) / { next }
      /: (In|At) .*:$/ { place = $0; isConstructor = /: In constructor /; next }
      / warning: / { isUsual = /-Wshadow/ && (!/shadows a member/ || isConstructor) || /queryOutputMeta.* was hidden/ }
      isUsual { next }
      place { print place; place = "" }
      1' | head -n 60 >&2 || true
}

# Prints how many MB of memory are free. A container may have less than its machine; these are the files of both kinds.
free_memory() {
  local free limit used file
  free=$(awk '/^MemAvailable/ { print int($2 / 1024) }' /proc/meminfo)
  for file in /sys/fs/cgroup/memory.max /sys/fs/cgroup/memory/memory.limit_in_bytes; do
    limit=$(cat "$file" 2>/dev/null) && [ "$limit" != max ] || continue
    used=$(awk '/^(anon|total_rss) / { print $2 }' "${file%/*}/memory.stat")
    limit=$(((limit - used) / 1048576))
    [ "$limit" -gt "$free" ] || free=$limit
  done
  echo "$free"
}

# build PRESET [TARGET...]: shows the progress and, if the build fails, the errors
build() {
  local preset=$1; shift
  local log="build/$preset.log"
  mkdir -p build
  local cache=build/$preset/CMakeCache.txt # which names the folder that it was made for
  local home; home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$cache" 2>/dev/null) || home=.
  if ! [ "$home" -ef . ]; then
    if [ "$home/build/$preset" -ef "build/$preset" ]; then
      say "build/$preset belongs to the folder $home, because a link was copied. Remove the link, then start again"
      exit 2 # nothing may be built, or served, from there
    fi
    rm -r "build/$preset"
  fi
  say "Building ($preset)"
  mkdir -p "build/$preset"
  # Ninja starts two compilers more than there are processors, whatever memory they need.
  local each=800 fitting # MB
  case $preset in release) each=400 ;; asan) each=1100 ;; esac
  fitting=$(($(free_memory) / each))
  [ "$fitting" -gt $(($(nproc) + 1)) ] || local -x CMAKE_BUILD_PARALLEL_LEVEL=${CMAKE_BUILD_PARALLEL_LEVEL:-$((fitting > 0 ? fitting : 1))}
  local failed
  while
    touch_replaced "$preset"
    failed=
    { configure "$preset" && cmake --build --preset "$preset" ${1:+--target "$@"}; } 2>&1 | tee "$log" | show_progress || failed=1
    show_warnings "$log"
    # Parts may have been built before a change, and others after it. Only ./run publishes them. If two builds did this at
    # the same time, each would take the new times for changes.
    [ "$preset" = release ] && [ -n "$(find_sources -cnewer "build/$preset/sources" -print -exec touch -c {} +)" ]
  do
    say "Building again, because a source has changed meanwhile"
  done
  if [ -n "$failed" ]; then
    grep -E -A8 'error:|FAILED|CMake Error' "$log" | grep -vE '^cd .*/|^/[^:]*\+\+ |^In file included|^ +from |build\.ninja|^/.*cmake --regenerate|^--|^See also' | cat -s | head -n 60 >&2
    ! grep -qw Killed "$log" || say "The system has ended a compiler, because memory ran out. Stop other programs, then start again with one compiler at a time:
  CMAKE_BUILD_PARALLEL_LEVEL=1 $0"
    say "The build failed. The full output is in $log"
    exit 1
  fi
}
