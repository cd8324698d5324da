#!/usr/bin/env bash
# Starts the application on a virtual desktop and takes a picture of it.
set -eu
cd "$(dirname "$0")/.."

"build/dev/Tevolta Pro.app/Contents/Linux/Tevolta_Pro" "$@" &
application=$!
xdotool search --sync --onlyvisible --name 'Tevolta Pro' >/dev/null
sleep 1
import -window root build/picture.png
echo "The desktop: $PWD/build/picture.png (Ctrl-C ends it)"
wait "$application"
