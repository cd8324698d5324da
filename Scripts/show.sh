#!/usr/bin/env bash
# Starts the application and a file manager on a virtual desktop and takes a picture of it.
set -eu
cd "$(dirname "$0")/.."

# Without a question for the panel's first start.
XFCE_PANEL_MIGRATE_DEFAULT=1 xfce4-panel >/dev/null 2>&1 &
"build/release/Tevolta Pro.app/Contents/Linux/Tevolta_Pro" "$@" &
application=$!
xdotool search --sync --onlyvisible --name 'Tevolta Pro' >/dev/null
xdotool search --sync --onlyvisible --class xfce4-panel >/dev/null

# Menus have icons on most desktops, but not by default.
mkdir -p "$XDG_CONFIG_HOME/gtk-3.0"
printf '[Settings]\ngtk-menu-images=1\n' >"$XDG_CONFIG_HOME/gtk-3.0/settings.ini"
thunar "$HOME" >/dev/null 2>&1 &
xdotool search --sync --onlyvisible --class Thunar >/dev/null
sleep 1
import -window root build/picture.png
echo "The desktop: $PWD/build/picture.png (Ctrl-C ends it)"
wait "$application"
