#!/usr/bin/env bash
# build.sh PRESET [TARGET…]: installs what is missing and builds, everything without a target.
set -eu
cd "$(dirname "$0")/.."
preset=$1
shift

tests=
[ "$preset" = release ] || tests=$(cat Scripts/test-packages.txt)
Scripts/install-packages.sh $tests
mkdir -p build
cmake --preset "$preset" >build/configure.log 2>&1 || { cat build/configure.log; exit 1; }
cmake --build "build/$preset" --target "${@:-all}"
