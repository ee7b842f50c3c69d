#!/bin/sh
# Installs Norvd on a Linux server or a Mac: curl -fsSL __RELEASES_URL__/install.sh | sh
# Options follow after `sh -s --`, and all of them go on to `norvd setup`.
#
# Everything stands in one function, which the last line calls: of a download that breaks off, nothing runs. The braces
# make sure that the call runs only with all of its options.

main() {
  set -eu
  releases=${NORV_RELEASES:-__RELEASES_URL__}
  releases=${releases%/}
  signing_key=${NORV_MINISIGN_PUB:-__RELEASE_KEY__}
  version=
  channel=stable
  package_only=
  read_options "$@"
  find_system

  if [ "$os" = linux ]; then
    base=/opt/norv
    commands=/usr/local/bin
    [ "$(id -u)" = 0 ] || run_as_root "$@"
    # shellcheck source=/dev/null
    name=$(. /etc/os-release 2>/dev/null && printf %s "${PRETTY_NAME:-Linux}") || name=Linux
    say "System: $name · $arch"
  else
    base="$HOME/Library/Application Support/Norv/norvd"
    commands=$HOME/.local/bin
    say "System: macOS $(sw_vers -productVersion) · $arch"
  fi

  has curl || fail 'curl fehlt.'
  has tar || fail 'tar fehlt.'
  work=$(mktemp -d)
  trap 'rm -rf "$work"' EXIT
  trap 'exit 130' INT TERM HUP
  choose_version
  load_package
  check_package
  install_package
  rm -rf "$work"
  trap - EXIT INT TERM HUP
  [ -z "$package_only" ] || exit 0

  if [ -t 0 ]; then
    exec "$commands/norvd" setup "$@"
  elif (: </dev/tty) 2>/dev/null; then
    exec "$commands/norvd" setup "$@" </dev/tty
  fi
  exec "$commands/norvd" setup --yes "$@" </dev/null
}

read_options() {
  while [ $# -gt 0 ]; do
    case ${1%%=*} in
      --kanal) renamed --kanal --channel ;;
      --nur-paket) renamed --nur-paket --package-only ;;
      --nur-relay) renamed --nur-relay --relay-only ;;
      --ja) renamed --ja --yes ;;
      --lokal) renamed --lokal --local ;;
      --sichtbarkeit) renamed --sichtbarkeit --visibility ;;
      --heimat) renamed --heimat --data-home ;;
      --daten) renamed --daten --data-dir ;;
      --einrichtung) renamed --einrichtung --setup-code ;;
      --nicht-starten) renamed --nicht-starten --no-start ;;
      --adresse) renamed --adresse --address ;;
      --waechter) renamed --waechter --guard ;;
    esac
    case $1 in
      --version=*) version=${1#*=} ;;
      --channel=*) channel=${1#*=} ;;
      --version) version=${2:-} ;;
      --channel) channel=${2:-} ;;
      --package-only) package_only=1 ;;
    esac
    shift
  done
}

renamed() {
  fail "$1 heißt jetzt $2"
}

find_system() {
  case $(uname -s) in
    Linux) os=linux ;;
    Darwin) os=darwin ;;
    *) fail "Nicht unterstützt: $(uname -s). Unter Windows: irm $releases/install.ps1 | iex" ;;
  esac
  case $(uname -m) in
    x86_64 | amd64) arch=x64 ;;
    arm64 | aarch64) arch=arm64 ;;
    *) fail "Nicht unterstützte Architektur: $(uname -m)" ;;
  esac
}

# Ends this process with the result of the new one. A script that came through a pipe is fetched again, as a whole.
run_as_root() {
  has sudo || fail 'Bitte als root ausführen (sudo fehlt).'
  say 'Norvd wird als root eingerichtet (sudo)…'
  case ${0##*/} in
    *.sh) exec sudo -E sh "$0" "$@" ;;
  esac
  has curl || fail 'curl fehlt.'
  script=$(mktemp)
  trap 'rm -f "$script"' EXIT
  curl -fsSL "$releases/install.sh" -o "$script" || fail "Konnte $releases nicht erreichen."
  result=0
  sudo -E sh "$script" "$@" || result=$?
  exit "$result"
}

