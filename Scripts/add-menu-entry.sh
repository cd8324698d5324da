#!/usr/bin/env bash
# Puts the copy that `./run` has built into the applications menu, unless one is installed.
set -eu
cd "$(dirname "$0")/.."

name=net.brenlow.Tevolta.pro
[ ! -e "/usr/local/share/applications/$name.desktop" ] || exit 0
applications=${XDG_DATA_HOME:-$HOME/.local/share}/applications
folder=$PWD/build/release
# The command is read twice, as a value and as a command line; the picture behind it only once.
command=$(sed 's/[\\"`$]/\\&/g; s/\\/\\\\/g; s/%/%%/g' <<<"$folder")
entry=$(<"build/release/$name.desktop")
entry=${entry/"/opt/$name"/"$command"}
entry=${entry/"/opt/$name"/"${folder//\\/\\\\}"}
mkdir -p "$applications"
printf '%s\n' "$entry" >"$applications/$name.desktop"
