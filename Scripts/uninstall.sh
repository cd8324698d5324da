#!/usr/bin/env bash
# Takes away what `./run` and `cmake --install` have put outside this folder. It asks before the menus,
# plugins and settings of the person who starts it go, too.
set -eu
shopt -s nullglob
cd "$(dirname "$0")/.."

# With sudo, the person who called it is meant.
if [ "$(id -u)" = 0 ] && [ "${SUDO_UID:-0}" != 0 ]; then
    runtime=/run/user/$SUDO_UID
    exec sudo -H -u "#$SUDO_UID" XDG_RUNTIME_DIR="$runtime" \
        DBUS_SESSION_BUS_ADDRESS="unix:path=$runtime/bus" "$PWD/Scripts/uninstall.sh"
fi
administrator=()
[ "$(id -u)" = 0 ] || administrator=(sudo)

name=net.brenlow.Tevolta.pro
data=${XDG_DATA_HOME:-$HOME/.local/share}

# programs_in FOLDER [sudo]: the processes whose program lies there.
programs_in() {
    local folder
    # `find` takes it for a pattern.
    folder=$(sed 's/[][\\*?]/\\&/g' <<<"$1")
    shift
    "$@" find /proc -mindepth 2 -maxdepth 2 -name exe -lname "$folder/*" 2>/dev/null | cut -d/ -f3
}

end_programs_in() {
    local signal running
    for signal in TERM KILL; do
        running=$(programs_in "$@")
        [ -n "$running" ] || return 0
        "${@:2}" kill -s "$signal" $running 2>/dev/null || true
        for _ in {1..100}; do
            [ -n "$(programs_in "$@")" ] || return 0
            sleep 0.1
        done
    done
}

remove_for_everybody() {
    local installation=/opt/$name service=/etc/systemd/system/$name.Helper.service file
    local files=(/usr/lib/*/{thunarx-3,{nautilus,nemo,caja}/extensions-*}/tevolta-menu.so{,.*}
        {/var/log,/run}/"$name".Helper.*)
    for file in "$installation" "$service" "/usr/local/share/applications/$name.desktop" \
        "/usr/share/polkit-1/actions/$name.policy"; do
        [ ! -e "$file" ] || files+=("$file")
    done
    [ ${#files[@]} != 0 ] || return 0
    if ! "${administrator[@]}" true; then
        echo "The program itself stays: only an administrator can remove it."
        end_programs_in "$installation"
        return 0
    fi

    local has_service=
    if [ -e "$service" ] && [ -d /run/systemd/system ]; then
        has_service=yes
        "${administrator[@]}" systemctl disable --now "$name.Helper.service"
    fi
    end_programs_in "$installation" "${administrator[@]}"
    "${administrator[@]}" rm -rf "${files[@]}"
    # Folders of file managers that aren't installed.
    for file in /usr/lib/*/{nautilus,nemo,caja}/extensions-*; do
        dpkg --search "$file" >/dev/null 2>&1 ||
            "${administrator[@]}" rmdir --parents --ignore-fail-on-non-empty "$file"
    done
    [ -z "$has_service" ] || "${administrator[@]}" systemctl daemon-reload
    printf 'Removed %s\n' "${files[@]}"
}

remove_for_this_person() {
    local files=("$data/dbus-1/services/$name".*.service{,.off}
        "${XDG_CONFIG_HOME:-$HOME/.config}/autostart/$name".*.desktop
        "$data/applications/$name"*.desktop) bundle
    # First, since they start the programs again.
    rm -f "${files[@]}"
    for bundle in "$PWD"/build/*/"Tevolta Pro.app"; do
        end_programs_in "$bundle"
    done
    rm -rf "${TMPDIR:-/tmp}/$name-$(id -u)" "${XDG_RUNTIME_DIR:-/nowhere}/group.$name"
    [ ${#files[@]} = 0 ] || printf 'Removed %s\n' "${files[@]}"
}

# What plugins have stored in the keyring.
remove_passwords() {
    local item
    for item in $(gdbus call --session --dest org.freedesktop.secrets \
        --object-path /org/freedesktop/secrets \
        --method org.freedesktop.Secret.Service.SearchItems "{'xdg:schema': '$name'}" 2>/dev/null |
        grep -o '/org/freedesktop/secrets/[A-Za-z0-9_/]*'); do
        gdbus call --session --dest org.freedesktop.secrets --object-path "$item" \
            --method org.freedesktop.Secret.Item.Delete >/dev/null
    done
}

offer_to_remove_data() {
    local folder=$data/group.$name answer=
    [ -e "$folder" ] || return 0
    echo "Your menus, plugins and settings are in $folder."
    read -rp 'Delete them, too? Backups stay. [y/N] ' answer || true
    if [[ $answer == [yY]* ]]; then
        remove_passwords
        rm -rf "$folder"
    fi
}

remove_for_this_person
remove_for_everybody
offer_to_remove_data