choose_version() {
  if [ -z "$version" ]; then
    version=$(curl -fsSL "$releases/$channel/latest") || fail "Konnte $releases nicht erreichen."
  fi
  # The version becomes part of paths.
  case $version in
    *[!0-9A-Za-z._-]*) fail "Unerwartete Version: $version" ;;
  esac
  printf '%s\n' "$version" | grep -Eq '^[0-9]+\.[0-9]+\.[0-9]+(-[0-9A-Za-z_.]+)?$' ||
    fail "Unerwartete Version: $version"
}

load_package() {
  file=norvd-$version-$os-$arch.tar.gz
  say "Lade norvd $version…"
  curl -fsSL "$releases/$version/$file" -o "$work/$file" ||
    fail "Download fehlgeschlagen: $releases/$version/$file"
  curl -fsSL "$releases/$version/SHA256SUMS" -o "$work/SHA256SUMS" || fail 'SHA256SUMS fehlt.'
}

check_package() {
  if [ -z "$signing_key" ]; then
    note='Prüfsumme ok'
  elif has minisign; then
    curl -fsSL "$releases/$version/SHA256SUMS.minisig" -o "$work/SHA256SUMS.minisig" || fail 'Signatur fehlt.'
    minisign -Vq -P "$signing_key" -m "$work/SHA256SUMS" || fail 'Signatur ungültig — Abbruch.'
    note='Signatur ok'
  else
    note='Prüfsumme ok, Signatur nicht geprüft (minisign fehlt)'
  fi

  expected=$(awk -v file="$file" '{ name = $NF; sub(/^\*/, "", name) } name == file { print $1; exit }' "$work/SHA256SUMS")
  [ -n "$expected" ] || fail "$file steht nicht in SHA256SUMS."
  if has sha256sum; then actual=$(sha256sum "$work/$file"); else actual=$(shasum -a 256 "$work/$file"); fi
  [ "${actual%% *}" = "$expected" ] || fail 'Prüfsumme stimmt nicht — Abbruch.'
  ok "Paket geprüft ($note)"
}

# The active package is exchanged only once the new one is complete.
install_package() {
  folder=$base/package-$version
  mkdir -p "$base" "$commands"
  rm -rf "$folder.new" "$folder.old"
  mkdir "$folder.new"
  tar -xzf "$work/$file" -C "$folder.new" --strip-components=1 --no-same-owner
  [ ! -e "$folder" ] || mv "$folder" "$folder.old"
  mv "$folder.new" "$folder"
  rm -rf "$folder.old"
  ln -sfn "package-$version" "$base/package"
  ln -sfn "$base/package/bin/norvd" "$commands/norvd"
  "$commands/norvd" version >/dev/null || fail 'norvd startet nicht.'
  ok "norvd $version nach $base"
  case :$PATH: in
    *:"$commands":*) ;;
    *)
      say "Hinweis: $commands ist nicht im PATH. Eintragen mit:"
      say "  echo 'export PATH=\"$commands:\$PATH\"' >> ~/.zshrc"
      ;;
  esac
}

has() {
  command -v "$1" >/dev/null 2>&1
}

say() {
  printf '%s\n' "$1"
}

ok() {
  if [ -t 1 ]; then printf '\033[32m✓\033[0m %s\n' "$1"; else printf '✓ %s\n' "$1"; fi
}

fail() {
  if [ -t 2 ]; then printf '\033[31m✗\033[0m %s\n' "$1" >&2; else printf '✗ %s\n' "$1" >&2; fi
  exit 1
}

{ main "$@"; }
