#!/usr/bin/env bash
# install-menu-libraries.sh BUNDLE: puts the libraries that add our menu to the file managers where
# these look for them.
set -eu

administrator=()
[ "$(id -u)" = 0 ] || administrator=(sudo)

while read -r program package variable; do
    library="$1/Contents/Library/$program/tevolta-menu.so"
    target=$(pkg-config --variable="$variable" "$package")/$(basename "$library")
    if cmp -s "$library" "$target"; then
        continue
    fi
    echo "Adding the menu to $program"
    # File managers load whatever ends in .so, and a running one still uses the old file. Another copy
    # of this script may be at work.
    "${administrator[@]}" install -D -m 644 "$library" "$target.$$"
    "${administrator[@]}" mv "$target.$$" "$target"
done <<END
Thunar thunarx-3 extensionsdir
Nautilus libnautilus-extension-4 extensiondir
Nemo libnemo-extension extensiondir
Caja libcaja-extension extensiondir
END
