#!/usr/bin/env bash
# Runs a command on a virtual desktop with a session bus of its own.
set -eu

runtime=$(mktemp -d)
chmod 700 "$runtime"
mkfifo "$runtime/ready"
Xvfb -displayfd 3 -screen 0 1280x800x24 -nolisten tcp 3>"$runtime/ready" >/dev/null 2>&1 &
server=$!
trap 'kill "$server" 2>/dev/null; wait "$server" 2>/dev/null || true; rm -rf "$runtime"' EXIT
read -r display <"$runtime/ready"

unset WAYLAND_DISPLAY
export DISPLAY=":$display" XDG_RUNTIME_DIR="$runtime"
status=0
dbus-run-session -- bash -c '
    openbox >/dev/null 2>&1 &
    manager=$!
    "$@"
    status=$?
    kill "$manager" 2>/dev/null
    exit "$status"' desktop "$@" || status=$?
exit "$status"
