#!/usr/bin/env bash
# build.sh PRESET [TARGET…]: installs what is missing and builds, everything without a target.
set -eu
cd "$(dirname "$0")/.."
preset=$1
shift

tests=
[ "$*" = Bundle ] || tests=$(cat Scripts/test-packages.txt)
Scripts/install-packages.sh $tests
mkdir -p build
# CMake refuses to go on in a folder that was moved or copied, so it begins anew there with the same
# settings.
options=()
cache=build/$preset/CMakeCache.txt
if [ -e "$cache" ] && ! [ "$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$cache")" -ef . ]; then
    mapfile -t options < <(sed -n 's/^TEVOLTA_/-D&/p' "$cache")
    options+=(--fresh)
fi
cmake --preset "$preset" "${options[@]}" >build/configure.log 2>&1 ||
    { cat build/configure.log; exit 1; }
cmake --build "build/$preset" --target "${@:-all}"
