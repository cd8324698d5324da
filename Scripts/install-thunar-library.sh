#!/usr/bin/env bash
# Puts the library that adds our menu to Thunar where Thunar looks for it.
set -eu

library=$1
target=$(pkg-config --variable=extensionsdir thunarx-3)/$(basename "$library")
if cmp -s "$library" "$target"; then
    exit
fi

administrator=()
[ "$(id -u)" = 0 ] || administrator=(sudo)
# Thunar loads whatever ends in .so, and a running one still uses the old file.
"${administrator[@]}" install -D -m 644 "$library" "$target.new"
"${administrator[@]}" mv "$target.new" "$target"
