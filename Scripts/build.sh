#!/usr/bin/env bash
# Installs what is missing and builds everything.
set -eu
cd "$(dirname "$0")/.."

Scripts/install-packages.sh
mkdir -p build
cmake --preset dev >build/configure.log 2>&1 || { cat build/configure.log; exit 1; }
cmake --build build/dev
