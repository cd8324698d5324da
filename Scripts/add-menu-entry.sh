#!/usr/bin/env bash
# Puts the copy that `./run` has built into the applications menu, unless one is installed.
set -eu
cd "$(dirname "$0")/.."

name=net.brenlow.Tevolta.pro
[ ! -e "/usr/local/share/applications/$name.desktop" ] || exit 0
applications=${XDG_DATA_HOME:-$HOME/.local/share}/applications
entry=$(<"build/release/$name.desktop")
mkdir -p "$applications"
printf '%s\n' "${entry//"/opt/$name"/"$PWD/build/release"}" >"$applications/$name.desktop"
