#!/usr/bin/env bash
# install-packages.sh [PACKAGE…]: installs those packages of packages.txt, and these, that this machine
# lacks.
set -eu
cd "$(dirname "$0")"
wanted=$(sort -u packages.txt <(printf '%s\n' "$@"))
export LC_ALL=C DEBIAN_FRONTEND=noninteractive

installed=$(dpkg-query --show --showformat '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p')
missing=$(comm -23 <(sort <<<"$wanted") <(sort -u <<<"$installed"))
# They conflict, and apt would take the sound of a developer's desktop away. The tests of sound are
# skipped there.
if grep -Eqx 'pipewire-(alsa|audio)' <<<"$installed"; then
    missing=$(grep -vx pulseaudio <<<"$missing" || true)
fi
[ -n "$missing" ] || exit 0

administrator=()
[ "$(id -u)" = 0 ] || administrator=(sudo)
echo "Installing" $missing
"${administrator[@]}" apt-get update -q
"${administrator[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -q --yes \
    --no-install-recommends -o DPkg::Lock::Timeout=600 $missing
