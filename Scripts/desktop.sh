#!/usr/bin/env bash
# Runs a command on a virtual desktop with a session bus, settings, data and processes of its own.
set -eu

runtime=$(mktemp -d)
desktop="${VIRTUAL_DESKTOP-}$runtime"
mkdir -p "$runtime"/{cache,config,data,dbus-1/services}

# This desktop's file manager, whichever others the machine has.
printf '[Default Applications]\ninode/directory=thunar.desktop\n' >"$runtime/config/mimeapps.list"
printf '[D-BUS Service]\nName=org.freedesktop.FileManager1\nExec=/usr/bin/thunar --gapplication-service\n' \
    >"$runtime/dbus-1/services/org.freedesktop.FileManager1.service"
# Notifications would cover what a test clicks. Those that need them bring a service of their own.
printf '[D-BUS Service]\nName=org.freedesktop.Notifications\nExec=/bin/false\n' \
    >"$runtime/dbus-1/services/org.freedesktop.Notifications.service"

# On a busy machine the turning sign for "Loading" keeps Nautilus from loading: it is always drawn
# before anything else happens.
mkdir "$runtime/config/gtk-4.0"
printf '[Settings]\ngtk-enable-animations=0\n' >"$runtime/config/gtk-4.0/settings.ini"

# All that was started on this desktop and on those within it, services of the bus included.
processes() {
    grep -lsz "^VIRTUAL_DESKTOP=$desktop" /proc/[0-9]*/environ | cut -d/ -f3 || true
}

finish() {
    trap '' INT TERM
    # It would start the window manager again, perhaps on the next desktop with this number.
    kill "$keeper" 2>/dev/null || true
    # What looks for the processes is none of them.
    unset VIRTUAL_DESKTOP
    for signal in TERM KILL; do
        for _ in {1..20}; do
            left=$(processes)
            [ -n "$left" ] || break 2
            kill -s "$signal" $left 2>/dev/null || true
            sleep 0.1
        done
    done
    kill "$server" 2>/dev/null || true
    wait "$server" 2>/dev/null || true
    # The desktop's service for documents leaves its mount behind when it ends late.
    fusermount3 -uqz "$runtime/doc" 2>/dev/null || true
    rm -rf "$runtime" || true
}

mkfifo "$runtime/display" "$runtime/windows"
Xvfb -displayfd 3 -screen 0 1280x800x24 -nolisten tcp 3>"$runtime/display" >/dev/null 2>&1 &
server=$!
keeper=
trap finish EXIT
trap 'exit 130' INT
trap 'exit 143' TERM
read -r display <"$runtime/display"

unset WAYLAND_DISPLAY QT_QPA_PLATFORM
export DISPLAY=":$display" XDG_SESSION_TYPE=x11 XDG_RUNTIME_DIR="$runtime"
export VIRTUAL_DESKTOP="$desktop"
export XDG_CACHE_HOME="$runtime/cache" XDG_CONFIG_HOME="$runtime/config"
export XDG_DATA_HOME="$runtime/data"
export DBUS_SESSION_BUS_ADDRESS="unix:path=$runtime/bus"
dbus-daemon --session --fork --address="$DBUS_SESSION_BUS_ADDRESS" 2>/dev/null

# Openbox can crash when panels come and go. Without it no window would get the keys any more.
window_manager() {
    openbox --startup "cp /dev/null '$runtime/windows'" && return
    while [ -e "$runtime/windows" ] && ! openbox; do sleep 0.1; done
}

# A window that opens while the window manager is starting might never appear.
window_manager >/dev/null 2>&1 &
keeper=$!
read -r _ <"$runtime/windows" || true

# In the background, since a signal is heard only while the shell waits.
"$@" <&0 &
status=0
wait $! || status=$?
exit "$status"
